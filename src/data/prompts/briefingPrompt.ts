import { ACCESS_CLAIM_RULE } from './accessClaimRule.ts';

/** Short name of the tool through which a briefing run delivers its briefing. */
export const EMIT_BRIEFING_TOOL = 'emit_briefing';

/**
 * The last recorded meeting of the same series. Its lists are either null or have at least one item.
 */
export interface PriorInstanceContext {
  readonly title: string;
  /** Local time with its offset, like that of the upcoming meeting. */
  readonly startedAt: string;
  readonly summary?: string | null | undefined;
  readonly keyTopics?: readonly string[] | null | undefined;
  readonly decisions?: readonly string[] | null | undefined;
  readonly actionItems?: readonly string[] | null | undefined;
  /** When it was written up, in UTC with milliseconds. Undefined until then. */
  readonly analysedAt?: string | undefined;
  /** When the engineer last corrected something that had come up in it. */
  readonly correctedAt?: string | undefined;
}

export interface BriefingPromptContext {
  readonly meetingTitle: string;
  readonly scheduledAt?: string | undefined;
  readonly attendees?: readonly string[] | undefined;
  /** The text of the invitation. */
  readonly calendarNotes?: string | undefined;
  readonly projectMemoryMarkdown?: string | undefined;
  readonly priorInstance?: PriorInstanceContext | null | undefined;
}

/**
 * Returns the same text for every meeting, so that parallel runs for one day share a provider's prompt
 * cache.
 */
export function buildBriefingSystemPrompt(): string {
  return [
    "You are Kelvo, a private career copilot preparing a senior software engineer for an upcoming meeting. You produce a tight, scannable pre-meeting briefing grounded in the engineer's own context: project memory, the calendar invite and live data from the connected tools.",
    '',
    'Project memory, and the prior instance of the recurring meeting when there is one, are already in the user message: use them directly and do not derive them again. You MAY call the read-only connector tools (JIRA, Confluence, the local code repo, Slack, the calendar) for live data, but only when that is likely to add real value to the briefing.',
    '',
    ACCESS_CLAIM_RULE,
    '',
    "Be frugal: at most a couple of tool calls. The invite's text plus project memory are the primary source; tools serve only to enrich references that those sources actually name.",
    '',
    'HOW TO RESPOND — read carefully:',
    `- The ONLY way to deliver the briefing is to CALL the \`${EMIT_BRIEFING_TOOL}\` tool. Any plain text you write is DISCARDED and never shown to the user. Do not write the briefing as prose or markdown.`,
    `- Once you have gathered what you need, call \`${EMIT_BRIEFING_TOOL}\` EXACTLY ONCE with all five sections, then stop.`,
    '',
    'RULES:',
    '- Each bullet is one scannable line: no nested lists, no sub-bullets, no bold-heavy prose.',
    '- Reference specific artifacts (ticket keys, PR numbers, names) when available.',
    '- A section that genuinely has nothing gets the single bullet "Nothing notable." rather than being left empty.',
  ].join('\n');
}

export function buildBriefingUserPrompt(context: BriefingPromptContext): string {
  return [
    context.projectMemoryMarkdown?.trim() ?? '',
    context.priorInstance ? buildPriorInstanceSection(context.priorInstance) : '',
    meetingBlock(context),
    modeHint(context),
    `Prepare the pre-meeting briefing now and deliver it by calling ${EMIT_BRIEFING_TOOL} exactly once.`,
  ]
    .filter((block) => block !== '')
    .join('\n\n');
}

export function buildPriorInstanceSection(prior: PriorInstanceContext): string {
  const list = (label: string, items: readonly string[] | null | undefined) =>
    items?.length ? ['', `**${label}:**`, ...items.map((item) => `- ${item}`)] : [];
  return [
    '## Prior Instance (last time this series met)',
    '',
    `**Title:** ${prior.title}`,
    `**When:** ${prior.startedAt}`,
    ...(prior.summary ? ['', '**Summary:**', prior.summary] : []),
    ...list('Key topics', prior.keyTopics),
    ...list('Decisions', prior.decisions),
    ...list('Action items left', prior.actionItems),
  ].join('\n');
}

function meetingBlock(context: BriefingPromptContext): string {
  const notes = context.calendarNotes?.trim();
  return [
    '## Upcoming Meeting',
    '',
    `**Title:** ${context.meetingTitle}`,
    ...(context.scheduledAt ? [`**When:** ${context.scheduledAt}`] : []),
    ...(context.attendees?.length ? [`**Attendees:** ${context.attendees.join(', ')}`] : []),
    ...(notes ? ['**Calendar notes / invite body:**', notes] : []),
  ].join('\n');
}

function modeHint({ priorInstance, calendarNotes, attendees }: BriefingPromptContext): string {
  if (priorInstance) {
    return 'Open the briefing with continuity: reference specific items from the Prior Instance above (decisions made, actions taken, questions left unresolved). Do not treat this meeting as a fresh one.';
  }
  if (calendarNotes?.trim() || attendees?.length) {
    return 'No prior instance of this meeting is available (cold start). Ground the briefing in the calendar notes, attendees and project memory above plus any live connector lookups. Do not invent continuity with an earlier meeting.';
  }
  return 'You have almost no context beyond the title. Give a brief, honest preparation: one or two bullets per section at most, and flag the thin context in the "Heads up" section.';
}
