/*
 * Turns the analyses of archived meetings into one text list for the model. The meetings from
 * buildIndex are narrowed to the asked dates and flattened to one entry per action, which keeps
 * its meeting for the date, title and id on its line. Two flags decide the order and the marks:
 * isOwn, which comes from comparing names, and affectsUser, which comes from the analysis. Both
 * sides of the name comparison go through wordsOf, so case and commas don't matter.
 */
import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import {
  dated,
  hasArchive,
  isWithinDates,
  MAX_HITS,
  type MeetingsDeps,
  NO_ARCHIVE,
} from './archive.ts';
import { buildIndex } from './meetingIndex.ts';

/** Lists the action items of all meetings: first the engineer's own, then those that affect them. */
export async function listActionItemsImpl(
  args: UnknownRecord,
  deps: MeetingsDeps | undefined,
): Promise<ToolResult> {
  if (!hasArchive(deps)) return NO_ARCHIVE;
  // The first word stands for the whole name: "Ana Berg" gives "ana", which matches the owner
  // "Berg, Ana" but not "Anabel". Without a name it is empty, no item counts as own, and the head
  // takes its other wording.
  const [userWord = ''] = wordsOf(deps.userName ?? '');
  const items = (await buildIndex(deps))
    .filter(({ date }) => isWithinDates(args, date))
    .flatMap((meeting) =>
      (meeting.analysis?.actions ?? []).map(({ action, owner, deadline, affectsUser }) => ({
        meeting,
        action: action.trim(),
        owner: owner.trim(),
        deadline: deadline.trim(),
        affectsUser,
        isOwn: userWord !== '' && wordsOf(owner).includes(userWord),
      })),
    )
    .filter(({ action }) => action !== '')
    // The meetings come newest first, and the sort is stable.
    .toSorted(
      (a, b) => Number(b.isOwn) - Number(a.isOwn) || Number(b.affectsUser) - Number(a.affectsUser),
    );
  if (items.length === 0) {
    const text = 'No action items found in the meeting archive for that range.';
    return { ok: true, resultCount: 0, text };
  }

  // Cutting after the sort drops other people's items before the user's own.
  const shown = items.slice(0, MAX_HITS);
  const lines = shown.map(({ meeting, action, owner, deadline, affectsUser, isOwn }) =>
    [
      `- ${dated(meeting.date)} ${meeting.title} — ${action}`,
      owner ? ` (owner: ${owner})` : '',
      deadline ? ` [due: ${deadline}]` : '',
      isOwn ? ' ⭐ YOURS' : '',
      affectsUser ? ' ⚑ affects you' : '',
      ` (meetingId: ${meeting.meetingId})`,
    ].join(''),
  );
  const note =
    items.length > shown.length
      ? ` Showing ${shown.length} of ${items.length} — narrow with dateFrom/dateTo to see the rest.`
      : '';
  // Counted over all matches, not over the lines shown: with 25 own items, the head says 25 above
  // 20 lines.
  const own = items.filter(({ isOwn }) => isOwn).length;
  const head = userWord
    ? `${items.length} action item(s) across your meetings; the ${own} you OWN (⭐ YOURS) are listed first.${note} "⭐ YOURS" = the user is the owner — these are what the user is on the hook for. "⚑ affects you" = it impacts the user but someone ELSE owns it (watch/depend on, not the user's own to-do). Attribute every item to its stated owner.`
    : `${items.length} action item(s) across your meetings, items that affect you first.${note} "owner" = WHO must do it; "⚑ affects you" = it impacts the user, who may NOT be the owner. For what the USER is on the hook for, use items whose owner IS the user; treat someone-else-owned "⚑ affects you" items as things to watch, not the user's own to-dos — attribute each item to its actual owner.`;
  return { ok: true, resultCount: shown.length, text: [head, ...lines].join('\n') };
}

/**
 * A separator at either end makes split return an empty string, hence the filter: " Dahl, Henrik"
 * gives "dahl" and "henrik", and an empty name gives no words.
 */
function wordsOf(name: string): string[] {
  return name
    .toLowerCase()
    .split(/[\s,]+/)
    .filter((word) => word !== '');
}
