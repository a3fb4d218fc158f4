/** How fast the program is ready, compared with Chromium alone loading the same page. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { buildProgram } from '../scripts/bundles/program.ts';
import { percentile } from '../src/shared/figures.ts';
import { createChromiumShell } from '../src/shell/chromium/chromiumShell.ts';
import { findChromium } from '../src/shell/chromium/findChromium.ts';
import { composeApp } from '../src/startup/composeApp.ts';
import { startWebServer } from '../web/server.ts';
import type { Report } from './report.ts';

/** Separate from the build that somebody may be running. */
const PROGRAM_FOLDER = join(import.meta.dirname, '../.kelvo/bench');
const ROUNDS = 9;
const REQUESTS = 500;

/**
 * Both programs load the same small page, which tells the server when it is ready. Afterwards,
 * `benchInside` runs the program within this process for the figures that can't be seen from
 * outside.
 */
export default async (report: Report): Promise<void> => {
  await buildProgram(PROGRAM_FOLDER);
  const page = await servePage();
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-start-'));
  // Keeps these programs from being registered with the engineer's own browser.
  process.env['XDG_CONFIG_HOME'] = folder;
  // Copied after `XDG_CONFIG_HOME` is set, so the program inherits that too. The bare browser gets
  // it through `process.env`, which `spawn` passes on by default.
  const env = { ...process.env, KELVO_WEB_URL: page.url, KELVO_HEADLESS: '1' };
  // The same folder in all rounds, so from the second round on the browser starts with an existing
  // profile.
  const profile = join(folder, 'bare');
  // With `--remote-debugging-pipe`, Chromium uses the descriptors 3 and 4, hence the two pipes at
  // the end of `stdio`. It refuses to run as root with its sandbox, hence the extra flag there.
  const bare = () =>
    spawn(
      findChromium(process.env),
      [
        '--headless',
        '--no-first-run',
        '--disable-background-networking',
        '--disable-component-update',
        '--disable-sync',
        ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
        '--remote-debugging-pipe',
        `--user-data-dir=${profile}`,
        `${page.url}/dashboard`,
      ],
      { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
    );
  const program = () =>
    spawn(process.execPath, [join(PROGRAM_FOLDER, 'main.js')], {
      stdio: 'ignore',
      env: { ...env, KELVO_USER_DATA: join(folder, 'program') },
    });

  const bareMs: number[] = [];
  const programMs: number[] = [];
  // Alternating, so that both run under the same load. The first round creates the profiles and doesn't
  // count.
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const [start, times] of [
      [bare, bareMs],
      [program, programMs],
    ] as const) {
      // Returns after the process has exited, so the two programs never run at the same time.
      const ms = await untilLoaded(start, page.loaded);
      if (round > 0) times.push(ms);
    }
  }
  report('start.bare', percentile(bareMs, 0.5), 'ms');
  report('start.program', percentile(programMs, 0.5), 'ms');
  // Above 1, the program is slower than the browser alone: 900 ms against 600 ms gives 1.5.
  report('start.ratio', percentile(programMs, 0.5) / percentile(bareMs, 0.5));
  page.close();
  await benchInside(report, join(folder, 'inside'));
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
};

/** Serves a single page that reports when it has loaded. */
async function servePage(): Promise<{ url: string; loaded(): Promise<void>; close(): void }> {
  // Room for one waiting caller: a second call of `loaded` would replace the first one's resolver,
  // which would then never be called.
  let onLoaded = (): void => undefined;
  const server = createServer((request, response) => {
    // The request itself is the signal. It is answered with 404, which the page ignores.
    if (request.url === '/loaded') onLoaded();
    const isPage = request.url === '/dashboard';
    response
      .writeHead(isPage ? 200 : 404, { 'content-type': 'text/html' })
      .end(
        isPage
          ? `<!doctype html><title>Bench</title><script>onload = () => fetch('/loaded')</script>`
          : '',
      );
  });
  // Port 0 lets the system choose a free port, which is known once the server is listening.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://localhost:${(server.address() as AddressInfo).port}`,
    loaded: () => new Promise((resolve) => (onLoaded = resolve)),
    close: () => server.close(),
  };
}

async function untilLoaded(
  start: () => ChildProcess,
  loaded: () => Promise<void>,
): Promise<number> {
  // Requested before the start, so that the resolver is in place by the time the page reports.
  const isLoaded = loaded();
  const startedAt = performance.now();
  const child = start();
  await isLoaded;
  // Taken before the kill, so that shutting down isn't counted.
  const ms = performance.now() - startedAt;
  child.kill('SIGTERM');
  // The next round uses the same profile, so this process has to be gone first.
  await once(child, 'exit');
  return ms;
}

/** What can only be measured from inside: the time to the first window, and a request from the page. */
async function benchInside(report: Report, userData: string): Promise<void> {
  const web = await startWebServer({ port: 0 });
  Object.assign(process.env, {
    KELVO_WEB_URL: web.url,
    KELVO_USER_DATA: userData,
    KELVO_HEADLESS: '1',
  });
  const { log } = console;
  console.log = () => undefined;
  // An `exit` that does nothing, so that the shell can't end the bench's process before it has
  // reported and cleaned up.
  const shell = createChromiumShell({ exit: () => undefined });
  let windowAt = 0;
  const mainWindow = composeApp({
    shell: {
      ...shell,
      createWindow(options) {
        // Notes when the window is requested, before the shell creates it. `||=` keeps the first
        // time, as 0 stands for not yet set.
        windowAt ||= performance.now();
        return shell.createWindow(options);
      },
    },
    flavour: 'dev',
    programFolder: PROGRAM_FOLDER,
  });
  await shell.app.whenReady();
  const readyAt = performance.now();
  // Gives undefined while there is no window, which the loop below treats like a page that isn't
  // ready.
  const ask = async (code: string) => mainWindow.current()?.webContents.executeJavaScript(code);
  // Looks every 50 ms whether the page has its bridge. A script that fails, for instance during
  // loading, counts as not yet.
  while ((await ask('typeof kelvoDesktop').catch(() => undefined)) !== 'object') {
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  // The clock runs inside the page, so the cost of `executeJavaScript` isn't in the samples. The
  // 500 requests follow one another, and their times come back together as one array.
  const times = (await ask(`(async () => {
    const times = [];
    for (let i = 0; i < ${REQUESTS}; i += 1) {
      const from = performance.now();
      await kelvoDesktop.asrConfig.get();
      times.push(performance.now() - from);
    }
    return times;
  })()`)) as number[];
  console.log = log;
  report('start.window', windowAt - readyAt, 'ms');
  report('bridge.request', percentile(times, 0.5), 'ms');
  shell.app.quit();
  await web.close();
}
