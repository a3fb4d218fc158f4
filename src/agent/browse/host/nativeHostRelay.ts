import { connect, type Socket } from 'node:net';
import type { Readable, Writable } from 'node:stream';

import { textField } from '../../../shared/input.ts';
import {
  encodeNative,
  LineDecoder,
  NativeDecoder,
  nativeLength,
  type Pieces,
  readMessage,
} from '../extension/framing.ts';

export interface NativeHostOptions {
  readonly socketPath: string;
  /** From the browser, and to it: nothing but messages may ever be written there. */
  readonly stdin: Readable;
  readonly stdout: Writable;
  readonly retryMs?: number;
}

const RETRY_MS = 2_000;

/** A greeting is short, and long messages aren't worth looking into. */
const MAX_GREETING_BYTES = 4_096;

/**
 * Passes messages on between the browser and the program, whenever that runs, without reading them.
 * What the extension says while it doesn't run is lost, but for its greeting. A browser that sends
 * anything but messages ends the relay by `onFailure`.
 */
export function runNativeHost(
  { socketPath, stdin, stdout, retryMs = RETRY_MS }: NativeHostOptions,
  onFailure: () => void = () => undefined,
): { stop(): void } {
  let program: Socket | undefined;
  let greeting: Pieces | undefined;
  let retry: NodeJS.Timeout | undefined;
  let isStopped = false;

  const toProgram = (message: Pieces): void => {
    for (const piece of message) program?.write(piece);
    program?.write('\n');
  };
  const connectToProgram = (): void => {
    const socket = connect(socketPath);
    const lines = new LineDecoder();
    socket.on('connect', () => {
      program = socket;
      if (greeting) toProgram(greeting);
    });
    socket.on('data', (bytes) => {
      try {
        for (const message of lines.push(bytes)) {
          stdout.write(nativeLength(lengthOf(message)));
          for (const piece of message) stdout.write(piece);
        }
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

  const frames = new NativeDecoder();
  const passOn = (bytes: Buffer): void => {
    try {
      for (const message of frames.push(bytes)) {
        if (isGreeting(message)) greeting = message;
        toProgram(message);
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

const lengthOf = (message: Pieces): number =>
  message.reduce((length, piece) => length + piece.length, 0);

const isGreeting = (message: Pieces): boolean =>
  lengthOf(message) <= MAX_GREETING_BYTES && textField(readMessage(message), 'event') === 'hello';
