/*
 * Measures what the program's native host process costs: its extra start-up time compared with a
 * bare Node script, and its peak memory while screenshots pass through it. A bridge listens on a
 * socket in a temporary folder, and each child process learns the path from its environment. The
 * benchmark plays the browser on the child's stdin and stdout, and calls the bridge at the other
 * end. One bridge serves all rounds, so each child must be gone before the next one starts.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { buildProgram } from '../../scripts/bundles/program.ts';
import { startExtensionBridge } from '../../src/agent/browse/extension/extensionBridge.ts';
import {
  encodeNative,
  NativeDecoder,
  readMessage,
} from '../../src/agent/browse/extension/framing.ts';
import { SOCKET_VARIABLE } from '../../src/agent/browse/host/hostProcess.ts';
import { NATIVE_HOST_FLAG } from '../../src/agent/browse/nativeHostLaunch.ts';
import { asRecord } from '../../src/shared/input.ts';
import type { Report } from '../report.ts';

const ROUNDS = 30;
const HELLO = { event: 'hello', extensionId: 'bench' };
/** In one long run, as typical for business pages. */
const SCREENSHOTS = 30;
const SCREENSHOT_BYTES = 400_000;

/** The same greeting, with as little code as Node needs for it. */
const BARE = `
import { connect } from 'node:net';
connect(process.env.${SOCKET_VARIABLE}).write(${JSON.stringify(`${JSON.stringify(HELLO)}\n`)});`;

/** The process that the browser starts to reach the program. */
export async function benchHost(report: Report): Promise<void> {
  const work = await mkdtemp(join(tmpdir(), 'kelvo-host-'));
  const socketPath = join(work, 'b', 'bridge.sock');
  const bridge = await startExtensionBridge(socketPath);
  await Promise.all([buildProgram(join(work, 'program')), writeFile(join(work, 'bare.mjs'), BARE)]);
  const start = (script: string): ChildProcess =>
    spawn(process.execPath, [join(work, script), NATIVE_HOST_FLAG], {
      stdio: ['pipe', 'pipe', 'inherit'],
      env: { ...process.env, [SOCKET_VARIABLE]: socketPath },
    });
  // Subscribes before the kill, so that the event that follows it can't be missed. The first event
  // of any kind counts as the end. Without this wait, the next `waitForExtension` could be
  // satisfied by the old connection.
  const end = async (child: ChildProcess): Promise<void> => {
    const gone = new Promise<void>((resolve) => {
      const stop = bridge.onEvent(() => {
        stop();
        resolve();
      });
    });
    child.kill('SIGKILL');
    await gone;
  };

  const times: Record<string, number[]> = { 'program/main.js': [], 'bare.mjs': [] };
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const [script, ms] of Object.entries(times)) {
      const startedAt = performance.now();
      const child = start(script);
      // An `error` event without a listener would end the benchmark, for example when the child
      // closes its stdin before the greeting is written.
      child.stdin?.on('error', () => undefined);
      child.stdin?.write(encodeNative(HELLO));
      await bridge.waitForExtension(10_000);
      ms.push(performance.now() - startedAt);
      await end(child);
    }
  }
  // The fastest starts weren't delayed by anything else on the machine.
  const quickest = (script: string) => Math.min(...times[script]!);
  // Both figures contain Node's own start and the connection to the socket, so the difference is
  // the program's share: 180 ms and 40 ms would give 140 ms.
  report('host.start', quickest('program/main.js') - quickest('bare.mjs'), 'ms');

  const host = start('program/main.js');
  host.stdin?.write(encodeNative(HELLO));
  await bridge.waitForExtension(10_000);
  const decoder = new NativeDecoder();
  const screenshot = 'A'.repeat(SCREENSHOT_BYTES);
  // A chunk can hold part of a message or several of them, so the decoder hands out the complete
  // ones. Each reply repeats the id of its request.
  host.stdout?.on('data', (bytes: Buffer) => {
    for (const request of decoder.push(bytes)) {
      const { id } = asRecord(readMessage(request));
      host.stdin?.write(encodeNative({ id, ok: true, result: screenshot }));
    }
  });
  let peak = 0;
  for (let count = 0; count < SCREENSHOTS; count += 1) {
    await bridge.request('cdp');
    // The `=` leaves out the heading, so the output is a bare number of kilobytes: 204800 becomes
    // 200.
    const kilobytes = execFileSync('ps', ['-o', 'rss=', '-p', String(host.pid)], {
      encoding: 'utf8',
    });
    peak = Math.max(peak, Number(kilobytes) / 1024);
  }
  report('host.memory', peak, 'MB');
  await end(host);
  await bridge.close();
  await rm(work, { recursive: true, force: true });
}
