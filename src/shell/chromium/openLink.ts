import { spawn } from 'node:child_process';

const SCHEMES = ['http:', 'https:', 'mailto:'];

/** Hands a web or mail link to the system's opener; rejects when there is none. */
export function openLink(url: string): Promise<void> {
  const link = URL.canParse(url) ? new URL(url) : undefined;
  if (!link || !SCHEMES.includes(link.protocol)) {
    return Promise.reject(new Error('Only web and mail links can be opened'));
  }
  const [opener, ...before] =
    process.platform === 'darwin'
      ? ['open']
      : process.platform === 'win32'
        ? ['rundll32', 'url.dll,FileProtocolHandler']
        : ['xdg-open'];
  return new Promise((resolve, reject) => {
    const child = spawn(opener!, [...before, link.href], { stdio: 'ignore', detached: true });
    child.once('spawn', () => {
      child.unref();
      resolve();
    });
    child.once('error', () => reject(new Error('This machine has no program that opens links')));
  });
}
