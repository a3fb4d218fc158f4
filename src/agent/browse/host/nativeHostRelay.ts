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

interface NativeHostOptions {
  readonly socketPath: string;
  /** The connection to the browser. Nothing but messages may ever be written to `stdout`. */
  readonly stdin: Readable;
  readonly stdout: Writable;
  readonly retryMs?: number;
}

const RETRY_MS = 2_000;

/** A greeting is short, and longer messages aren't worth parsing. */
const MAX_GREETING_BYTES = 4_096;

/**
 * Passes messages between the browser and the program without reading them. While the program isn't
 * running, messages from the extension are lost, except for its greeting. If the browser sends anything
 * but messages, the relay stops and calls `onFailure`.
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
    // It is no error if the program isn't running. The close event that follows tries again.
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
