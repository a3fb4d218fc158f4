/*
 * Turns one archived meeting into a page of Markdown. The index supplies the title, date and
 * analysis, the card store the cards, and `peopleOf` the names. Each part is built as an array of
 * lines that is empty if there is nothing to show, so its heading disappears with it, and the page
 * is those arrays joined by line breaks. Long lists of decisions, actions, questions and cards are
 * cut to a limit and end with a line that names the tool for the rest.
 */
import {
  type CardForm,
  contentPieces,
  leftOut,
  readContents,
} from '../../data/memory/cardContents.ts';
import { listCards, type StoredCard } from '../../data/memory/cardStore.ts';
import { asMeetingId } from '../../shared/ids.ts';
import { textField, type UnknownRecord } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import {
  hasArchive,
  MAX_HITS,
  type MeetingsDeps,
  NO_ARCHIVE,
  onOneLine,
  textArg,
} from './archive.ts';
import type { ArchivedAction, ArchivedDecision } from './archivedAnalysis.ts';
import { correctionLine } from './meetingDoc.ts';
import { buildIndex } from './meetingIndex.ts';
import { peopleOf } from './people.ts';

const DETAIL_MAX_PARTICIPANTS = 30;
const DETAIL_MAX_DECISIONS = 15;
const DETAIL_MAX_ACTIONS = 15;
const DETAIL_MAX_OPEN_QUESTIONS = 10;
/**
 * Applies to each clipped text by itself, so a decision and its context may each take this many
 * characters.
 */
const DETAIL_FIELD_MAX_CHARS = 240;

/** Returns one meeting as a page of Markdown. */
export async function getMeetingDetailImpl(
  args: UnknownRecord,
  deps: MeetingsDeps | undefined,
): Promise<ToolResult> {
  if (!hasArchive(deps)) return NO_ARCHIVE;
  const meetingId = asMeetingId(textArg(args, 'meetingId'));
  if (meetingId === '') return { ok: false, text: 'get_meeting_detail needs a meetingId.' };

  // The index leaves out phone answers, and the current meeting until it has an analysis. Cards
  // are read only for an indexed meeting, so those ids end in "Meeting not found" even if cards
  // are stored for them.
  const entry = (await buildIndex(deps)).find((one) => one.meetingId === meetingId);
  const { title = '', date = '', analysis } = entry ?? {};
  const summary = analysis?.summary ?? '';
  const cards = entry ? listCards(deps.db, deps.userId, meetingId) : [];
  // Blank entries are dropped here, before anything is counted, so the number in a heading and the
  // limit of a list cover only items with text.
  const decisions = analysis?.decisions.filter(({ decision }) => isSaid(decision)) ?? [];
  const actions = analysis?.actions.filter(({ action }) => isSaid(action)) ?? [];
  const questions = analysis?.openQuestions.filter(({ text }) => isSaid(text)) ?? [];
  // A meeting can be in the index and still be reported as not found: topics or speakers alone
  // don't make a page.
  if (!summary && [cards, decisions, actions, questions].every(({ length }) => length === 0)) {
    const text = `Meeting not found: ${meetingId}. Use search_past_meetings first.`;
    return { ok: false, text };
  }

  const inTranscript = ` not shown — use search_transcript with meetingId: ${meetingId} to read the discussion.`;
  const inActionItems = ` not shown — use list_action_items (dateFrom/dateTo: ${date || "this meeting's date"}) for the full list.`;
  const lines = [
    `# ${title}`,
    `Date: ${date || 'unknown'}`,
    `meetingId: ${meetingId}`,
    ...(summary ? ['', '## Summary', summary] : []),
    ...participants(peopleOf(deps.db, meetingId, analysis)),
    ...section('Decisions', decisions.map(decisionLine), DETAIL_MAX_DECISIONS, {
      words: ['decision', 'decisions'],
      hint: inTranscript,
    }),
    ...section('Action items', actions.map(actionLine), DETAIL_MAX_ACTIONS, {
      words: ['action item', 'action items'],
      hint: inActionItems,
    }),
    ...section(
      'Open questions',
      questions.map(({ text, affectsUser }) => `- ${clip(text)}${flag(affectsUser)}`),
      DETAIL_MAX_OPEN_QUESTIONS,
      { words: ['open question', 'open questions'], hint: inTranscript },
    ),
    ...cardPages(cards),
  ];
  return { ok: true, text: lines.join('\n') };
}

