import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

import type { Env } from '../../shared/env.ts';
import type { ShellApp } from '../types.ts';
import { defaultUserDataFolder } from '../userDataFolder.ts';

interface AppOptions {
  readonly env: Env;
  /** Called once, with the switches that have been added for the browser by then. */
  readonly onReady: (switches: readonly string[]) => Promise<void>;
  /** Closes all windows and waits for their browsers to end. */
  readonly closeWindows: () => Promise<void>;
  readonly exit: () => void;
}

type FolderName = Parameters<ShellApp['getPath']>[0];

/** The program's life cycle and folders, as Electron would provide them. */
export class App extends EventEmitter implements ShellApp {
  readonly isPackaged = false;
  readonly commandLine: ShellApp['commandLine'];
  readonly #options: AppOptions;
  readonly #appPath = folderOfProgram();
  readonly #folders: Record<FolderName, string>;
  readonly #switches: string[] = [];
  #ready: Promise<void> | undefined;
  #isQuitting = false;

  constructor(options: AppOptions) {
    super();
    this.#options = options;
    const home = homedir();
    this.#folders = {
      home,
      temp: tmpdir(),
      documents: join(home, 'Documents'),
      userData: defaultUserDataFolder(options.env),
    };
    this.commandLine = {
      appendSwitch: (name, value) => {
        this.#switches.push(value === undefined ? `--${name}` : `--${name}=${value}`);
      },
    };
  }

  getVersion(): string {
    const { version } = JSON.parse(readFileSync(join(this.#appPath, 'package.json'), 'utf8')) as {
      version: string;
    };
    return version;
  }

  getAppPath(): string {
    return this.#appPath;
  }

  getPath(name: FolderName): string {
    return this.#folders[name];
  }

  setPath(name: 'userData', path: string): void {
    this.#folders[name] = path;
  }

  whenReady(): Promise<void> {
    this.#ready ??= this.#options.onReady(this.#switches);
    return this.#ready;
  }

  quit(): void {
    if (this.#isQuitting) return;
    this.#isQuitting = true;
    this.emit('before-quit');
    void this.#options.closeWindows().finally(() => {
      let isPrevented = false;
      this.emit('will-quit', { preventDefault: () => void (isPrevented = true) });
      if (isPrevented) this.#isQuitting = false;
      else this.#options.exit();
    });
  }

  /** Quits, unless something else decides what happens without a window. */
  onLastWindowClosed(): void {
    if (!this.#isQuitting && !this.emit('window-all-closed')) this.quit();
  }
}

/** Returns the folder above the running script that contains the package. */
function folderOfProgram(): string {
  let folder = dirname(resolve(process.argv[1] ?? '.'));
  while (!existsSync(join(folder, 'package.json')) && dirname(folder) !== folder) {
    folder = dirname(folder);
  }
  return folder;
}
