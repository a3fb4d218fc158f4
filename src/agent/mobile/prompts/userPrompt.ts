import {
  type ProjectIdentity,
  renderProjectIdentityBlock,
} from '../../../data/prompts/projectIdentityBlock.ts';
import { cutText } from '../../../shared/text.ts';
import type { MobileTurnV1 } from '../relay/protocol.ts';
import { formatLocalDateTimeLine } from './dateTexts.ts';
import { EMIT_MOBILE_ANSWER_TOOL } from './systemPrompt.ts';

/** What was prepared before the question arrived. Blank strings count as missing. */
export interface WarmedTexts {
  readonly memoryHead?: string | undefined;
  /** Has its own heading, like the next three. */
  readonly datedNotes?: string | undefined;
  readonly repoManifest?: string | undefined;
  readonly pastConsults?: string | undefined;
  readonly likelyNext?: string | undefined;
  readonly recentMeetings?: string | undefined;
  readonly calendarSnapshot?: string | undefined;
}

export interface UserPromptInput extends WarmedTexts {
  readonly question: string;
  readonly now: Date;
  /** The day of the bundle that the phone had, as sent by the phone. */
  readonly briefDate?: string | undefined;
  /** The engineer's own name. */
  readonly userName?: string | undefined;
  readonly projectIdentity?: ProjectIdentity | null | undefined;
  /** When the calendar was read, in ISO 8601. */
  readonly calendarSnapshotAt?: string | undefined;
  /** The conversation so far, oldest turn first. */
  readonly history?: readonly MobileTurnV1[] | undefined;
}

const QUESTION_MAX_CHARS = 10_000;
const HISTORY_MAX_CHARS = 60_000;

/**
 * The blocks are sorted by how often they change, the most stable first. A server that caches the
 * common start of two prompts has to read everything again after the first difference.
 */
export function buildMobileAnswerUserPrompt(input: UserPromptInput): string {
  const { question, now, briefDate, calendarSnapshotAt } = input;
  const asOf = calendarSnapshotAt
    ? formatLocalDateTimeLine(new Date(calendarSnapshotAt))
    : 'recently';
  return [
    aboutAsker(input.userName?.trim()),
    renderProjectIdentityBlock(input.projectIdentity).join('\n').trimEnd(),
    section('## Project memory (pre-loaded)', input.memoryHead),
    input.datedNotes?.trim(),
    input.repoManifest?.trim(),
    section(
      '## Your recent meetings (pre-loaded list_recent_meetings — use it directly, no need to call that tool; for questions about their work only)',
      input.recentMeetings,
    ),
    section(
      `## Your upcoming schedule (pre-loaded snapshot, as of ${asOf})`,
      input.calendarSnapshot,
    ),
    input.pastConsults?.trim(),
    input.likelyNext?.trim(),
    conversation(input.history ?? []),
    `Current local date/time: ${formatLocalDateTimeLine(now)}`,
    section(
      '## Question (asked by voice from the phone)',
      cutText(question.trim(), QUESTION_MAX_CHARS),
    ),
    briefDate
      ? `(The phone was grounded on the ${briefDate} morning bundle when this was asked.)`
      : '',
    `Answer the question now and deliver it by calling ${EMIT_MOBILE_ANSWER_TOOL} exactly once.`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

function section(heading: string, text = ''): string {
  return text.trim() && `${heading}\n\n${text.trim()}`;
}

function aboutAsker(name: string | undefined): string {
  return section(
    '## You (the person asking)',
    name &&
      `You are answering ${name}. In meeting transcripts and as the owner of action items they appear by name: as "${name}" or a fuller form of it. "I", "me", "my" and "mine" in the question mean ${name}. An item whose owner is ${name} is their own; an item that anyone else owns is a teammate's, even when it affects them. Speak TO ${name}: refer to them as "you", never by their name and never as "the user".`,
  );
}

/** Returns the newest turns that fit, because a follow-up refers to the latest ones. */
function conversation(history: readonly MobileTurnV1[]): string {
  const lines: string[] = [];
  let length = 0;
  for (const { question, answerMarkdown } of history.toReversed()) {
    const turn = `- You were asked: "${question}"\n  You answered: ${answerMarkdown}`;
    length += turn.length;
    if (length > HISTORY_MAX_CHARS) break;
    lines.unshift(turn);
  }
  return section('## Conversation so far (this phone session, oldest first)', lines.join('\n'));
}
