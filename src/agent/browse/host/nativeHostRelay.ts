import { connect, type Socket } from 'node:net';
import type { Readable, Writable } from 'node:stream';

import { asRecord } from '../../../shared/input.ts';
import { encodeLine, encodeNative, LineDecoder, NativeDecoder } from '../extension/framing.ts';

export interface NativeHostOptions {
  readonly socketPath: string;
  /** From the browser, and to it: nothing but messages may ever be written there. */
  readonly stdin: Readable;
  readonly stdout: Writable;
  readonly retryMs?: number;
}

const RETRY_MS = 2_000;

/**
 * Passes messages on between the browser and the program, whenever that runs. What the extension says
 * while it doesn't run is lost, but for its greeting. Throws nothing: malformed input ends the relay
 * by `onFailure`.
 */
export function runNativeHost(
  { socketPath, stdin, stdout, retryMs = RETRY_MS }: NativeHostOptions,
  onFailure: () => void = () => undefined,
): { stop(): void } {
  let program: Socket | undefined;
  let greeting: unknown;
  let retry: NodeJS.Timeout | undefined;
  let isStopped = false;

  const connectToProgram = (): void => {
    const socket = connect(socketPath);
    const decoder = new LineDecoder();
    socket.on('connect', () => {
      program = socket;
      if (greeting !== undefined) socket.write(encodeLine(greeting));
    });
    socket.on('data', (bytes) => {
      try {
        for (const message of decoder.push(bytes)) stdout.write(encodeNative(message));
      } catch {
        socket.destroy();
      }
    });
    // A program that doesn't run is no failure; the close that follows tries again.
    socket.on('error', () => undefined);
    socket.on('close', () => {
      const wasOpen = program === socket;
      if (wasOpen) program = undefined;
      if (isStopped) return;
      if (wasOpen) stdout.write(encodeNative({ event: 'desktopGone' }));
      retry = setTimeout(connectToProgram, retryMs);
    });
  };

  const fromBrowser = new NativeDecoder();
  const passOn = (bytes: Buffer): void => {
    try {
      for (const message of fromBrowser.push(bytes)) {
        if (asRecord(message)['event'] === 'hello') greeting = message;
        program?.write(encodeLine(message));
      }
    } catch {
      stop();
      onFailure();
    }
  };
  const stop = (): void => {
    isStopped = true;
    clearTimeout(retry);
    stdin.off('data', passOn);
    stdin.pause();
    program?.destroy();
  };
  stdin.on('data', passOn);
  stdin.once('end', stop);
  connectToProgram();
  return { stop };
}
