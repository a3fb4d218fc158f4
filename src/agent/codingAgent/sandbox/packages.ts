/**
 * The packages that commands can use without fetching them. Each session has caches of its own, because
 * few package managers check what they find there: through a shared one, a command could change what
 * other sessions build. They start with links to the engineer's packages, which include a company's own
 * that can't be fetched without its login.
 */
import { shellWord } from '../../../shared/shellWord.ts';

const IS_MAC = process.platform === 'darwin';
/** How a folder gets into a cache. On a Mac, copies take no space. */
const LINK = IS_MAC ? 'cp -Rcn' : 'cp -rsn';
const COPY = IS_MAC ? LINK : 'cp -Rn';

/** Pnpm writes to what belongs to its packages. */
const COPY_PNPM_DATA = `
for theirs in "$from"/.local/share/pnpm/store/v*/index.db "$from"/Library/pnpm/store/v*/index.db \\
  "$from"/.cache/pnpm/lockfile-verified.jsonl "$from"/Library/Caches/pnpm/lockfile-verified.jsonl; do
  own=$HOME\${theirs#"$from"}
  for each in "$theirs"*; do
    [ -e "$each" ] || continue
    if [ -L "$own" ] || ! [ "$own" -nt "$each" ]; then
      rm -f "$own"*
      cp "$theirs"* "\${own%/*}"
    fi
  done
done`;

const GO_MODULES = 'go/pkg/mod/cache/download';

interface PackageManager {
  /** A project that uses it has one of these files. */
  readonly files: readonly string[];
  /** It adds to any folder in these, so that each file needs a link of its own. */
  readonly caches: readonly string[];
  /** If left out, links. */
  readonly add?: string;
  /** A script that runs afterwards. */
  readonly last?: string;
}

const MANAGERS: Readonly<Record<string, PackageManager>> = {
  cargo: {
    files: ['Cargo.toml'],
    caches: ['.cargo/git/db', '.cargo/registry/cache', '.cargo/registry/index'],
  },
  go: {
    // A repository may have many, far down.
    files: ['go.mod', '*/go.mod', 'go.work'],
    caches: [GO_MODULES],
    // Go writes these to lock what is next to them.
    last: `find ~/${GO_MODULES} -name '*.lock' -type l -exec rm -f {} +`,
  },
  gradle: {
    files: ['gradlew', '*.gradle', '*.gradle.kts'],
    caches: ['.gradle/caches/modules-2/files-2.1'],
  },
  maven: { files: ['pom.xml'], caches: ['.m2/repository'] },
  pnpm: {
    files: ['pnpm-lock.yaml'],
    caches: ['.cache/pnpm', '.local/share/pnpm/store', 'Library/Caches/pnpm', 'Library/pnpm/store'],
    last: COPY_PNPM_DATA,
  },
  // It takes a link for the file that it leads to, and looks for others next to that.
  yarn: { files: ['yarn.lock'], caches: ['.yarn/berry/cache'], add: COPY },
};

/** Contains archives under their hashes, which a project's lockfile names. */
const NPM = '.npm/_cacache/content-v2';

/** What commands may read of these in the engineer's home folder. */
export const PACKAGE_CACHES = [...Object.values(MANAGERS).flatMap(({ caches }) => caches), NPM];

/** A folder with a file for each package manager whose caches are ready. A run starts with none. */
export const PACKAGE_MARKS = '.kelvo-packages';

/**
 * Returns a script that runs in the sandbox before each command. It adds the engineer's packages for the
 * package managers that the project uses. There may be hundreds of thousands, so it looks for them once
 * in a run, and again when the project has changed what it needs.
 */
export const addPackages = (engineersHome: string): string => `
from=${shellWord(engineersHome)}
marks=~/${PACKAGE_MARKS}
# Whether one of these files is there and has changed since the mark was made. The shell only compares
# seconds, so the same one counts as later.
needs() {
  mark=$marks/$1
  shift
  for file; do
    # Packages contain such files too.
    case $file in node_modules/*) continue ;; esac
    if [ -e "$file" ] && ! [ "$mark" -nt "$file" ]; then return; fi
  done
  return 1
}
# Only if the engineer has added anything since the last time.
add() {
  cd "$from/$1" 2> /dev/null || return
  to=~/"$1"
  seen=$to/.kelvo-seen
  mkdir -p "$to"
  [ ! -e "$seen" ] || [ "$(find . -type d -cnewer "$seen" | head -n 1)" ] || return
  now=$(mktemp "$seen.XXXXXX") || return
  # A link to a file that is gone would also block a new file.
  find -L "$to" -type l -exec rm -f {} +
  $copy "$PWD/." "$to"
  mv -f "$now" "$seen"
}
${Object.entries(MANAGERS).map(addIfNeeded).join('')}
${ADD_FOR_NPM}
`;

const addIfNeeded = ([name, manager]: readonly [string, PackageManager]) => `
if needs ${name} ${anywhere(manager.files)}; then
  copy='${manager.add ?? LINK}'
  for cache in ${manager.caches.map(shellWord).join(' ')}; do (add "$cache") & done
  wait
  ${manager.last ?? ''}
  : > "$mark"
fi`;

/** Returns patterns for files in the project's root or in the folders below it. */
const anywhere = (files: readonly string[]) =>
  files.flatMap((file) => [file, `*/${file}`, `*/*/${file}`]).join(' ');

const NPM_FILES = anywhere(['package-lock.json', 'npm-shrinkwrap.json']);

const LINK_ARCHIVES = `
const { existsSync, mkdirSync, readFileSync, symlinkSync } = require('node:fs');
const { dirname, join } = require('node:path');
const [from, to, ...files] = process.argv.slice(1);
for (const file of files.filter(existsSync)) {
  for (const [, kind, hash] of readFileSync(file, 'utf8').matchAll(/"integrity": "(sha\\d+)-([^" ]+)"/g)) {
    const name = Buffer.from(hash, 'base64').toString('hex');
    const path = join(kind, name.slice(0, 2), name.slice(2, 4), name.slice(4));
    if (existsSync(join(to, path)) || !existsSync(join(from, path))) continue;
    mkdirSync(dirname(join(to, path)), { recursive: true });
    symlinkSync(join(from, path), join(to, path));
  }
}`;

const ADD_FOR_NPM = `
if needs npm ${NPM_FILES}; then
  node -e ${shellWord(LINK_ARCHIVES)} "$from/${NPM}" ~/${NPM} ${NPM_FILES}
  : > "$mark"
fi`;
