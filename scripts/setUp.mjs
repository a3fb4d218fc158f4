// Installs what the program needs to run here: its packages, Chromium for its window, and bubblewrap
// for the coding agent. Plain JavaScript without packages, because it runs before any are installed.
import { spawn, spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join, resolve } from 'node:path';

/** A person's own settings for npm decide where the packages come from, but nothing else about them. */
const NPM_CI = [
  'npm',
  'ci',
  '--ignore-scripts',
  '--include=dev',
  '--include=optional',
  '--include=peer',
  '--no-legacy-peer-deps',
  '--no-engine-strict',
  '--install-strategy=hoisted',
  '--bin-links',
  '--no-global',
  '--no-audit',
  '--no-fund',
  '--no-progress',
  '--loglevel=error',
];

checkNode();
process.chdir(join(import.meta.dirname, '..'));
// What may need a person comes first, so that nobody waits for the packages only to learn that
// something is missing.
await installChromium();
await installBubblewrap();
await installPackages();
await fitDatabase();

function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  const isEnough = major === 20 ? minor >= 19 : major === 22 ? minor >= 12 : major > 22;
  if (!isEnough) {
    fail(`Kelvo needs Node 20.19 or later, or 22.12 or later; this is ${process.versions.node}.`);
  }
}

async function installPackages() {
  if (packagesAreThere()) return;
  await installEmoji();
  console.log("Installing Kelvo's packages. This is only done once and takes a minute or two.");
  const wanted = Object.entries(packagesOf('package-lock.json')).flatMap(([path, { optional }]) =>
    path === '' || optional ? [] : [join(path, 'package.json')],
  );
  const tell = () =>
    `${wanted.filter((path) => existsSync(path)).length} of ${wanted.length} packages`;
  if (await runs(NPM_CI, tell)) return;
  fail("The packages could not be installed. npm's output above says why.");
}

/** The compiled part only works with one version of Node, and needs another build for Electron. */
async function fitDatabase() {
  const isForElectron =
    process.env.npm_lifecycle_event === 'start' && existsSync('node_modules/electron/path.txt');
  if (isForElectron || databaseOpens() || (await buildDatabase())) return;
  // If there is no prebuilt file, the database is compiled here.
  const canCompile = ['make', 'g++', 'python3'].every(isOnPath);
  if (!canCompile && (await aptInstall('build-essential', 'python3')) && (await buildDatabase())) {
    return;
  }
  const advice = canCompile
    ? ''
    : ' A compiler may be missing: on Debian, install build-essential and python3.';
  fail(
    `The database could not be built for this version of Node. npm's output above says why.${advice}`,
  );
}

