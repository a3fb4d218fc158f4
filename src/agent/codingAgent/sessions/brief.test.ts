/*
 * Pins the full wording of the fallback plan for both kinds of target, so a change to any part of
 * the sentence shows up here.
 */
import { expect, test } from 'vitest';

import { templateBrief } from './brief.ts';

test('the confirm card has a plan even without a model', () => {
  expect(templateBrief({ ticketKey: 'QPX-1', target: 'repo', targetName: 'shop' })).toBe(
    "I'll work on QPX-1 in a new worktree of shop, checking the ticket, Confluence and your meetings for anything it doesn't say. Then tests and a commit on its own branch; nothing is pushed.",
  );
  // Without a ticket, the text falls back to `do this` and names no key.
  expect(templateBrief({ ticketKey: null, target: 'scratch', targetName: 'timer' })).toBe(
    "I'll do this as a new project, timer, checking your tickets, Confluence and meetings where they help. Then tests and a commit on its own branch; nothing is pushed.",
  );
});
