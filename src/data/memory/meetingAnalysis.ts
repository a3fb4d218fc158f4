/**
 * What enrichment made of a meeting. The items of decisions, actions and topics are stored as the model
 * returned them, so any of their fields may be missing.
 */
export interface MeetingAnalysis {
  summary: string;
  /** One line. May be empty. */
  shortSummary: string;
  decisions: MeetingDecision[];
  actions: MeetingAction[];
  topics: MeetingTopic[];
  openQuestions: TextItem[];
  nextSteps: TextItem[];
}

interface MeetingDecision {
  decision?: string;
  context?: string;
  participants?: string[];
  /** Whether it concerns the engineer whom the program serves. The same applies below. */
  affectsUser?: boolean;
}

export interface MeetingAction {
  action?: string;
  /** The owner and the deadline as they were said. Empty if they weren't. */
  owner?: string;
  deadline?: string;
  context?: string;
  affectsUser?: boolean;
}

interface MeetingTopic {
  name?: string;
  summary?: string;
}

export interface TextItem {
  text: string;
  affectsUser?: boolean;
}

/** Returns an open question or next step as an item. Earlier versions stored plain strings. */
export function normalizeTextItem(item: unknown): TextItem {
  if (typeof item === 'string') return { text: item };
  if (typeof item !== 'object' || item === null) return { text: String(item) };
  const { text, affectsUser } = item as { text?: unknown; affectsUser?: unknown };
  return {
    text: typeof text === 'string' ? text : '',
    ...(typeof affectsUser === 'boolean' ? { affectsUser } : {}),
  };
}
