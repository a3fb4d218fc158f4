/**
 * What the commands' home folder contains. Everything is where it is in the engineer's, so that tools
 * find it without being told.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { delimiter, dirname, join, relative } from 'node:path';

import {
  isSecretRepoPath,
  isWithin,
} from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { shellWord } from '../../../shared/shellWord.ts';
import { GO_SERVERS } from '../../../shared/terminalPath.ts';
import type { GitSettings } from './gitSettings.ts';
import { PACKAGE_CACHES, PACKAGE_MARKS } from './packages.ts';
import type { RunFolders } from './runFolders.ts';

/** Toolchains and settings without logins. Links lead to them. */
const TOOLS = [
  '.CFUserTextEncoding',
  '.asdf',
  '.bun/bin',
  '.bun/install/global',
  '.cargo/bin',
  '.cargo/config',
  '.cargo/config.toml',
  '.cargo/env',
  '.deno',
  '.fnm',
  '.gem/ruby',
  '.gradle/gradle.properties',
  '.gradle/init.d',
  '.gradle/init.gradle',
  '.local/bin',
  '.local/include',
  '.local/lib',
  '.local/lib64',
  '.local/opt',
  '.local/pipx',
  '.local/share/asdf',
  '.local/share/cargo/bin',
  '.local/share/coursier',
  '.local/share/fnm',
  '.local/share/gem/ruby',
  '.local/share/go/bin',
  '.local/share/mise',
  '.local/share/nvm',
  '.local/share/pdm',
  '.local/share/pipx',
  '.local/share/pyenv',
  '.local/share/pypoetry',
  '.local/share/rbenv',
  '.local/share/rustup',
  '.local/share/swiftly',
  '.local/share/uv/tools',
  '.local/share/volta',
  '.local/state/fnm_multishells',
  '.local/state/mise/trusted-configs',
  '.local/state/nix',
  '.nvm',
  '.nvmrc',
  '.pyenv',
  '.python-version',
  '.rbenv',
  '.rustup',
  '.sdkman',
  '.tool-versions',
  '.volta',
  'Library/Application Support/fnm',
  'Library/Python',
  'go/bin',
];

/** What git finds without being told. Links lead to these too. */
const GIT = ['.config/git/attributes', '.config/git/ignore'];

/** Folders of large downloads, such as browsers. A link leads to each, and commands can add more. */
const DOWNLOADS = [
  '.cache/Cypress',
  '.cache/electron',
  '.cache/huggingface/hub',
  '.cache/ms-playwright',
  // Not what is next to them: Corepack writes there.
  '.cache/node/corepack/v1/pnpm',
  '.cache/node/corepack/v1/yarn',
  '.cache/prisma/master',
  '.cache/puppeteer/chrome',
  '.cache/puppeteer/chrome-headless-shell',
  '.cache/puppeteer/firefox',
  '.cache/torch/hub/checkpoints',
  '.cache/yarn/v6',
  '.local/share/uv/python',
  '.m2/wrapper/dists',
  'Library/Caches/Cypress',
  'Library/Caches/Yarn/v6',
  'Library/Caches/electron',
  'Library/Caches/ms-playwright',
];

/** Gradle itself, in a folder for each version and address. Its wrapper locks a file next to it. */
const GRADLE = '.gradle/wrapper/dists';

/** Read in the engineer's own home folder: by Java, which doesn't ask for `HOME`, or through `PATH`. */
const FOUND_DIRECTLY = [
  '.local/share/pnpm',
  // Not the whole folder: it also says how to reach Maven's daemon, which runs builds outside the
  // sandbox.
  '.m2/extensions.xml',
  '.m2/settings-security.xml',
  '.m2/settings.xml',
  '.m2/toolchains.xml',
  '.yarn',
  'Library/Caches/Coursier',
  'Library/Caches/org.swift.swiftpm',
  'Library/pnpm',
];

const READABLE = [...GIT, ...TOOLS, ...DOWNLOADS, GRADLE, ...PACKAGE_CACHES, ...FOUND_DIRECTLY];

/** Returns what commands may read in the engineer's home folder, and `others`, also where links lead. */
export async function readableInHome(
  engineersHome: string,
  others: readonly string[],
): Promise<string[]> {
  const paths = [...READABLE.map((path) => join(engineersHome, path)), ...others];
  const places = await Promise.all(paths.map((path) => realpath(path).catch(() => path)));
  return [...new Set([...paths, ...places])].filter((path) => !isWithin(path, engineersHome));
}

