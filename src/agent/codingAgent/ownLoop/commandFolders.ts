/**
 * Caches and temporary files that belong to the commands. Commands can only read the engineer's own,
 * because programs outside the sandbox run and trust what is in those.
 */
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, renameSync, statSync } from 'node:fs';
import { chmod, mkdir, readdir, realpath, rm, symlink, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { runProgram } from '../../../shared/runProgram.ts';

export interface CommandFolders {
  readonly home: string;
  readonly cache: string;
  readonly tmp: string;
  /** The name of the commands' folder inside the Mac's own for temporary files and caches. */
  readonly macSuffix: string;
}

/**
 * Creates the folders. Each repository has its own, because what a command leaves there can change what
 * later ones build. They are kept between runs, so that the next installation finds its packages, until
 * the repository is gone or hasn't been used for a month.
 */
export async function makeCommandFolders(
  home: string,
  repository: string,
): Promise<CommandFolders> {
  // Short and without spaces, because sockets and build scripts can't handle anything else.
  const name = createHash('sha256').update(repository).digest('hex').slice(0, 12);
  const all = join(home, '.cache', 'kelvo-coding');
  await mkdir(all, { recursive: true, mode: 0o700 });
  await chmod(all, 0o700);
  const folder = join(await realpath(all), name);
  const now = new Date();
  // Before they are created, so that they can't be taken for unused ones in between.
  await utimes(folder, now, now).catch(() => undefined);
  const [cache, tmp] = [join(folder, 'cache'), join(folder, 'tmp')];
  await Promise.all([cache, tmp].map((path) => mkdir(path, { recursive: true })));
  // Fails if it is already there.
  await symlink(repository, join(folder, REPOSITORY)).catch(() => undefined);
  void removeUnused(all).catch((error: unknown) =>
    console.error('[coding-agent] unused caches could not be deleted:', errorText(error)),
  );
  return { home, cache, tmp, macSuffix: macSuffix(name) };
}

/** A link to the repository that uses the folders. */
const REPOSITORY = 'repository';
const UNUSED_MS = 30 * 24 * 60 * 60_000;
/** How long another process may take to create them. */
const CREATION_MS = 60_000;
/** There may be hundreds of thousands of files. */
const CHMOD_MS = 10 * 60_000;

async function removeUnused(all: string): Promise<void> {
  const systemTmp = await realpath(tmpdir());
  for (const entry of await readdir(all)) {
    const folder = join(all, entry);
    const [name = ''] = entry.split('.');
    const removed = join(all, `${name}.${randomUUID()}`);
    const keptMs = existsSync(join(folder, REPOSITORY)) ? UNUSED_MS : CREATION_MS;
    try {
      // Without a pause, so that no run can start to use the folder in between.
      if (Date.now() - statSync(folder).mtimeMs < keptMs) continue;
      renameSync(folder, removed);
    } catch {
      // Another process has just removed it.
      continue;
    }
    for (const path of [...macFolders(systemTmp, macSuffix(name)), removed]) {
      // Some package managers leave folders that can't be written to.
      await runProgram('chmod', ['-R', 'u+rwX', path], { timeoutMs: CHMOD_MS });
      await rm(path, { recursive: true, force: true });
    }
  }
}

const macSuffix = (name: string) => `kelvo-coding-${name}`;

/**
 * macOS gives each user three neighbouring folders for temporary files, caches and more, and some
 * programs ask the system for them. A variable leads commands to a folder inside each.
 */
export function macFolders(systemTmp: string, suffix: string): string[] {
  if (!/^\/private\/var\/folders\/[^/]+\/[^/]+\/T$/.test(systemTmp)) return [];
  return ['0', 'C', 'T'].map((name) => join(dirname(systemTmp), name, suffix));
}

/** Returns the variables that lead tools to these folders. On a Mac, few tools use `XDG_CACHE_HOME`. */
export function folderVariables(commands: CommandFolders): Record<string, string> {
  const { home, cache, tmp, macSuffix: suffix } = commands;
  const inCache = (names: Readonly<Record<string, string>>) =>
    Object.fromEntries(Object.entries(names).map(([key, name]) => [key, join(cache, name)]));
  return {
    TMPDIR: tmp,
    // Leads from the Mac's own folders for temporary files and caches to a folder inside them.
    DIRHELPER_USER_DIR_SUFFIX: suffix,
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
