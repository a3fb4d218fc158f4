/**
 * Caches and temporary files that belong to the commands. Commands can only read the engineer's own,
 * because programs outside the sandbox run and trust what is in those.
 */
import { chmod, mkdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';

export interface CommandFolders {
  readonly home: string;
  readonly cache: string;
  readonly tmp: string;
}

/**
 * Creates the folders. They are kept between runs, so that the next installation finds its packages.
 */
export async function makeCommandFolders(home: string): Promise<CommandFolders> {
  // Short and without spaces, because sockets and build scripts can't handle anything else.
  const folder = join(home, '.cache', 'kelvo-coding');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700);
  const make = async (name: string) => {
    await mkdir(join(folder, name), { recursive: true });
    return join(await realpath(folder), name);
  };
  return { home, cache: await make('cache'), tmp: await make('tmp') };
}

/** Returns the variables that lead tools to these folders. On a Mac, few tools use `XDG_CACHE_HOME`. */
export function folderVariables({ home, cache, tmp }: CommandFolders): Record<string, string> {
  const inCache = (names: Readonly<Record<string, string>>) =>
    Object.fromEntries(Object.entries(names).map(([key, name]) => [key, join(cache, name)]));
  return {
    TMPDIR: tmp,
    // Leads from the Mac's own folders for temporary files and caches to a folder inside them.
    DIRHELPER_USER_DIR_SUFFIX: MAC_SUFFIX,
    XDG_CACHE_HOME: cache,
    // Modules that can't be had elsewhere come from the engineer's cache, which Go reads like a server.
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

/** The name of the commands' folder inside the Mac's own. */
export const MAC_SUFFIX = 'kelvo-coding';

/**
 * Runs in the sandbox before a run's commands. Makes the contents of the engineer's caches available in
 * the commands' own, which they can add to. The engineer's contain installed browsers, and a company's
 * own packages, which can't be fetched without its login.
 */
export const PREPARE_FOLDERS = `
borrow() {
  folder=$XDG_CACHE_HOME/$1
  shift
  # A link to a file that the engineer has removed since would also block a new file.
  [ -d "$folder" ] && find -L "$folder" -type l -exec rm -f {} +
  for each; do
    [ -e "$each" ] && mkdir -p "$folder" && $borrow "$each" "$folder"
  done
}
# On a Mac, copies take no space.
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
