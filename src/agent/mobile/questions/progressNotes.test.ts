/*
 * Tests which note the phone shows for a tool and how often notes may be posted, with a clock that
 * the test sets itself.
 */
import { expect, test } from 'vitest';

import { REGISTRY_TOOL_NAMES_BY_GROUP } from '../../../core/tools/registry.ts';
import { MOBILE_ANSWER_TOOL_GROUPS } from '../toolGroups.ts';
import { createStatusNoteThrottle, type StatusNote, toolClassNote } from './progressNotes.ts';

test('every tool that the phone can get has its note, and no other tool is listed', () => {
  const tools = MOBILE_ANSWER_TOOL_GROUPS.flatMap((group) => REGISTRY_TOOL_NAMES_BY_GROUP[group]);
  // "thinking" is the fallback for unknown names, so a phone tool that gets it has no entry of its
  // own.
  expect(tools.filter((name) => toolClassNote(name) === 'thinking')).toEqual([]);
  expect(tools.filter((name) => !toolClassNote(name))).toEqual(['mcp__kelvo__record_context_note']);
  expect(
    ['grep', 'mcp__kelvo__web_search', 'emit_surfacing_card', 'read_merger_plans', 'toString'].map(
      toolClassNote,
    ),
  ).toEqual(['looking through your code', 'searching the web', 'thinking', 'thinking', 'thinking']);
});

test('a note is posted if it says something new, and not too soon after the last one', () => {
  let time = 0;
  const throttle = createStatusNoteThrottle(() => time);
  const admitAt = (at: number, note: StatusNote) => {
    time = at;
    return throttle.admit(note);
  };
  // Times count from the last admitted note. At 2600 that is the one from 0, because the rejected
  // notes don't restart the wait. At 4100 exactly 1500 ms have passed, which is enough. The last
  // note is rejected after a whole minute because it repeats the one shown.
  expect([
    admitAt(0, 'checking Jira'),
    admitAt(1000, 'checking Slack'),
    admitAt(2000, 'checking Jira'),
    admitAt(2600, 'checking Slack'),
    admitAt(4100, 'checking Jira'),
    admitAt(64_100, 'checking Jira'),
  ]).toEqual([true, false, false, true, true, false]);
});
