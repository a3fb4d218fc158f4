import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

import { errorText } from '../../shared/errors.ts';
import type { ShellPage } from '../types.ts';
import { type CallerFrame, createFrameTable } from './frames.ts';
import type {
  CaptureAnswer,
  CapturePermission,
  MediaType,
  PageMessage,
  ProgramMessage,
} from './pageMessages.ts';
import { BRIDGE_GLOBALS, BRIDGE_WORLD } from './pageScripts.ts';
import type { ProtocolEvent, ProtocolSession } from './protocol.ts';
import type { Router } from './router.ts';
import { createWireCodec } from './wireCodec.ts';

/** What answers a page's calls. */
interface PageOwner {
  readonly page: ShellPage;
  readonly router: Router;
  askForCapture(
    frame: CallerFrame,
    permission: CapturePermission,
    mediaTypes: readonly MediaType[],
  ): Promise<CaptureAnswer>;
  mayOpenWindow(url: string): boolean;
  /** The page's window has come to the front. */
  onFocus(): void;
}

/** Passes a page's calls to the router, with the caller's true identity, and sends the answers back. */
export interface PageCalls {
  follow(event: ProtocolEvent): void;
  /** Pushes to the bridge script of the top frame. Does nothing if nobody is listening there. */
  push(channel: string, args: unknown[]): void;
  /** Sets whether the page objects to being reloaded, left or closed. */
  hold(isHeld: boolean): void;
}

type Caller = NonNullable<ReturnType<ReturnType<typeof createFrameTable>['callerOf']>>;

const codec = createWireCodec();

export function createPageCalls(
  session: ProtocolSession,
  topFrame: string,
  { page, router, askForCapture, mayOpenWindow, onFocus }: PageOwner,
): PageCalls {
  const frames = createFrameTable(topFrame);
  /** Resolves when the latest message has arrived completely. None overtakes another. */
  let arrived: Promise<void> | undefined;

  function sendTo(world: string, message: ProgramMessage): void {
    session.post('Runtime.callFunctionOn', {
      functionDeclaration: `(text) => ${BRIDGE_GLOBALS.fromProgram}(text)`,
      uniqueContextId: world,
      arguments: [{ value: codec.encode(message) }],
    });
  }

  function receive(text: string, contextId: number): void {
    const caller = frames.callerOf(contextId);
    // A document that is gone can't be answered, and can't be trusted.
    if (!caller) return;
    const isParcel = /^\d+$/.test(text);
    if (!isParcel && !arrived) {
      deliver(caller, text);
      return;
    }
    // Each may fail before its turn comes, so each handles that itself.
    const whole = isParcel
      ? fetchParcel(caller.world, Number(text)).catch(async (error: unknown) => {
          // Everything that a document hasn't sent yet is lost with it.
          if (await isStillThere(caller.world, contextId)) reportLoss(error);
          return undefined;
        })
      : Promise.resolve(text);
    const turn = Promise.all([whole, arrived]).then(([message]) => {
      if (message !== undefined) deliver(caller, message);
      if (arrived === turn) arrived = undefined;
    });
    arrived = turn;
  }

  async function fetchParcel(world: string, id: number): Promise<string> {
    const { result } = await session.send('Runtime.callFunctionOn', {
      functionDeclaration: `(id) => ${BRIDGE_GLOBALS.takeParcel}(id)`,
      uniqueContextId: world,
      arguments: [{ value: id }],
    });
    const { uuid } = await session.send('IO.resolveBlob', { objectId: result.objectId! });
    const handle = `blob:${uuid}`;
    const parts: Buffer[] = [];
    for (;;) {
      const part = await session.send('IO.read', { handle, size: 32_000_000 });
      parts.push(Buffer.from(part.data, part.base64Encoded ? 'base64' : 'utf8'));
      if (part.eof) break;
    }
    // Otherwise the browser would keep all of them, and run out of memory after a few hours of
    // meetings.
    session.post('IO.close', { handle });
    session.post('Runtime.releaseObject', { objectId: result.objectId! });
    return Buffer.concat(parts).toString('utf8');
  }

  async function isStillThere(world: string, contextId: number): Promise<boolean> {
    // A command may fail before the browser reports that the document is gone, but the next one
    // doesn't.
    await session.send('Runtime.evaluate', { expression: '0' }).catch(() => undefined);
    return frames.callerOf(contextId)?.world === world && !page.isDestroyed();
  }

  /** A listener that throws must not crash the program. */
  function deliver(caller: Caller, text: string): void {
    try {
      handle(caller, text);
    } catch (error) {
      reportLoss(error);
    }
  }

  function handle({ world, frame }: Caller, text: string): void {
    const message = codec.decode(text) as PageMessage;
    const event = { sender: page, senderFrame: frame };
    switch (message[0]) {
      case 'send':
        router.message(event as unknown as IpcMainEvent, message[1], message[2]);
        break;
      case 'open':
        if (mayOpenWindow(message[1])) openWindow(world, message[1]);
        break;
      case 'focus':
        onFocus();
        break;
      case 'invoke': {
        const [, id, channel, args] = message;
        reply(world, id, router.request(event as unknown as IpcMainInvokeEvent, channel, args));
        break;
      }
      case 'capture': {
        const [, id, permission, mediaTypes] = message;
        reply(world, id, askForCapture(frame, permission, mediaTypes));
        break;
      }
    }
  }

  /** Opens it as the page itself would have done. */
  function openWindow(world: string, url: string): void {
    session.post('Runtime.callFunctionOn', {
      functionDeclaration: `(url) => void open(url, '_blank', 'popup,noopener')`,
      uniqueContextId: world,
      arguments: [{ value: url }],
      userGesture: true,
    });
  }

  function reply(world: string, id: number, result: Promise<unknown>): void {
    result
      // Encoding throws for a value that can't be sent, and the page must receive that failure too.
      .then((value) => sendTo(world, ['reply', id, value]))
      .catch((error: Error) => sendTo(world, ['failure', id, error.message]));
  }

  function sendToBridge(message: ProgramMessage): void {
    const world = frames.topWorld(BRIDGE_WORLD);
    if (world) sendTo(world, message);
  }

  return {
    follow(event) {
      if (event.method === 'Runtime.bindingCalled') {
        receive(event.params.payload, event.params.executionContextId);
      } else {
        frames.follow(event);
      }
    },
    push: (channel, args) => sendToBridge(['push', channel, args]),
    hold: (isHeld) => sendToBridge(['hold', isHeld]),
  };
}

function reportLoss(error: unknown): void {
  console.error('[shell] A message from the page was lost:', errorText(error));
}
