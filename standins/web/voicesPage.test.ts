/*
 * Clicks through the voices page in a real window while the test proposes voices directly to the
 * store behind it. Page and test share one in-memory database, so a click shows in what the store
 * answers to the next proposal.
 */
import { expect, test } from 'vitest';

import { registerVoiceprintIpc } from '../../src/agent/speaker/channels.ts';
import { createVoiceprintStore } from '../../src/agent/speaker/voiceprintStore.ts';
import { createTestRouter } from '../../src/bridge/testRouter.ts';
import { openDatabase } from '../../src/data/memory/database.ts';
import { SAMPLE_ACCOUNTS } from './accounts.ts';
import { startWebStandin } from './server.ts';
import { openTestWindow } from './testWindow.ts';

test('“No” forgets a voice that two meetings agree on; only “Never” refuses its name for good', async () => {
  const db = openDatabase(':memory:');
  const store = createVoiceprintStore(db);
  const userId = SAMPLE_ACCOUNTS[0]!.id;
  const vec = new Float32Array(192).fill(1);
  // Both meetings propose the same name with the same vector, so the second one corroborates the
  // first.
  const name = (meetingId: 'a' | 'b') =>
    store.proposeEnrolment({ userId, name: 'Dora Quill', meetingId, vec, seconds: 30 });
  const nameTwice = () => [name('a'), name('b')];

  const program = createTestRouter();
  registerVoiceprintIpc(program, { dbFor: async () => db, voicesFor: () => undefined });
  const standin = await startWebStandin({ port: 0 });
  // Hands these two channels on to `program`, whose handlers work on `db`.
  const { evaluate, until, signIn, close } = await openTestWindow(standin, (router) => {
    for (const channel of ['voiceprint:list', 'voiceprint:resolve'] as const) {
      router.handle(channel, (_event, input) => program.request(channel, input));
    }
  });
  const click = async (label: string) => {
    const button = `[...document.querySelectorAll('button')].find((each) => each.innerText === ${JSON.stringify(label)})`;
    await until(button);
    await evaluate(`${button}.click()`);
  };
  const open = (place: string) => evaluate(`location.hash = '${place}'`);
  const isEmpty = `document.querySelector('[aria-label="Known voices"]').innerText.includes('None yet.')`;
  try {
    expect(nameTwice()).toEqual(['pending_corroboration', 'awaiting_confirm']);
    await signIn();
    await until(`document.querySelector('.window')`);
    await open('voices');
    await click('No');
    await until(isEmpty);
    // The same two answers as at first: after “No”, the count of meetings starts anew. These
    // proposals also supply the voice for the second half.
    expect(nameTwice()).toEqual(['pending_corroboration', 'awaiting_confirm']);

    // The proposals went straight to the store, so the page is left and opened again to list them.
    await open('today');
    await open('voices');
    await click('Never learn this voice');
    await click('Never learn it');
    await until(isEmpty);
    // Even the first proposal is refused now, before a second meeting could agree.
    expect(nameTwice()).toEqual(['declined', 'declined']);
  } finally {
    await close();
    await standin.close();
    db.close();
  }
});
