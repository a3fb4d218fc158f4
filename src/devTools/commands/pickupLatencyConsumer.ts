/*
 * Runs the question consumer with its surroundings replaced: an in-memory database, a fixed answer
 * where a model would be asked, and a telemetry sink that prints. Options and variables are
 * checked first, then the relay's pending items, and only then is the consumer built and one
 * trigger attached to it. Both triggers end in the same drainOnce call. The outcome comes back
 * through emit, which adds to two counters that are printed on interrupt.
 */
import { createQuestionConsumer } from '../../agent/mobile/questions/questionConsumer.ts';
import { PENDING_ROUTE, readDispatchItems } from '../../agent/mobile/relay/protocol.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { createLocalStore } from '../../data/memory/localStore.ts';
import { clampTimerMs, envText } from '../../shared/env.ts';
import { asUserId } from '../../shared/ids.ts';
import { openProbeRelay } from '../phone/probeRelay.ts';
import { readNumber, runCommand } from '../toolkit/commandLine.ts';

await runCommand({
  path: import.meta.filename,
  about: `How soon does a question from the phone reach the desktop? Takes questions off a relay, alerted by
the doorbell alone or by polling alone, and immediately answers each with "bench answer". The relay
records when each question arrived and when it was taken.
F0_DESKTOP_TOKEN and F0_USER_ID identify the account, FIREBASE_WEB_API_KEY the doorbell's project.`,
  flags: {
    arm: { value: 'doorbell|poll', help: 'how it learns about questions; required' },
    relay: { value: 'URL', help: 'the relay (F0_RELAY, or port 4102)' },
    'poll-ms': { value: 'NUMBER', isNumber: true, help: 'how often to poll (60000)' },
  },
  failure: '[f0] FATAL:',
  async run({ arm, relay: chosenRelay, 'poll-ms': pollOption }) {
    if (!arm) throw new Error('missing --arm=');
    if (arm !== 'doorbell' && arm !== 'poll') {
      throw new Error(`--arm must be 'doorbell' or 'poll', got '${arm}'`);
    }
    // Node turns a setInterval delay above 2147483647 ms into 1 ms, so the number passes through
    // clampTimerMs before it is used as one.
    const pollMs = clampTimerMs(readNumber(pollOption) ?? 60_000);
    // A delay of 0 or less would also become 1 ms and flood the relay with polls.
    if (pollMs <= 0) throw new Error('--poll-ms must be above 0');
    const relayUrl = chosenRelay ?? envText(process.env, 'F0_RELAY') ?? 'http://127.0.0.1:4102';
    const token = envText(process.env, 'F0_DESKTOP_TOKEN');
    const userId = asUserId(envText(process.env, 'F0_USER_ID'));
    if (!token || !userId) throw new Error('F0_DESKTOP_TOKEN and F0_USER_ID must be set');
    // The poll arm never calls createDoorbell, so it may run without a key; the check below
    // demands one for the other arm.
    const apiKey = envText(process.env, 'FIREBASE_WEB_API_KEY') ?? '';
    if (arm === 'doorbell' && !apiKey) {
      throw new Error('FIREBASE_WEB_API_KEY must be set for --arm=doorbell');
    }

    const { relay, account, createDoorbell } = openProbeRelay(relayUrl, token, userId);
    // This read has to come before any drain, because the first drain would already take and
    // answer what is waiting.
    const pending = await relay.get(userId, PENDING_ROUTE);
    if (!pending.ok) throw new Error(`the relay can't be read (${pending.errorCode})`);
    const waiting = readDispatchItems(pending.json).filter(({ kind }) => kind === 'question');
    if (waiting.length > 0) {
      throw new Error(
        `${waiting.length} question(s) are waiting at the relay and would get the bench's answer: use a separate account, or let Kelvo answer them first`,
      );
    }

    // Written by emit and read by the interrupt handler, so the totals cover the whole run,
    // however many drains it had.
    let drains = 0;
    let claimed = 0;
    // The answers aren't kept anywhere.
    const db = openDatabase(':memory:');
    // The same memory is handed out for whichever user the consumer asks for, since the tool works
    // for one account.
    const memory = { db, store: createLocalStore(db), userId };
    const consumer = createQuestionConsumer({
      relay,
      account,
      retries: 'off',
      manager: { forUser: () => Promise.resolve(memory) },
      // Resolves at once, so no model's thinking time delays the next question. A question with
      // the id q7 gets the text "bench answer for q7".
      runAnswer: ({ id }) =>
        Promise.resolve({
          ok: true,
          answer: {
            spokenAnswer: 'bench answer',
            answerMarkdown: `bench answer for ${id}`,
            freshnessNote: 'f0 pickup bench',
            answeredAt: new Date().toISOString(),
          },
          trace: [],
        }),
      telemetry: {
        // Other kinds of event are dropped. A drain counts even if it failed or found nothing, so
        // drains can be higher than claimed.
        emit(event) {
          if (event.kind !== 'mobile_question_drain') return Promise.resolve();
          drains += 1;
          claimed += event.claimed ?? 0;
          console.log(
            `[drain] trigger=${event.trigger} fetched=${event.fetched} claimed=${event.claimed} ok=${event.ok}${event.errorCode ? ` err=${event.errorCode}` : ''}`,
          );
          return Promise.resolve();
        },
      },
    });
    console.log(`[f0] arm=${arm} relay=${relayUrl}`);
    // Has to run before the handler that ends every tool as interrupted, since this tool is always
    // ended by an interrupt.
    process.prependOnceListener('SIGINT', () => {
      // Exiting here also keeps the SIGINT listeners that come after this one from running, so the
      // tool ends with 0.
      console.log(`[f0] drains=${drains} claimed=${claimed}`);
      process.exit(0);
    });
    if (arm === 'poll') {
      console.log(`[f0] poll every ${pollMs}ms — NO socket opened`);
      // The first poll comes only after a full interval: at 60000, a question that arrives right
      // after the start waits almost a minute.
      setInterval(() => void consumer.drainOnce('poll'), pollMs);
    } else {
      const doorbell = createDoorbell(apiKey, () => {
        console.log(`[ring] ${new Date().toISOString()}`);
        void consumer.drainOnce('doorbell');
      });
      // A failed connection has to end the run. This arm has no poll to fall back on, so the tool
      // would otherwise wait without ever draining.
      const outcome = await doorbell.connectNow();
      if (!outcome.ok) throw new Error(`socket did not connect (${outcome.errorCode})`);
      console.log('[f0] socket connected — doorbell armed, safety-net poll is OFF');
    }
    // Never settles, so run never returns. A pending promise alone doesn't keep Node alive; in the
    // poll arm the interval does that.
    await new Promise(() => undefined);
  },
});