/**
 * Where programs look for their own files, next to the folder that they are in. Without `pyvenv.cfg`, Python would
 * use another environment.
 */
const LIBRARIES = [
  'boot',
  // Not the whole folder: servers have passwords there.
  'conf/logging',
  'conf/logging.properties',
  'conf/management/management.properties',
  'conf/net.properties',
  'conf/security',
  'conf/settings.xml',
  'include',
  'jmods',
  // Up to Java 8.
  'jre',
  'lib',
  'lib64',
  'libexec',
  'pyvenv.cfg',
  'ssl/cert.pem',
  'ssl/openssl.cnf',
];
/** The same for Go itself. */
const GO_LIBRARIES = ['VERSION', 'go.env', 'pkg', 'src'];

/**
 * Returns the folders in the engineer's home folder in which their search path finds programs, and the files there
 * that contain secrets. Leaves out folders with any of the `checkouts` inside, and those inside one, except for its
 * Python environment.
 */
export async function toolsInHome(
  engineersHome: string,
  searchPath: string,
  checkouts: readonly string[] = [],
) {
  const isForTools = (path: string) =>
    isWithin(engineersHome, path) &&
    ![engineersHome, ...checkouts].some((each) => isWithin(path, each)) &&
    // The home folder itself may be one, with the engineer's settings.
    (!checkouts.some((each) => each !== engineersHome && isWithin(each, path)) ||
      existsSync(join(path, '../pyvenv.cfg')));
  const folders = searchPath.split(delimiter).filter(isForTools);
  const libraries = folders
    .map((path) => dirname(path))
    .filter((path) => path !== engineersHome)
    .flatMap((path) => {
      // Where Go installs programs, `src` contains the engineer's projects.
      const isGo = path !== join(engineersHome, 'go') && existsSync(join(path, 'pkg/tool'));
      return [...LIBRARIES, ...(isGo ? GO_LIBRARIES : [])].map((name) => join(path, name));
    })
    .filter(isForTools);
  const secrets = folders.map(async (path) => {
    const names = await readdir(path).catch(() => []);
    // Where .NET stores private keys.
    const isSecret = (name: string) => name === 'corefx' || isSecretRepoPath(name);
    return names.filter(isSecret).map((name) => join(path, name));
  });
  return { folders: [...folders, ...libraries], secrets: (await Promise.all(secrets)).flat() };
}

/**
 * Returns the folders elsewhere to which links in the home folder lead, such as a `.ssh` on another disk. Those
 * that anybody else can open contain no secrets, but maybe the system's own tools.
 */
export async function linkedFolders(engineersHome: string): Promise<string[]> {
  const entries = await readdir(engineersHome, { withFileTypes: true });
  const links = entries.filter((entry) => entry.isSymbolicLink());
  const places = links.map(async ({ name }) => {
    const place = await realpath(join(engineersHome, name)).catch(() => engineersHome);
    const found = await stat(place);
    const isPrivate = found.isDirectory() && (found.mode & 0o077) === 0;
    return isPrivate && relative(engineersHome, place).startsWith('..') ? [place] : [];
  });
  return (await Promise.all(places)).flat();
}

/** Some tools open these in every folder above the worktree, without looking whether they exist. */
const SEARCHED = /^(?:package\.json|\.(?:prettier|stylelint|yarn)rc(?:\.[a-z]+)?)$/;
const LOGIN = /_auth|_password|npmAuth|https?:\/\/[^/\s]*@/i;

/**
 * Returns the files in the engineer's home folder that commands may read because a refusal would stop
 * such tools. That happens on a Mac alone: elsewhere, hidden files don't exist for a command. Files with
 * logins stay hidden.
 */
export async function searchedFiles(
  engineersHome: string,
  platform: string = process.platform,
): Promise<string[]> {
  if (platform !== 'darwin') return [];
  const names = (await readdir(engineersHome)).filter((name) => SEARCHED.test(name));
  const paths = names.map((name) => join(engineersHome, name));
  const texts = await Promise.all(paths.map((path) => readFile(path, 'utf8').catch(() => '')));
  return paths.filter((_, index) => texts[index] && !LOGIN.test(texts[index]));
}

const GO_SERVER_LINES = new RegExp(`^(${GO_SERVERS.join('|')})=(.*)$`, 'gm');

