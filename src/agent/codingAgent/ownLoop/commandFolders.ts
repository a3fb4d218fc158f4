/**
 * Caches and temporary files of the commands' own. Programs outside the sandbox run and trust what lies
 * in the engineer's, which a command can therefore only read.
 */
import { chmod, mkdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';

export interface CommandFolders {
  readonly home: string;
  readonly cache: string;
  readonly tmp: string;
}

/** They stay from run to run, so that the next installation finds its packages. */
export async function makeCommandFolders(home: string): Promise<CommandFolders> {
  // Short, and without a space: sockets and build scripts can't do with any other.
  const folder = join(home, '.cache', 'kelvo-coding');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700);
  const make = async (name: string) => {
    await mkdir(join(folder, name), { recursive: true });
    return join(await realpath(folder), name);
  };
  return { home, cache: await make('cache'), tmp: await make('tmp') };
}

/** For the tools. Few of them go by `XDG_CACHE_HOME` on a Mac. */
export function folderVariables({ home, cache, tmp }: CommandFolders): Record<string, string> {
  const inCache = (names: Readonly<Record<string, string>>) =>
    Object.fromEntries(Object.entries(names).map(([key, name]) => [key, join(cache, name)]));
  return {
    TMPDIR: tmp,
    // The Mac's own folders for temporary files and caches lead to one below them.
    DIRHELPER_USER_DIR_SUFFIX: MAC_SUFFIX,
    XDG_CACHE_HOME: cache,
    // What nobody else has comes from the engineer's cache, which Go reads like a server.
    GOPROXY: `https://proxy.golang.org|file://${encodeURI(home)}/go/pkg/mod/cache/download,direct`,
    MAVEN_OPTS: `-Dmaven.repo.local=${join(cache, 'maven', 'repository')}`,
    ...inCache({
      npm_config_cache: 'npm',
      npm_package_config_node_gyp_devdir: 'node-gyp',
      PNPM_HOME: 'pnpm',
      YARN_GLOBAL_FOLDER: 'yarn-global',
      BUN_INSTALL_CACHE_DIR: 'bun',
      DENO_DIR: 'deno',
      PIP_CACHE_DIR: 'pip',
      POETRY_CACHE_DIR: 'pypoetry',
      UV_PYTHON_INSTALL_DIR: 'uv-python',
      CARGO_HOME: 'cargo',
      GOCACHE: 'go-build',
      GOMODCACHE: 'go-mod',
      GRADLE_USER_HOME: 'gradle',
      COMPOSER_CACHE_DIR: 'composer',
      CYPRESS_CACHE_FOLDER: 'Cypress',
      PLAYWRIGHT_BROWSERS_PATH: 'ms-playwright',
      PUPPETEER_CACHE_DIR: 'puppeteer',
      electron_config_cache: 'electron',
    }),
  };
}

/** The name of the commands' part of the Mac's folders. */
export const MAC_SUFFIX = 'kelvo-coding';

/**
 * Run in the sandbox before a run's commands: they then find in their caches what the engineer's hold,
 * and can add to it. Browsers were installed there, and packages of a company's own, which can't be
 * fetched without its login.
 */
export const PREPARE_FOLDERS = `
borrow() {
  folder=$XDG_CACHE_HOME/$1
  shift
  # What the engineer has removed since would take no new file either.
  [ -d "$folder" ] && find -L "$folder" -type l -exec rm -f {} +
  for each; do
    [ -e "$each" ] && mkdir -p "$folder" && $borrow "$each" "$folder"
  done
}
# A Mac's copies take no space.
case $(uname) in Darwin) borrow='cp -Rcn' ;; *) borrow='cp -rsn' ;; esac
borrow npm/_cacache ~/.npm/_cacache/content-v2
borrow yarn-global ~/.yarn/berry/cache
borrow cargo/registry ~/.cargo/registry/cache ~/.cargo/registry/index
borrow cargo/git ~/.cargo/git/db
borrow maven ~/.m2/repository
borrow='ln -s'
borrow ms-playwright ~/.cache/ms-playwright/* ~/Library/Caches/ms-playwright/*
borrow Cypress ~/.cache/Cypress/* ~/Library/Caches/Cypress/*
borrow electron ~/.cache/electron/* ~/Library/Caches/electron/*
for browser in chrome chrome-headless-shell firefox; do
  borrow puppeteer/$browser ~/.cache/puppeteer/$browser/*
done
borrow huggingface/hub ~/.cache/huggingface/hub/models--*
borrow torch/hub/checkpoints ~/.cache/torch/hub/checkpoints/*
borrow uv-python ~/.local/share/uv/python/*
borrow gradle ~/.gradle/gradle.properties ~/.gradle/init.gradle ~/.gradle/init.d
find "$TMPDIR" -mindepth 1 -maxdepth 1 -mtime +7 -exec rm -rf {} +
`;
