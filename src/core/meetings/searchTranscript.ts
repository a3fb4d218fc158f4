/*
 * Answers a request for transcript lines in one of two ways. With a query, it searches for the
 * words and lists hits by relevance, optionally with their neighbours; without one, it pages
 * through a speaker's or meeting's utterances by time. Both ways share a scope, built from the
 * speaker, meeting and dates, and a function that names meetings, which also supplies the dates
 * for the date filter. Finding nothing is a successful result with a count of 0, whereas a request
 * without query, speaker and meeting is refused.
 */
import type { MemoryDb } from '../../data/memory/database.ts';
import { searchSegments } from '../../data/memory/search.ts';
import type { SegmentScope } from '../../data/memory/segmentScope.ts';
import { speakerName } from '../../data/memory/speakerLabels.ts';
import { asMeetingId, type MeetingId } from '../../shared/ids.ts';
import { type UnknownRecord, integerField } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import {
  dated,
  hasArchive,
  isWithinDates,
  MAX_HITS,
  type MeetingsDeps,
  NO_ARCHIVE,
  onOneLine,
  textArg,
} from './archive.ts';
import { buildIndex, dayOf, titleByDate } from './meetingIndex.ts';
import {
  countUtterances,
  firstHeardAt,
  pageOfUtterances,
  speakerLabels,
  transcribedMeetings,
  type Utterance,
  utterancesAround,
} from './utterances.ts';

/**
 * Lower than MAX_HITS because each hit can bring 10 neighbours: 8 hits make up to 88 utterances.
 */
const MAX_HITS_WITH_CONTEXT = 8;
/**
 * Counted on each side of the hit, not in total.
 */
const MAX_CONTEXT_LINES = 5;
/**
 * Also applies to the lines around a hit. Hits without context show the search's snippet instead.
 */
const READ_MODE_UTTERANCE_MAX_CHARS = 240;

/**
 * Returns who said what: the lines around certain words, or every line of a speaker or a meeting in
 * order.
 */
export async function searchTranscriptImpl(
  args: UnknownRecord,
  deps: MeetingsDeps | undefined,
): Promise<ToolResult> {
  if (!hasArchive(deps)) return NO_ARCHIVE;
  const query = textArg(args, 'query');
  // Dates alone don't suffice, as they could still cover the whole archive.
  if (query === '' && textArg(args, 'speaker') === '' && textArg(args, 'meetingId') === '') {
    return {
      ok: false,
      text: 'search_transcript needs a query, a speaker, or a meetingId — pass keywords to search, or a speaker/meetingId alone to read every utterance in that scope.',
    };
  }
  const { db } = deps;
  const nameOf = await meetingNames(deps);
  const scope = scopeOf(args, db, nameOf);
  return query === ''
    ? await readInOrder(args, db, scope, nameOf)
    : findWords(args, db, scope, nameOf);
}

/** Returns a meeting's name, also if there is only a transcript of it so far. */
type NameOf = (meetingId: MeetingId) => { readonly title: string; readonly date: string };

/**
 * Builds the index once per request, so that naming a meeting is then a lookup. The transcript is
 * consulted only for meetings that the index lacks or has no date for.
 */
async function meetingNames(deps: MeetingsDeps): Promise<NameOf> {
  const index = new Map((await buildIndex(deps)).map((entry) => [entry.meetingId, entry]));
  return (meetingId) => {
    const entry = index.get(meetingId);
    // An entry without a date is passed over entirely, including its title, so title and date come
    // from the same source.
    if (entry?.date) return entry;
    const date = dayOf(firstHeardAt(deps.db, meetingId));
    return { title: titleByDate(date), date };
  };
}

/**
 * In the result, undefined means no restriction, while an empty list means that nothing can match.
 * Turning an empty list into undefined would widen the search to everything.
 */
function scopeOf(args: UnknownRecord, db: MemoryDb, nameOf: NameOf): SegmentScope {
  const speaker = textArg(args, 'speaker').toLowerCase();
  const meetingId = asMeetingId(textArg(args, 'meetingId'));
  const hasDates = textArg(args, 'dateFrom') !== '' || textArg(args, 'dateTo') !== '';
  // Listing all meetings is needed only to filter them by date. A given meetingId is still checked
  // against the dates, so one outside them leaves an empty list.
  const meetingIds = meetingId ? [meetingId] : hasDates ? transcribedMeetings(db) : undefined;
  return {
    meetingIds: meetingIds?.filter((id) => !hasDates || isWithinDates(args, nameOf(id).date)),
    speakers:
      speaker === ''
        ? undefined
        : speakerLabels(db).filter((label) => speakerName(label).toLowerCase().includes(speaker)),
  };
}

