import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';

import { environmentWithoutSecrets } from '../../../shared/childEnvironment.ts';
import { type Env, envText } from '../../../shared/env.ts';
import { runProgram } from '../../../shared/runProgram.ts';

const OPEN_MS = 10_000;
/** How long to watch a new browser process. One that can't start exits immediately. */
const START_MS = 1_500;

/**
 * Returns the folder with the profiles of the engineer's browser, which is Chrome, or Chromium on
 * Linux.
 */
export function defaultChromeUserDataDir(env: Env = process.env): string {
  return process.platform === 'darwin'
    ? join(homedir(), 'Library', 'Application Support', 'Google', 'Chrome')
    : join(envText(env, 'XDG_CONFIG_HOME') ?? join(homedir(), '.config'), 'chromium');
}

/** Opens the address in that browser, which may not be the default one. Returns false if that fails. */
export async function openInChrome(url: string): Promise<boolean> {
  if (process.platform === 'darwin') {
    const opened = await runProgram('open', ['-b', 'com.google.Chrome', url], {
      timeoutMs: OPEN_MS,
    });
    return opened.code === 0;
  }
  return await new Promise((resolve) => {
    const env = environmentWithoutSecrets();
    const browser = spawn('chromium', [url], { stdio: 'ignore', detached: true, env });
    browser.unref();
    browser.once('error', () => resolve(false));
    browser.once('exit', (code) => resolve(code === 0));
    setTimeout(() => resolve(true), START_MS).unref();
  });
}
