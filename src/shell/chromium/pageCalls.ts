import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

import type { ShellPage } from '../types.ts';
import { createFrameTable } from './frames.ts';
import {
  BRIDGE_WORLD,
  FROM_PROGRAM,
  type PageMessage,
  type ProgramMessage,
} from './pageScripts.ts';
import type { ProtocolEvent, ProtocolSession } from './protocol.ts';
import type { Router } from './router.ts';
import { createWireCodec } from './wireCodec.ts';

/** Carries a page's calls to the router, with the caller's true identity, and answers back. */
export interface PageCalls {
  follow(event: ProtocolEvent): void;
  /** Pushes to the bridge script of the top frame; nothing happens where none listens. */
  push(channel: string, args: unknown[]): void;
}

const codec = createWireCodec();

export function createPageCalls(
  session: ProtocolSession,
  topFrame: string,
  sender: ShellPage,
  router: Router,
): PageCalls {
  const frames = createFrameTable(topFrame);

  function tell(world: string, message: ProgramMessage): void {
    session.post('Runtime.callFunctionOn', {
      functionDeclaration: `(text) => ${FROM_PROGRAM}(text)`,
      uniqueContextId: world,
      arguments: [{ value: codec.encode(message) }],
    });
  }

  function receive(text: string, contextId: number): void {
    const caller = frames.callerOf(contextId);
    const event = { sender, senderFrame: caller?.frame ?? null };
    const message = codec.decode(text) as PageMessage;
    if (message[0] === 'send') {
      router.message(event as unknown as IpcMainEvent, message[1], message[2]);
      return;
    }
    const [, id, channel, args] = message;
    const answer = (reply: ProgramMessage) => caller && tell(caller.world, reply);
    router
      .request(event as unknown as IpcMainInvokeEvent, channel, args)
      // Encoding fails for a reply that can't travel, and the page must hear of that too.
      .then((value) => answer(['reply', id, value]))
      .catch((error: Error) => answer(['failure', id, error.message]));
  }

  return {
    follow(event) {
      if (event.method === 'Runtime.bindingCalled') {
        receive(event.params.payload, event.params.executionContextId);
      } else {
        frames.follow(event);
      }
    },
    push(channel, args) {
      const world = frames.topWorld(BRIDGE_WORLD);
      if (world) tell(world, ['push', channel, args]);
    },
  };
}
