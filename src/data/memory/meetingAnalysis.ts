/**
 * What enrichment made of a meeting. The items of decisions, actions and topics are kept as the
 * model gave them: any of their members may be missing.
 */
export interface MeetingAnalysis {
  summary: string;
  /** One line; may be empty. */
  shortSummary: string;
  decisions: MeetingDecision[];
  actions: MeetingAction[];
  topics: MeetingTopic[];
  openQuestions: TextItem[];
  nextSteps: TextItem[];
}

export interface MeetingDecision {
  decision?: string;
  context?: string;
  participants?: string[];
  /** It concerns the engineer whom the program serves. So below. */
  affectsUser?: boolean;
}

export interface MeetingAction {
  action?: string;
  /** Owner and deadline as they were said; empty when they weren't. */
  owner?: string;
  deadline?: string;
  context?: string;
  affectsUser?: boolean;
}

export interface MeetingTopic {
  name?: string;
  summary?: string;
}

export interface TextItem {
  text: string;
  affectsUser?: boolean;
}

/** An open question or next step as an item: earlier versions stored plain texts. */
export function normalizeTextItem(item: unknown): TextItem {
  if (typeof item === 'string') return { text: item };
  if (typeof item !== 'object' || item === null) return { text: String(item) };
  const { text, affectsUser } = item as { text?: unknown; affectsUser?: unknown };
  return {
    text: typeof text === 'string' ? text : '',
    ...(typeof affectsUser === 'boolean' ? { affectsUser } : {}),
  };
}
