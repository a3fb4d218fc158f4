// Puts in place what the program needs to run here: its packages, and Chromium for its window.
// Plain JavaScript without packages, because it runs before any are installed.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

checkNode();
process.chdir(join(import.meta.dirname, '..'));
installPackages();
installChromium();

function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    fail(`Kelvo needs Node 20.19 or later; this is ${process.versions.node}.`);
  }
}

function installPackages() {
  if (packagesAreThere()) return;
  console.log('Installing the packages that Kelvo is built with…');
  if (npmCi()) return;
  // Where its built file can't be had, the database is compiled here.
  const canCompile = ['make', 'g++', 'python3'].every(isOnPath);
  if (!canCompile && aptInstall('build-essential', 'python3') && npmCi()) return;
  const advice = canCompile
    ? ''
    : ' It may lack a compiler: on Debian, build-essential and python3.';
  fail(`The packages could not be installed; npm says why above.${advice}`);
}

function npmCi() {
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  return status === 0;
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
  const names = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'];
  if (process.platform !== 'linux' || process.env.KELVO_CHROMIUM || names.some(isOnPath)) return;
  if (aptInstall('chromium')) return;
  fail(
    'Kelvo shows its window in Chromium: install the package "chromium" (on Debian: sudo apt-get install chromium), or name a Chromium in KELVO_CHROMIUM.',
  );
}

/** Installs them where that takes no password; says whether they are there now. */
function aptInstall(...packages) {
  const sudo = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  const mayInstall = sudo.length === 0 || spawnSync('sudo', ['-n', 'true']).status === 0;
  if (!isOnPath('apt-get') || !mayInstall) return false;
  console.log(`Installing ${packages.join(' and ')}…`);
  const apt = [...sudo, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-q', '-y'];
  return runs([...apt, 'update']) && runs([...apt, 'install', ...packages]);
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((dir) => existsSync(join(dir, program)));
}

/** Shows what the command printed only when it failed. */
function runs([command, ...args]) {
  const { status, stdout, stderr } = spawnSync(command, args, { encoding: 'utf8' });
  if (status !== 0) console.error(stdout + stderr);
  return status === 0;
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
