import { spawn } from 'node:child_process';

import { environmentWithoutSecrets } from '../../shared/childEnvironment.ts';

const SCHEMES = ['http:', 'https:', 'mailto:'];

/** Passes a web or mail link to the system's opener. Rejects if the system has no opener. */
export function openLink(url: string): Promise<void> {
  const link = URL.canParse(url) ? new URL(url) : undefined;
  if (!link || !SCHEMES.includes(link.protocol)) {
    return Promise.reject(new Error('Only web and mail links can be opened'));
  }
  return start(openerOf('rundll32', 'url.dll,FileProtocolHandler'), link.href, 'links');
}

/** Shows the folder in the system's file manager. Rejects if the system has no file manager. */
export function openFolder(path: string): Promise<void> {
  return start(openerOf('explorer'), path, 'folders');
}

function openerOf(...onWindows: string[]): string[] {
  if (process.platform === 'win32') return onWindows;
  return [process.platform === 'darwin' ? 'open' : 'xdg-open'];
}

function start([opener, ...before]: string[], what: string, kind: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const env = environmentWithoutSecrets();
    const child = spawn(opener!, [...before, what], { stdio: 'ignore', detached: true, env });
    child.once('spawn', () => {
      child.unref();
      resolve();
    });
    child.once('error', () => reject(new Error(`This machine has no program that opens ${kind}`)));
  });
}