/** Returns where the engineer has Go look for modules with `go env -w`. It may contain logins. */
export async function goSettings(engineersHome: string): Promise<Record<string, string>> {
  const folder = process.platform === 'darwin' ? 'Library/Application Support' : '.config';
  const text = await readFile(join(engineersHome, folder, 'go/env'), 'utf8').catch(() => '');
  return Object.fromEntries(
    Array.from(text.matchAll(GO_SERVER_LINES), ([, name = '', value = '']) => [name, value]),
  );
}

/** Returns the variables that lead tools to the commands' folders. */
export function folderVariables(folders: RunFolders): Record<string, string> {
  const { worktree, home, tmp, macSuffix } = folders;
  // Some versions of Nx take a relative path for one in the main checkout. But if it works in a folder below, git
  // might not ignore new packages at the top.
  const nxRoot = existsSync(join(worktree, 'nx.json')) ? worktree : '';
  return {
    HOME: home,
    TMPDIR: tmp,
    // Leads from the Mac's own folders for temporary files and caches to a folder inside them.
    DIRHELPER_USER_DIR_SUFFIX: macSuffix,
    // Java's tools would look in the engineer's home folder.
    XDG_CACHE_HOME: join(home, '.cache'),
    GRADLE_USER_HOME: join(home, '.gradle'),
    MAVEN_OPTS: `-Dmaven.repo.local=${join(home, '.m2', 'repository')}`,
    // These would be in the engineer's own checkout.
    TURBO_CACHE_DIR: join(home, '.cache', 'turbo'),
    // In the worktree, where git ignores it. Elsewhere, Nx only uses folders whose parents belong to the engineer or
    // to root, and in a sandbox on Linux, root's seem to be nobody's.
    NX_CACHE_DIRECTORY: join(nxRoot, 'node_modules/.cache/nx'),
    NX_WORKSPACE_DATA_DIRECTORY: join(nxRoot, 'node_modules/.cache/nx-data'),
    // So that it needs no sockets there, whose paths would be too long.
    NX_DAEMON: 'false',
    NX_ISOLATE_PLUGINS: 'false',
  };
}

/**
 * Returns a script that runs in the sandbox before a run's commands, and brings their home folder up to
 * date. `ENGINEERS_HOME` says where to look.
 */
export function prepareHome(engineersHome: string, { config, files }: GitSettings): string {
  const named = files
    .map((path) => relative(engineersHome, path))
    .filter((path) => !path.startsWith('..'));
  return `
rm -rf ~/.gitconfig
printf %s ${shellWord(config)} > ~/.gitconfig
from=$ENGINEERS_HOME
link() {
  [ -e ~/"$1" ] && return
  # The engineer may have removed what it led to.
  [ -L ~/"$1" ] && rm -f ~/"$1"
  [ -e "$from/$1" ] || return
  to=~/"$1"
  mkdir -p "\${to%/*}" && ln -s "$from/$1" "$to"
}
for each in ${words([...GIT, ...named, ...TOOLS])}; do link "$each"; done
for folder in ${words(DOWNLOADS)} "$from/${GRADLE}"/*/*; do
  folder=\${folder#"$from/"}
  to=~/"$folder"
  [ -d "$to" ] && find -L "$to" -maxdepth 1 -type l -exec rm -f {} +
  [ -d "$from/$folder" ] || continue
  mkdir -p "$to"
  find "$from/$folder" -mindepth 1 -maxdepth 1 ! -name '.*' ! -name '*.lck' -exec sh -c 'ln -s "$@" "$0"' "$to" {} +
done
rm -rf ~/${PACKAGE_MARKS} && mkdir ~/${PACKAGE_MARKS}
find "$TMPDIR" -mindepth 1 -maxdepth 1 -mtime +7 -exec rm -rf {} +
${process.platform === 'darwin' ? '' : NAME_STORE}`;
}

/** Pnpm wants to keep its packages where it can link to them, and can't do that from one mount to another. */
const NAME_STORE = `
mkdir -p ~/.config/pnpm
echo "store-dir=$HOME/.local/share/pnpm/store" > ~/.config/pnpm/rc
echo "storeDir: $HOME/.local/share/pnpm/store" > ~/.config/pnpm/config.yaml
`;

const words = (texts: readonly string[]) => texts.map(shellWord).join(' ');
