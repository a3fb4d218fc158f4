/*
 * Checks which tools the chat offers for a given set of keys, and what its gate then decides about
 * a call. The two are separate: the first depends on the connected services, while the gate allows
 * reading tools by name without looking at keys. Both are called directly, with a key store and a
 * telemetry sink made here, so no model or service is involved.
 */
import { expect, test } from 'vitest';

import { SAMPLE_KEYS } from '../../../standins/services/sampleKeys.ts';
import { offeredToolNames } from '../../core/tools/registry.ts';
import { shortToolName } from '../../core/tools/toolTypes.ts';
import type { ServiceKey } from '../../data/secureStore/serviceKeys.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { createChatGate } from './chatGate.ts';
import { CHAT_TOOL_GROUPS } from './chatTools.ts';
import type { PermissionDecision } from './permissionRequest.ts';

/**
 * A key store reduced to reading; null stands for a service that isn't connected.
 */
const storeOf = (keys: Partial<Record<ServiceKey, string>>) => ({
  get: (service: ServiceKey) => keys[service] ?? null,
});

const OWN = ['get_upcoming_meetings', 'search_transcript', 'grep', 'write_handoff'];
const CONNECTED = ['render_figma_frame', 'slack_search', 'search_jira', 'web_search'];

test.each([
  ['nothing connected', {}, []],
  ['the design files', { figma: 'token' }, ['render_figma_frame']],
  ['everything', SAMPLE_KEYS, CONNECTED],
])('with %s, the chat offers only tools that can work', (_name, keys, connected) => {
  const offered = offeredToolNames(CHAT_TOOL_GROUPS, storeOf(keys)).map(shortToolName);
  // The filter keeps the order of `asked`, so the expected list is in that order too. The last two
  // names are in no expected list: the chat must not offer them even when everything is connected.
  const asked = [...OWN, ...CONNECTED, 'emit_briefing', 'browse_business_tool'];
  expect(asked.filter((name) => offered.includes(name))).toEqual([...OWN, ...connected]);
});

const INPUT = { filename: 'a.md' };
const OTHER = { filename: 'b.md' };
const NOT_PERMITTED = 'Tool Bash is not permitted in this build.';

// The `not asked` errors are a trap. If the gate did ask about a reading tool, the rejection would
// turn into a `deny` and the row would fail. The last column is the input of an allowed call, or
// the message of a refused one.
test.each<[string, PermissionDecision | Error, string, unknown]>([
  ['get_upcoming_meetings', new Error('not asked'), 'auto_allow', INPUT],
  ['mcp__kelvo__grep', new Error('not asked'), 'auto_allow', INPUT],
  ['search_past_meetings', new Error('not asked'), 'auto_allow', INPUT],
  ['slack_search', new Error('not asked'), 'auto_allow', INPUT],
  ['Bash', { verdict: 'approve' }, 'deny', NOT_PERMITTED],
  ['emit_briefing', { verdict: 'approve' }, 'deny', /^Tool emit_briefing is not permitted/],
  ['update', { verdict: 'approve' }, 'allow', INPUT],
  ['mcp__kelvo__update', { verdict: 'approve', updatedInput: OTHER }, 'allow', OTHER],
  ['write_handoff', { verdict: 'edit', updatedInput: {} }, 'edit', {}],
  ['write_handoff', { verdict: 'decline', message: 'Later.' }, 'deny', 'Later.'],
  ['write_handoff', { verdict: 'decline' }, 'deny', 'You declined this action.'],
  ['write_handoff', new Error('gone'), 'deny', 'The approval prompt was interrupted.'],
])('decides about %s with the answer %j: %s', async (tool, answer, decision, outcome) => {
  const events: TelemetryEvent[] = [];
  const gate = createChatGate({
    runId: 'run_1',
    // An Error in the table stands for a question that broke off, anything else for the engineer's
    // decision.
    requestPermission: () =>
      answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer),
    telemetry: { emit: async (event) => void events.push(event) },
  });
  const verdict = await gate(tool, INPUT);
  if (verdict.behavior === 'allow') expect(verdict.updatedInput).toEqual(outcome);
  else expect(verdict.message).toMatch(outcome as string);
  // Exactly one event per call, with the tool's name as it was given and not in its full form.
  expect(events).toEqual([{ kind: 'permission', runId: 'run_1', tool, decision }]);
});
