import { onTestFinished } from 'vitest';

import { SAMPLE_ACCOUNTS } from '../../../standins/backEnd/accounts.ts';
import type { MailboxRow } from '../../../standins/backEnd/phone/mailbox.ts';
import { startWebServer } from '../../../web/server.ts';
import { createTestRouter } from '../../bridge/testRouter.ts';
import { createSignedInAccount } from '../../data/account/signedInAccount.ts';
import { createMemoryManager } from '../../data/memory/memoryManager.ts';
import type { FetchFn } from '../../shared/http.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { createRelayClient } from './relay/relayClient.ts';

export const [mira, tomas] = SAMPLE_ACCOUNTS as [
  (typeof SAMPLE_ACCOUNTS)[0],
  (typeof SAMPLE_ACCOUNTS)[0],
];

export type TestPhone = Awaited<ReturnType<typeof openTestPhone>>;

/**
 * Everything around an answer, but not the answer itself: phones, the relay, two people's memories and
 * the sign-in.
 */
export async function openTestPhone() {
  const web = await startWebServer({ port: 0 });
  onTestFinished(web.close);
  const account = createSignedInAccount({ webAppUrl: web.url });
  const events: TelemetryEvent[] = [];
  const manager = createMemoryManager({
    userDataDir: newTestFolder(),
    webAppUrl: web.url,
    account,
  });
  onTestFinished(() => manager.stopAll());
  const test = {
    web,
    account,
    manager,
    events,
    router: createTestRouter(),
    telemetry: { emit: async (event: TelemetryEvent) => void events.push(event) },
    /** Answers instead of the relay, for the routes that it returns a response for. */
    interfere: (_route: string, _body: string): Response | Promise<Response> | undefined =>
      undefined,
    relay: createRelayClient({
      relayUrl: `${web.url}/`,
      account,
      // No test waits for this, and a busy machine may take long.
      timeoutMs: 60_000,
      fetchFn: (async (url: string, init: RequestInit) => {
        const route = new URL(url).pathname.replace(/^.*\/api\/mobile\//, '');
        const body = typeof init.body === 'string' ? init.body : '';
        return await (test.interfere(route, body) ?? fetch(url, init));
      }) as FetchFn,
    }),
    async signIn(user: typeof mira) {
      account.setToken(user.token);
      account.userNamed(user.id);
      await account.validate();
    },
    ask(user: typeof mira, id: string, more: UnknownRecord = {}): MailboxRow {
      const asked = { id, question: `${id}?`, briefDate: '2027-01-12', ...more };
      return web.backEnd.phone.mailbox.put(user.id, 'question', asked);
    },
    /** Returns what the page receives of the phone's history. */
    history: async (user: typeof mira) =>
      (await test.router.request('mobile-qa:list', { userId: user.id })) as {
        groups: { briefDate: string; cards: { card: UnknownRecord }[] }[];
      },
  };
  return test;
}

/** A reply that never comes, as seen when the request's time limit is over. */
export const noReply = (): Promise<Response> => Promise.reject(new Error('aborted'));

/** What a guest network answers to everything until the user has signed in to it. */
export const webPage = (): Response =>
  new Response('<h1>Welcome to our WiFi</h1>', {
    headers: { 'content-type': 'Text/HTML; charset=utf-8' },
  });
