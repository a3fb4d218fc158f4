import type { ConnectorService } from '../../../core/connectors/connectorDeps.ts';
import {
  CONNECTOR_TOOLS_BY_SERVICE,
  REGISTRY_TOOL_NAMES_BY_GROUP,
} from '../../../core/tools/registry.ts';
import { TOOL_NAME_PREFIX } from '../../../core/tools/toolTypes.ts';
import type { MOBILE_ANSWER_TOOL_GROUPS } from '../toolGroups.ts';

/**
 * All notes that the phone ever gets about work in progress. The relay stores them, so nothing from a
 * run may influence them: no argument, no result, not even the name of an unknown tool.
 */
export const TOOL_CLASS_NOTES = {
  calendar: 'checking your calendar',
  meetings: 'searching your meeting history',
  code: 'looking through your code',
  jira: 'checking Jira',
  confluence: 'checking Confluence',
  slack: 'checking Slack',
  figma: 'looking at the designs',
  web: 'searching the web',
  business: 'checking your business tool',
  /** For a browse that has asked whether it may open a site. */
  permission: 'waiting for your permission at the computer',
  coding: 'checking your coding agent',
  answer: 'writing your answer',
  /** For a question that waits while another one is being answered. */
  queued: 'after your last question',
  generic: 'thinking',
} as const;

export type StatusNote = (typeof TOOL_CLASS_NOTES)[keyof typeof TOOL_CLASS_NOTES];

const NOTE_BY_SERVICE: Readonly<Record<ConnectorService, StatusNote>> = {
  jira: TOOL_CLASS_NOTES.jira,
  confluence: TOOL_CLASS_NOTES.confluence,
  slack: TOOL_CLASS_NOTES.slack,
  figma: TOOL_CLASS_NOTES.figma,
  brave: TOOL_CLASS_NOTES.web,
};

type PhoneGroup = Exclude<(typeof MOBILE_ANSWER_TOOL_GROUPS)[number], 'connector'>;

/** If undefined, the tool starts silently. */
const NOTE_BY_GROUP: Readonly<Record<PhoneGroup, StatusNote | undefined>> = {
  calendar: TOOL_CLASS_NOTES.calendar,
  meetings: TOOL_CLASS_NOTES.meetings,
  repo: TOOL_CLASS_NOTES.code,
  // The assistant's own bookkeeping.
  memory: undefined,
  mobileAnswer: TOOL_CLASS_NOTES.answer,
  browse: TOOL_CLASS_NOTES.business,
  codingAgent: TOOL_CLASS_NOTES.coding,
};

const NOTE_BY_TOOL: ReadonlyMap<string, StatusNote | undefined> = new Map([
  ...entriesOf(NOTE_BY_SERVICE, CONNECTOR_TOOLS_BY_SERVICE),
  ...entriesOf(NOTE_BY_GROUP, REGISTRY_TOOL_NAMES_BY_GROUP),
]);

function entriesOf<Key extends string>(
  notes: Readonly<Record<Key, StatusNote | undefined>>,
  tools: Readonly<Record<Key, readonly string[]>>,
): [string, StatusNote | undefined][] {
  return (Object.keys(notes) as Key[]).flatMap((key) =>
    tools[key].map((name): [string, StatusNote | undefined] => [name, notes[key]]),
  );
}

/**
 * Returns what the phone shows when the tool starts, or undefined for a silent one. Accepts full and
 * short names.
 */
export function toolClassNote(toolName: string): StatusNote | undefined {
  const name = toolName.startsWith(TOOL_NAME_PREFIX) ? toolName : TOOL_NAME_PREFIX + toolName;
  return NOTE_BY_TOOL.has(name) ? NOTE_BY_TOOL.get(name) : TOOL_CLASS_NOTES.generic;
}

/** The interval at which the phone checks. A note shown for less time would never be seen. */
const STATUS_NOTE_MIN_INTERVAL_MS = 1500;

export interface StatusNoteThrottle {
  /** Returns whether to post the note now. A rejected note is dropped permanently. */
  admit(note: StatusNote): boolean;
}

/** Keeps a burst of tool calls from becoming a burst of posts. Each question has its own. */
export function createStatusNoteThrottle(now: () => number): StatusNoteThrottle {
  let last: { readonly note: StatusNote; readonly at: number } | undefined;
  return {
    admit(note) {
      if (note === last?.note) return false;
      const at = now();
      if (last && at - last.at < STATUS_NOTE_MIN_INTERVAL_MS) return false;
      last = { note, at };
      return true;
    },
  };
}
