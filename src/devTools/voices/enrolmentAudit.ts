/*
 * Turns identification results into a listening test: short audio clips plus an HTML page on which
 * a person names the voice before seeing the program's answer. Spans that fired and carry a human
 * label form a pool, pickFromEachMeeting chooses from it, and writeEnrolmentAudit cuts one clip
 * per choice. The position of a span in the picked list ties everything together, because both the
 * clip files and the page build their file names from it.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { readWav } from '../recordings/loadCorpus.ts';
import { clipName, writeClip } from './clips.ts';
import { shortId } from './corpusFacts.ts';
import { renderEarCheck } from './earCheckPage.ts';
import { type HeardSpan, isFired } from './enrolMeeting.ts';
import { farChannelOf, readDiarization } from './recording.ts';
import { clock } from './reportText.ts';

/** More than anybody would listen to. */
const POOL_LIMIT = 4000;

/** Writes a page on which a listener judges some of the opinions that were sure. */
export async function writeEnrolmentAudit(
  spans: readonly HeardSpan[],
  { out, root, clips }: { out: string; root: string; clips: number },
): Promise<void> {
  // The limit comes after the filter, so it counts only usable spans and keeps the earliest ones
  // in the caller's order.
  const pool = spans.filter((span) => isFired(span) && span.human !== null).slice(0, POOL_LIMIT);
  if (pool.length === 0) {
    console.log('\nno identify() hits to audit yet.');
    return;
  }
  const picked = pickFromEachMeeting(pool, clips);
  // Recordings are large, so each is read only once.
  for (const meeting of new Set(picked.map((span) => span.meeting))) {
    const audio = await readWav(meeting, root);
    const far = farChannelOf(await readDiarization(meeting, root), audio);
    // Walks the whole list, not just this meeting's spans, so that index stays the position that
    // auditPage will use for the same clip.
    for (const [index, span] of picked.entries()) {
      if (span.meeting !== meeting) continue;
      await writeClip(join(out, clipName('clip', index)), { audio, far }, span.start, span.end);
    }
  }
  // Names come from the whole pool, so the choices offered can include people whom none of the
  // picked clips was attributed to.
  const names = [...new Set(pool.map(({ said }) => said ?? ''))].toSorted();
  await writeFile(join(out, 'audit.html'), auditPage(picked, names));
  console.log(`\nwrote ${picked.length} clips + audit.html to ${out}`);
}

/** Returns the longest items of each meeting in turn. */
export function pickFromEachMeeting<Item extends { meeting: string; seconds: number }>(
  pool: readonly Item[],
  count: number,
): Item[] {
  const byMeeting = new Map<string, Item[]>();
  // Sorting before grouping leaves every meeting's own list longest first.
  for (const item of pool.toSorted((a, b) => b.seconds - a.seconds)) {
    byMeeting.set(item.meeting, [...(byMeeting.get(item.meeting) ?? []), item]);
  }
  // Meetings take turns in the order in which they first appear in the pool, not by their longest
  // item.
  const turns = [...new Set(pool.map(({ meeting }) => meeting))].map(
    (meeting) => byMeeting.get(meeting) ?? [],
  );
  const picked: Item[] = [];
  // Each round takes the next longest item of every meeting that still has one. With lengths 9, 4
  // and 1 in one meeting, 5 in another and a count of 3, the rounds give 9, 5 and then 4. Capping
  // the goal at the pool's size ends the loop when count asks for more than there is.
  for (let round = 0; picked.length < Math.min(count, pool.length); round += 1) {
    picked.push(...turns.flatMap((items) => items.slice(round, round + 1)));
  }
  // A round is added whole and can overshoot the count, so the surplus is cut here.
  return picked.slice(0, count);
}

function auditPage(spans: readonly HeardSpan[], names: readonly string[]): string {
  const clips = spans.map(({ meeting, start, seconds, said, cos }, index) => {
    const name = said ?? '';
    const answer = `KELVO said ${name} (cos ${cos?.toFixed(3)})`;
    return {
      file: clipName('clip', index),
      caption: `clip ${index + 1} / ${spans.length} · meeting …${shortId(meeting)} at ${clock(start)} · ${seconds.toFixed(1)}s`,
      name,
      replies: {
        none: ` — ${answer}, you did not answer`,
        unsure: ` — ${answer}`,
        same: ` ✓ KELVO agrees (${name}, cos ${cos?.toFixed(3)})`,
        other: ` ✗ ${answer}`,
      },
    };
  });
  // The braces in the score texts are plain characters, not template placeholders, so they reach
  // renderEarCheck unfilled.
  return renderEarCheck({
    title: 'Voiceprint ear check',
    lede: [
      'Listen, and say who you hear before you reveal. KELVO’s answer stays hidden until you commit. “Don’t know” is a real answer, and more useful than a guess.',
    ],
    button: 'Reveal KELVO’s answers',
    clips,
    names,
    good: 'same',
    score: {
      named: 'You and KELVO agree on {same} of {named} clips you named',
      unsure: " · {unsure} you couldn't place",
      none: ' · {none} unanswered',
      end: '. A disagreement is a wrong WITHHOLD in production — that is the cost side of the gate.',
    },
  });
}
