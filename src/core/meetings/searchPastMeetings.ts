/*
 * Searches the archive by keywords. Each call builds the index, renews the stored documents that
 * no longer fit it, and only then searches them in the database. A hit has just an id and a
 * snippet, so its title and date are taken from the index.
 */
import { listCards } from '../../data/memory/cardStore.ts';
import { rebuildMeetingDocs } from '../../data/memory/meetingDocs.ts';
import { searchMeetingDocs } from '../../data/memory/search.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import { prepared } from '../../shared/sqlite.ts';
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
import { DOC_FORMAT, meetingDoc } from './meetingDoc.ts';
import { buildIndex, type MeetingIndexEntry } from './meetingIndex.ts';

/** Returns the meetings that match the query, best first. */
export async function searchPastMeetingsImpl(
  args: UnknownRecord,
  deps: MeetingsDeps | undefined,
): Promise<ToolResult> {
  if (!hasArchive(deps)) return NO_ARCHIVE;
  const query = textArg(args, 'query');
  if (query === '') return { ok: false, text: 'search_past_meetings needs a non-empty query.' };

  const index = await buildIndex(deps);
  // Must come before the search, which reads the stored documents. It gets the whole index, so
  // what is stored doesn't depend on the dates of this query.
  await updateDocs(deps, index);
  const meetings = new Map(
    index.filter(({ date }) => isWithinDates(args, date)).map((entry) => [entry.meetingId, entry]),
  );
  // The dates limit the search itself. Filtering the hits afterwards could leave fewer than the
  // limit, although more meetings in the range match.
  const hits = searchMeetingDocs(deps.db, query, {
    limit: MAX_HITS,
    meetingIds: [...meetings.keys()],
  });
  if (hits.length === 0) {
    const text = `No meetings matched "${query}". Try fewer or broader keywords.`;
    return { ok: true, resultCount: 0, text };
  }
  const lines = hits.flatMap(({ meetingId, snippet }) => {
    const { date = '', title = '' } = meetings.get(meetingId) ?? {};
    return [`- ${dated(date)} ${title} (meetingId: ${meetingId})`, `  ${onOneLine(snippet)}`];
  });
  const head = `${hits.length} matching meeting(s), best match first. Use get_meeting_detail with a meetingId for the full summary and cards.`;
  return { ok: true, resultCount: hits.length, text: [head, ...lines].join('\n') };
}

/** Renews the documents of those meetings whose title, analysis or cards have changed. */
async function updateDocs({ db, userId }: MeetingsDeps, index: readonly MeetingIndexEntry[]) {
  const changes = prepared<[UserId], { meetingId: MeetingId; change: number }>(
    db,
    'SELECT meeting_id AS meetingId, change FROM card_changes WHERE user_id = ?',
  ).all(userId);
  const cardChanges = new Map(changes.map(({ meetingId, change }) => [meetingId, change]));
  const docs = index.map((entry) => {
    const { meetingId, title, analysisSeq } = entry;
    const cardChange = cardChanges.get(meetingId) ?? 0;
    // `madeFrom` changes with whatever the document depends on, for example "2 41 3", then the
    // user and the title. The user is part of it because the cards differ between users. An input
    // of `meetingDoc` that is missing here would leave old documents in use.
    return {
      meetingId,
      madeFrom: `${DOC_FORMAT} ${analysisSeq} ${cardChange} ${userId} ${title}`,
      // A function, so that cards are read and joined only when a document is really made.
      makeDoc: () =>
        meetingDoc(
          entry,
          listCards(db, userId, meetingId).map(({ card }) => card),
        ),
    };
  });
  await rebuildMeetingDocs(db, docs);
}
