import { spawn } from 'node:child_process';

import { environmentWithoutSecrets } from '../../shared/childEnvironment.ts';

const SCHEMES = ['http:', 'https:', 'mailto:'];

/** An opener may try one browser after the other, or run as long as the browser. */
const LINK_FAILS_WITHIN_MS = 60_000;
/** The user waits for this one. */
const FOLDER_FAILS_WITHIN_MS = 2000;

/**
 * Passes a web or mail link to the system's opener. Rejects as soon as it is known that nothing opens
 * it, and may take a minute to resolve.
 */
export function openLink(url: string): Promise<void> {
  const link = URL.canParse(url) ? new URL(url) : undefined;
  if (!link || !SCHEMES.includes(link.protocol)) {
    return Promise.reject(new Error('Only web and mail links can be opened'));
  }
  return start(
    openerOf('rundll32', 'url.dll,FileProtocolHandler'),
    link.href,
    'links',
    LINK_FAILS_WITHIN_MS,
  );
}

/** Shows the folder in the system's file manager. Rejects if the system has no file manager. */
export function openFolder(path: string): Promise<void> {
  return start(openerOf('explorer'), path, 'folders', FOLDER_FAILS_WITHIN_MS);
}

function openerOf(...onWindows: string[]): string[] {
  if (process.platform === 'win32') return onWindows;
  return [process.platform === 'darwin' ? 'open' : 'xdg-open'];
}

function start(
  [opener, ...before]: string[],
  what: string,
  kind: string,
  failsWithinMs: number,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(new Error(`This machine has no program that opens ${kind}`));
    const env = environmentWithoutSecrets();
    const child = spawn(opener!, [...before, what], { stdio: 'ignore', detached: true, env });
    child.once('error', fail);
    // On Windows, the file manager's exit code is 1 even if all is well.
    child.once('exit', (code) => (code && process.platform !== 'win32' ? fail() : resolve()));
    child.unref();
    setTimeout(resolve, failsWithinMs).unref();
  });
}
