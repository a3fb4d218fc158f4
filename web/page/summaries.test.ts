/*
 * Checks that a request still waiting for its answer isn't followed by a second one when the
 * summary can already be read.
 */
import { expect, test, vi } from 'vitest';

import { SAMPLE_ACCOUNTS } from '../../standins/backEnd/accounts.ts';
import type { DesktopBridge } from './bridge.ts';
import { createSummaries } from './summaries.ts';
import type { Meeting } from './transcripts.ts';

test('a summary is paid for once, even if a place is opened just before the program answers', async () => {
  let answer!: (reply: object) => void;
  const enrichMeeting = vi.fn(() => new Promise((resolve) => (answer = resolve)));
  // Dated 1 ms after each call, so the summary counts as stored since the request.
  const getAnalysis = async () => ({
    ok: true,
    analysis: { createdAt: new Date(Date.now() + 1).toISOString() },
  });
  const bridge = { memory: { enrichMeeting }, meetings: { getAnalysis } };
  const line = { speaker: 'Priya', text: 'Hello.', mine: false, atMs: 1 };
  const meeting: Meeting = {
    id: 'm',
    startedAt: 1,
    endedAt: 2,
    parts: [{ startMs: 1, lines: [line] }],
    owed: { since: 2 },
  };
  const summaries = createSummaries(
    { bridge: bridge as unknown as DesktopBridge, account: SAMPLE_ACCOUNTS[0]! },
    { get: async () => meeting, save: () => undefined, outlines: () => [] },
    () => ({ meeting: undefined, isWhole: () => true }),
  );
  const written = summaries.writeOwed(meeting);
  await vi.waitFor(() => expect(enrichMeeting).toHaveBeenCalled());
  // The meeting has an `askedAt` by now, so this call finds the summary and deletes `owed`. Once
  // answered, the first call must not take the missing `owed` for new words, or it would request
  // the summary again.
  await summaries.writeOwed(meeting);
  answer({ ok: true, entriesAdded: 0, diag: { stage: 'ok' } });
  await vi.waitFor(() => expect(summaries.of(meeting.id)).toBe('written'));
  await written;
  expect(enrichMeeting).toHaveBeenCalledOnce();
});