/** Runs the package's own script for this. No other package needs its script. */
async function buildDatabase() {
  const home = resolve('node_modules/better-sqlite3');
  // The commands that compile it don't quote the path, so they fail in a folder like "Kelvo (copy)".
  const needsQuotes = /['"`$()]/.test(home);
  const folder = needsQuotes ? mkdtempSync(join(tmpdir(), 'kelvo-database-')) : home;
  if (needsQuotes) cpSync(home, folder, { recursive: true });
  const isBuilt = await runs(
    ['npm', 'run', 'install', '--prefix', folder, '--loglevel=error'],
    () => 'Building the database for this version of Node',
    { ...headersOfNode(), PATH: [resolve('node_modules/.bin'), process.env.PATH].join(delimiter) },
  );
  if (needsQuotes) {
    if (isBuilt) cpSync(join(folder, 'build'), join(home, 'build'), { recursive: true });
    rmSync(folder, { recursive: true });
  }
  return isBuilt && databaseOpens();
}

/** In a separate process, because this one would keep using the file that it has already loaded. */
function databaseOpens() {
  const open = `new (require('better-sqlite3'))(':memory:')`;
  return spawnSync(process.execPath, ['-e', open]).status === 0;
}

/** Most installations of Node include its headers. Without them, npm downloads some for compiling. */
function headersOfNode() {
  const folder = join(dirname(process.execPath), '..');
  return existsSync(join(folder, 'include/node/common.gypi')) ? { npm_config_nodedir: folder } : {};
}

/** Compares npm's record of the last installation with what `package-lock.json` requires. */
function packagesAreThere() {
  const note = 'node_modules/.package-lock.json';
  if (!existsSync(note)) return false;
  const installed = packagesOf(note);
  return Object.entries(packagesOf('package-lock.json')).every(
    ([path, { version, optional }]) =>
      path === '' || optional || installed[path]?.version === version,
  );
}

function packagesOf(lockFile) {
  return JSON.parse(readFileSync(lockFile, 'utf8')).packages;
}

async function installChromium() {
  // `findChromium.ts` looks for the same ones.
  const names = [
    'chromium',
    'chromium-browser',
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge',
  ];
  if (process.platform !== 'linux' || process.env.KELVO_CHROMIUM || names.some(isOnPath)) return;
  if (await aptInstall('chromium')) return;
  fail(
    'Kelvo needs Chromium to show its window: install the package "chromium" (on Debian: sudo apt-get install chromium), or set KELVO_CHROMIUM to the path of a Chromium.',
  );
}

/** Without such a font, the symbols in a coding session appear as empty boxes. */
async function installEmoji() {
  const fonts = spawnSync('fc-list', [':charset=1f4ac']);
  if (fonts.status === 0 && fonts.stdout.length === 0) await aptInstall('fonts-noto-color-emoji');
}

/** Confines the coding agent's commands. Without it, none run. */
async function installBubblewrap() {
  if (process.platform !== 'linux' || isOnPath('bwrap') || (await aptInstall('bubblewrap'))) return;
  console.log(
    'The coding agent cannot run shell commands here. If you want it to, install the package "bubblewrap".',
  );
}

/** Installs packages if that needs no password. Returns whether they are there now. */
async function aptInstall(...packages) {
  const sudo = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  const mayInstall = sudo.length === 0 || spawnSync('sudo', ['-n', 'true']).status === 0;
  if (!isOnPath('apt-get') || !mayInstall) return false;
  const apt = [...sudo, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-q', '-y'];
  const tell = () => `Installing ${packages.join(' and ')}`;
  return (
    (await runs([...apt, 'update'], tell)) && (await runs([...apt, 'install', ...packages], tell))
  );
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((dir) => existsSync(join(dir, program)));
}

/** Shows the command's progress while it runs, and its output only if it fails. */
async function runs([command, ...args], describeProgress, env = {}) {
  // If npm is interrupted, it first installs everything and then deletes it, while the next start may
  // already be running. apt isn't killed, because it must not leave packages half installed.
  const hasGroup = command === 'npm' && process.platform !== 'win32';
  const child = spawn(command, args, {
    env: { ...process.env, ...env },
    detached: hasGroup,
    stdio: ['ignore', 'pipe', 'pipe'],
    shell: process.platform === 'win32',
  });
  const printed = [];
  for (const stream of [child.stdout, child.stderr])
    stream.on('data', (part) => printed.push(part));
  const stopReporting = reportEverySecond(describeProgress);
  let isInterrupted = false;
  const interrupt = () => {
    isInterrupted = true;
    if (hasGroup) process.kill(-child.pid, 'SIGKILL');
  };
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'];
  for (const signal of signals) process.once(signal, interrupt);
  const isDone = await new Promise((resolve) => {
    child.on('error', () => resolve(false));
    child.on('close', (code) => resolve(code === 0));
  });
  stopReporting();
  for (const signal of signals) process.off(signal, interrupt);
  if (isInterrupted) process.exit(130);
  if (!isDone) console.error(Buffer.concat(printed).toString());
  return isDone;
}

/** On a terminal, updates a single line. Elsewhere, prints a new line occasionally. */
function reportEverySecond(describeProgress) {
  const { isTTY } = process.stdout;
  const startedAt = Date.now();
  let seconds = 0;
  const timer = setInterval(() => {
    seconds = Math.round((Date.now() - startedAt) / 1000);
    const line = `  ${describeProgress()} (${seconds} s)`;
    if (isTTY) process.stdout.write(`\r\u001b[K${line}`);
    else if (seconds % 15 === 0) console.log(line);
  }, 1000);
  return () => {
    clearInterval(timer);
    if (isTTY && seconds > 0) console.log();
  };
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