function findWords(
  args: UnknownRecord,
  db: MemoryDb,
  scope: SegmentScope,
  nameOf: NameOf,
): ToolResult {
  // Missing or negative values become 0 and 9 becomes 5.
  const around = Math.min(Math.max(integerField(args, 'contextLines') ?? 0, 0), MAX_CONTEXT_LINES);
  const isNarrowed = scope.meetingIds !== undefined || scope.speakers !== undefined;
  const found = searchSegments(db, textArg(args, 'query'), isNarrowed ? { scope } : {});
  const hits = found.slice(0, around > 0 ? MAX_HITS_WITH_CONTEXT : MAX_HITS);
  if (hits.length === 0) return nothingFound(args, ` matched "${textArg(args, 'query')}"`);
  // The total is what searchSegments returned, which can be fewer than all utterances that match.
  const note =
    found.length > hits.length
      ? ` Showing the top ${hits.length} of ${found.length} by relevance — narrow with a speaker or date range, or re-query with contextLines for surrounding discussion.`
      : '';
  const lines = hits.map((hit) =>
    around > 0
      ? exchange(hit, utterancesAround(db, hit, around), nameOf)
      : line(hit, onOneLine(hit.snippet), nameOf),
  );
  return result(lines, note);
}

async function readInOrder(
  args: UnknownRecord,
  db: MemoryDb,
  scope: SegmentScope,
  nameOf: NameOf,
): Promise<ToolResult> {
  const offset = Math.max(integerField(args, 'offset') ?? 0, 0);
  // The total comes first because pageOfUtterances uses it to decide from which end to read.
  const total = await countUtterances(db, scope);
  if (total === 0) return nothingFound(args, ' found in that scope');
  const page = pageOfUtterances(db, scope, { offset, limit: MAX_HITS, total });
  // The scope does have lines here, so the answer gives an offset that works: with 45 lines, 45 -
  // 20 = 25.
  if (page.length === 0) {
    const lastPage = Math.max(total - MAX_HITS, 0);
    const text = `The scope has ${total} line(s) but offset ${offset} is past the end — the last page starts at offset ${lastPage}.`;
    return { ok: true, resultCount: 0, text };
  }
  // With offset 20 and 45 lines, a full page ends at 40, and the note offers the next 5.
  const next = offset + page.length;
  const note =
    total > next
      ? ` Showing the first ${page.length} of ${total}; pass offset: ${next} for the next ${Math.min(MAX_HITS, total - next)}.`
      : '';
  return result(
    page.map((utterance) => line(utterance, clipped(utterance.text), nameOf)),
    note,
  );
}

/**
 * Each entry is one hit, though with context it spans several text lines, so neighbours aren't
 * counted.
 */
function result(lines: readonly string[], note: string): ToolResult {
  const head = `${lines.length} matching utterance(s). Cite the speaker and meeting when you answer.`;
  return { ok: true, resultCount: lines.length, text: [head + note, ...lines].join('\n') };
}

/**
 * The speaker is repeated as it was asked for, since no label may have matched it. The text passed
 * as how starts with its own space.
 */
function nothingFound(args: UnknownRecord, how: string): ToolResult {
  const speaker = textArg(args, 'speaker');
  const by = speaker === '' ? '' : ` by ${speaker}`;
  const text = `No transcript lines${by}${how}. Try fewer keywords, a different speaker, or list_recent_meetings to check the meeting.`;
  return { ok: true, resultCount: 0, text };
}

function line(utterance: Utterance, shown: string, nameOf: NameOf): string {
  const { title, date } = nameOf(utterance.meetingId);
  const quotation = `${speakerName(utterance.speaker)}: "${shown}"`;
  return `- ${dated(date)} ${title} — ${quotation} (meetingId: ${utterance.meetingId})`;
}

/** Returns the utterance with its neighbours, marked. */
function exchange(hit: Utterance, around: readonly Utterance[], nameOf: NameOf): string {
  const { title, date } = nameOf(hit.meetingId);
  const lines = around.map((utterance) => {
    // Compares positions rather than texts, because a neighbour may say the same words. Both marks
    // are two characters wide, which keeps the lines aligned.
    const mark = utterance.ord === hit.ord ? '» ' : '  ';
    return `  ${mark}${speakerName(utterance.speaker)}: "${clipped(utterance.text)}"`;
  });
  return [`- ${dated(date)} ${title} (meetingId: ${hit.meetingId})`, ...lines].join('\n');
}

/**
 * Trims before measuring, so outer spaces don't use up the limit. The ellipsis comes on top of it.
 */
function clipped(text: string): string {
  const whole = text.trim();
  return whole.length > READ_MODE_UTTERANCE_MAX_CHARS
    ? `${cutText(whole, READ_MODE_UTTERANCE_MAX_CHARS)}…`
    : whole;
}
