// Puts in place what the program needs to run here: its packages, and Chromium for its window.
// Plain JavaScript without packages, because it runs before any are installed.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

process.chdir(join(import.meta.dirname, '..'));
installPackages();
installChromium();

function installPackages() {
  if (packagesAreThere()) return;
  console.log('Installing the packages that Kelvo is built with…');
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (status !== 0) fail('The packages could not be installed; npm says why above.');
}

/** Compares what npm noted of its last installation with what is asked for. */
function packagesAreThere() {
  const note = 'node_modules/.package-lock.json';
  if (!existsSync(note)) return false;
  const { packages: installed } = JSON.parse(readFileSync(note, 'utf8'));
  const { packages: wanted } = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  return Object.entries(wanted).every(
    ([path, { version, optional }]) =>
      path === '' || optional || installed[path]?.version === version,
  );
}

function installChromium() {
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
  const isThere =
    process.env.KELVO_CHROMIUM || names.some(isOnPath) || existsSync('node_modules/electron/dist');
  if (isThere || process.platform !== 'linux') return;
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  if (isOnPath('apt-get') && (asRoot.length === 0 || runs([...asRoot, 'true']))) {
    console.log("Installing Chromium, which shows Kelvo's window…");
    const apt = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-q', '-y'];
    if (runs([...apt, 'update']) && runs([...apt, 'install', 'chromium'])) return;
  }
  fail(
    'Kelvo shows its window in Chromium: install the package "chromium" (on Debian: sudo apt-get install chromium), or name a Chromium in KELVO_CHROMIUM.',
  );
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((dir) => existsSync(join(dir, program)));
}

/** Shows what the command printed only when it failed. */
function runs([command, ...args]) {
  const { status, stdout, stderr } = spawnSync(command, args, { encoding: 'utf8' });
  if (status !== 0 && args.length > 2) console.error(stdout + stderr);
  return status === 0;
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
