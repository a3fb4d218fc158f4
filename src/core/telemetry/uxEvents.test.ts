/*
 * Checks that sanitizeUxEvent rebuilds an event from its permitted fields, first directly with a
 * table of inputs, then through the IPC handler. In the second test a router delivers messages to
 * registerUxEventIpc, whose emit fills an array in place of the log.
 */
import { expect, test } from 'vitest';

import { createTestRouter } from '../../bridge/testRouter.ts';
import { registerUxEventIpc } from './channels.ts';
import { sanitizeUxEvent } from './uxEvents.ts';

/**
 * Stands for anything a person said or wrote. It is put into free text, into fields with fixed
 * values and into `kind`, and must come out of none of them.
 */
const SECRET = 'We ship the gateway on Friday';

// 'constructor' is inherited by plain objects, so only the Object.hasOwn check turns it away. In
// the long card row, 5, '' and NaN fail their fields' checks and are dropped, while -1.5 stays
// because any finite number passes. A bad required field, such as 'Pinned', rejects the whole
// event.
test.each<[unknown, object | null]>([
  [null, null],
  [7, null],
  ['card_event', null],
  [['card_event'], null],
  [{ kind: 'constructor' }, null],
  [{ kind: SECRET }, null],
  [
    {
      kind: 'card_event',
      surface: 'live',
      reason: SECRET,
      action: 'pinned',
      cardId: 5,
      meetingId: '',
      msSinceSurfaced: Number.NaN,
      msSinceTriggerWindow: -1.5,
      title: SECRET,
    },
    { kind: 'card_event', action: 'pinned', msSinceTriggerWindow: -1.5, surface: 'live' },
  ],
  [{ kind: 'card_event', action: 'Pinned' }, null],
  [
    {
      kind: 'chat_event',
      action: 'turn',
      turnIndex: '3',
      mode: 'thread',
      cardId: 'c',
      text: SECRET,
    },
    { kind: 'chat_event', action: 'turn', cardId: 'c', mode: 'thread' },
  ],
  [
    { kind: 'consult_event', action: 'submit', question: SECRET },
    { kind: 'consult_event', action: 'submit' },
  ],
  [{ kind: 'briefing_event', action: 'open' }, null],
  [
    { kind: 'briefing_event', action: 'open', touchpoint: 'upcoming', meetingId: 'm' },
    { kind: 'briefing_event', action: 'open', touchpoint: 'upcoming' },
  ],
  [{ kind: 'meeting_outcome', helped: 'maybe' }, null],
  [
    { kind: 'meeting_outcome', helped: 'not_needed', note: SECRET },
    { kind: 'meeting_outcome', helped: 'not_needed' },
  ],
  [{ kind: 'moment_flag', valence: SECRET }, { kind: 'moment_flag' }],
  [
    { kind: 'correction_event', correctionType: 'fact', meetingId: 'm', value: SECRET },
    { kind: 'correction_event', correctionType: 'fact', meetingId: 'm' },
  ],
])('reduces %j to %j', (raw, event) => {
  // Comparing text also checks the order of the fields, which toEqual would ignore: `kind` first,
  // then the order in UX_KINDS.
  expect(JSON.stringify(sanitizeUxEvent(raw))).toBe(JSON.stringify(event));
});

test('only valid events get from the page into the log', () => {
  const router = createTestRouter();
  const emitted: unknown[] = [];
  registerUxEventIpc(router, { emit: async (event) => void emitted.push(event) });
  router.message('telemetry:ux-event', { kind: 'moment_flag', note: SECRET });
  // A kind without an entry in UX_KINDS is dropped whole, not reduced to its `kind`.
  router.message('telemetry:ux-event', { kind: 'agent_run', model: SECRET });
  expect(emitted).toEqual([{ kind: 'moment_flag' }]);
});