/** What the rest of a list is called, and where to find it. */
interface Rest {
  readonly words: readonly [one: string, more: string];
  readonly hint: string;
}

/**
 * The heading counts all items, not just the visible ones. With 18 decisions and a limit of 15 it
 * says 18, then 15 items follow, and the last line reads "… 3 more decisions" plus the hint. The
 * empty string at the start becomes the blank line above the heading.
 */
function section(heading: string, items: readonly string[], max: number, rest: Rest): string[] {
  if (items.length === 0) return [];
  const shown = ['', `## ${heading} (${items.length})`, ...items.slice(0, max)];
  return items.length > max ? [...shown, `- ${overflow(items.length - max, rest)}`] : shown;
}

function overflow(count: number, { words: [one, more], hint }: Rest): string {
  return `… ${count} more ${count === 1 ? one : more}${hint}`;
}

function participants(people: readonly string[]): string[] {
  if (people.length === 0) return [];
  // Zero or negative if everybody fits, and then no suffix is added. 33 people give 30 names and
  // "(+3 more)".
  const others = people.length - DETAIL_MAX_PARTICIPANTS;
  const shown = people.slice(0, DETAIL_MAX_PARTICIPANTS).join(', ');
  return ['', '## Participants', others > 0 ? `${shown} (+${others} more)` : shown];
}

function decisionLine({ decision, context, participants, affectsUser }: ArchivedDecision): string {
  const by = participants.filter(isSaid);
  return [
    `- ${clip(decision)}`,
    isSaid(context) ? ` — ${clip(context)}` : '',
    by.length > 0 ? ` (by: ${by.join(', ')})` : '',
    flag(affectsUser),
  ].join('');
}

function actionLine({ action, owner, deadline, context, affectsUser }: ArchivedAction): string {
  return [
    `- ${clip(action)}`,
    isSaid(owner) ? ` (owner: ${owner.trim()})` : '',
    isSaid(deadline) ? ` [due: ${deadline.trim()}]` : '',
    isSaid(context) ? ` — ${clip(context)}` : '',
    flag(affectsUser),
  ].join('');
}

function cardPages(cards: readonly StoredCard[]): string[] {
  if (cards.length === 0) return [];
  const pages = cards.slice(0, MAX_HITS).flatMap(({ card }) => {
    const markdown = renderCardMarkdown(card);
    // A card without a title is headed by its id, so its text doesn't seem to belong to the card
    // above.
    const title = textField(card, 'title') ?? String(card['id']);
    return ['', `### ${title}`, ...(markdown ? [markdown] : [])];
  });
  const rest = cards.length - MAX_HITS;
  const hint = " not shown — use search_past_meetings with the card's topic to reach it.";
  return [
    '',
    `## Cards (${cards.length})`,
    ...pages,
    ...(rest > 0 ? ['', overflow(rest, { words: ['card', 'cards'], hint })] : []),
  ];
}

/**
 * Blank headings and items are left out like the diagrams. A card with nothing else gives an empty
 * string, and `cardPages` then shows only its title.
 */
const MARKDOWN: CardForm<string> = {
  sections: (sections) =>
    sections.flatMap(({ heading = '', items }) => [
      ...(isSaid(heading) ? [`### ${heading}`] : []),
      ...items.filter(isSaid).map((item) => `- ${item}`),
    ]),
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

/** Returns a card's correction and its sections. Empty if there is no text in any of them. */
export function renderCardMarkdown(card: UnknownRecord): string {
  const lines = contentPieces(readContents(card), MARKDOWN);
  // `flat` removes the empty array that stands in for a missing correction, so the text doesn't
  // begin with a blank line.
  return [correctionLine(card) ?? [], lines].flat().join('\n');
}

/**
 * Measures the text after it has been put on one line, because a line break would end the list
 * item. The ellipsis isn't part of the limit, so a cut text can be 241 characters long.
 */
function clip(text: string): string {
  const line = onOneLine(text);
  return line.length > DETAIL_FIELD_MAX_CHARS ? `${cutText(line, DETAIL_FIELD_MAX_CHARS)}…` : line;
}

function flag(affectsUser: boolean): string {
  return affectsUser ? ' ⚑ affects you' : '';
}

function isSaid(text: string): boolean {
  return text.trim() !== '';
}
