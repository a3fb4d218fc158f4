/**
 * Imitates the program with which git stores large files. Their content goes to a folder under its hash,
 * and git itself stores only that.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join, resolve } from 'node:path';

const git = (...args) => spawnSync('git', args, { encoding: 'utf8' }).stdout.trim();
const repository = git('rev-parse', '--path-format=absolute', '--git-common-dir');
const store = git('config', 'lfs.storage') || join(repository, 'lfs');
const placeOf = (folder, hash) => join(folder, 'objects', hash.slice(0, 2), hash.slice(2, 4), hash);

function clean(content) {
  if (content.toString('latin1').startsWith('oid sha256:')) return content;
  const hash = createHash('sha256').update(content).digest('hex');
  const place = placeOf(store, hash);
  mkdirSync(resolve(place, '..'), { recursive: true });
  // It may be there already, and then nobody can write it.
  if (!existsSync(place)) writeFileSync(place, content);
  return Buffer.from(`oid sha256:${hash}\n`);
}

function contentOf(name) {
  const hash = name.toString().trim().replace('oid sha256:', '');
  const borrowed = join(repository, 'objects/info/alternates');
  const lenders = existsSync(borrowed) ? readFileSync(borrowed, 'utf8').trim().split('\n') : [];
  const others = lenders.map((folder) => resolve(folder, '../lfs'));
  const found = [store, ...others].find((folder) => existsSync(placeOf(folder, hash)));
  return found && readFileSync(placeOf(found, hash));
}

function smudge(name) {
  if (git('config', 'lfs.fetchExclude')) return name;
  const content = contentOf(name);
  if (content) return content;
  // The real one asks a server and reports each failure in a file.
  mkdirSync(join(store, 'logs'), { recursive: true });
  if (!git('config', 'lfs.skipDownloadErrors')) process.exit(2);
  return name;
}

/** Git's messages consist of lines with their length in front. Null stands for the end of a message. */
function read(length) {
  const bytes = Buffer.alloc(length);
  for (let at = 0; at < length;) {
    const count = readSync(0, bytes, at, length - at, null);
    if (count === 0) process.exit();
    at += count;
  }
  return bytes;
}
function readMessage() {
  const lines = [];
  for (;;) {
    const length = Number.parseInt(read(4).toString(), 16);
    if (length === 0) return lines;
    lines.push(read(length - 4));
  }
}
function send(...lines) {
  const sized = lines.map((line) => [
    Buffer.from((Buffer.byteLength(line) + 4).toString(16).padStart(4, '0')),
    Buffer.from(line),
  ]);
  writeSync(1, Buffer.concat([...sized.flat(), Buffer.from('0000')]));
}

if (process.argv[2] === 'checkout') {
  for (const file of git('ls-files', '-z').split('\0').filter(Boolean)) {
    const name = lstatSync(file).isFile() ? readFileSync(file, 'latin1') : '';
    const content = name.startsWith('oid sha256:') && contentOf(name);
    if (!content) continue;
    writeFileSync(file, content);
    git('update-index', file);
  }
} else {
  readMessage();
  send('git-filter-server\n', 'version=2\n');
  readMessage();
  send('capability=clean\n', 'capability=smudge\n');
  for (;;) {
    const [command = ''] = readMessage();
    const content = Buffer.concat(readMessage());
    const run = command.toString() === 'command=clean\n' ? clean : smudge;
    send('status=success\n');
    send(run(content));
    send();
  }
}
