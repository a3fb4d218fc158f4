import type {
  LiveConnectConfig,
  LiveServerMessage,
  Session as GoogleLiveSession,
} from '@google/genai';

import { loadVendorClient } from '../../../core/providers/google/client.ts';
import { failureText, maskedError } from '../../../shared/failureText.ts';
import { asRecord } from '../../../shared/input.ts';

/** The parts of a live session that are used here. */
export type LiveSession = Pick<
  GoogleLiveSession,
  'sendRealtimeInput' | 'sendToolResponse' | 'close'
>;

interface LiveCallbacks {
  onMessage(message: LiveServerMessage): void;
  onError(message: string): void;
  /** Called when the session is over, with the reason as far as it is known. */
  onClose(reason: string): void;
}

/** Opens a session. No callback is called before it is open. */
export type LiveConnect = (
  model: string,
  config: LiveConnectConfig,
  callbacks: LiveCallbacks,
) => Promise<LiveSession>;

const CONNECT_TIMEOUT_MS = 20_000;

/**
 * Opens sessions with the vendor's client. That client never settles if the server is unreachable,
 * rejects the key or doesn't respond. The first two are only reported to its callbacks, and the last
 * one takes a time limit.
 */
export function defaultLiveConnect(
  apiKey: string,
  connectTimeoutMs = CONNECT_TIMEOUT_MS,
): LiveConnect {
  return async (model, config, callbacks) => {
    const client = await loadVendorClient(apiKey);
    let state: 'opening' | 'open' | 'failed' = 'opening';
    return await new Promise<LiveSession>((resolve, reject) => {
      // The session's URL contains the key.
      const textOf = (why: unknown): string => maskedError(why, [apiKey]).message;
      const fail = (why: unknown): void => {
        state = 'failed';
        clearTimeout(timer);
        reject(new Error(textOf(why)));
      };
      const timer = setTimeout(
        () => fail(`the live session didn't open within ${connectTimeoutMs / 1000} s`),
        connectTimeoutMs,
      );
      const connecting = client.live.connect({
        model,
        config,
        callbacks: {
          onmessage: callbacks.onMessage,
          onerror: (event) => {
            const why = asRecord(event)['message'] ?? event;
            if (state === 'open') callbacks.onError(textOf(why));
            else fail(why);
          },
          onclose: (event) => {
            const reason = closeReason(event);
            if (state === 'open') callbacks.onClose(textOf(reason));
            else fail(`live session closed: ${reason}`);
          },
        },
      });
      connecting.then((session) => {
        if (state === 'opening') {
          state = 'open';
          clearTimeout(timer);
          resolve(session);
        } else {
          // Nobody is waiting for it any more, and it is billed by the minute.
          session.close();
        }
      }, fail);
    });
  };
}

function closeReason(event: unknown): string {
  const { reason, code } = asRecord(event);
  if (typeof reason === 'string' && reason !== '') return reason;
  return typeof code === 'number' ? `code ${code}` : failureText(event);
}
