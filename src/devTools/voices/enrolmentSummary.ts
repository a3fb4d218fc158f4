/*
 * Prints the console report of an enrolment replay: a block for each meeting, then totals over the
 * heard spans. Counts come from scoreboardOf, first for all spans and then again for each duration
 * band, so both levels follow the same scoring. Precision is taken over correct plus wrong answers
 * only, while coverage is taken over all spans. The closing lines read the state of the voice
 * store after each meeting, so the reports must be in replay order.
 */
import { VOICEPRINT_ACCEPT_COS } from '../../agent/asr/perception/nameHedge.ts';
import { shortId } from './corpusFacts.ts';
import {
  type HeardSpan,
  isFired,
  isRight,
  type MeetingReport,
  scoreboardOf,
} from './enrolMeeting.ts';
import { clock, printHeading, share } from './reportText.ts';

/**
 * Each band includes its lower bound and excludes its upper one, so a span of exactly 2 s counts
 * under 2-5s and no span falls into two bands.
 */
const BANDS = [
  { name: '<1s', from: 0, to: 1 },
  { name: '1-2s', from: 1, to: 2 },
  { name: '2-5s', from: 2, to: 5 },
  { name: '5-15s', from: 5, to: 15 },
  { name: '15s+', from: 15, to: Infinity },
];

/**
 * Prints one line for the meeting and one for each of its voices. The pending list appears only
 * when it has entries, whereas the enrolled brackets are printed even when empty.
 */
export function printMeeting(report: MeetingReport): void {
  const { meeting, index, spansEmbedded, voices, identify, storeAfter } = report;
  const { correct, wrong, silent } = identify;
  const pending = storeAfter.pending.length > 0 ? ` pending[${storeAfter.pending.join(',')}]` : '';
  console.log(
    `${String(index).padStart(2)}. ${meeting}  spans ${spansEmbedded}  voices>=21.5s ${voices.length}  identify ${correct}✓/${wrong}✗ (silent ${silent})  enrolled[${storeAfter.enrolled.join(',')}]${pending}`,
  );
  for (const { id, seconds, turns, human, verdict } of voices) {
    console.log(
      `      voice ${id}: ${String(seconds).padStart(6)}s ${String(turns).padStart(3)} turns  ${human ?? '(unlabelled)'} → ${verdict}`,
    );
  }
}

export function printSummary(reports: readonly MeetingReport[], spans: readonly HeardSpan[]): void {
  const { fired, correct, wrong, silent } = scoreboardOf(spans);
  // Can be less than fired, since a span without a human label can fire but be neither right nor
  // wrong.
  const scored = correct + wrong;
  // Gives an empty string when nothing was scored, which avoids a share of zero. With 3 correct
  // and 1 wrong, the two lines show 3 of 4 and 1 of 4.
  const ofScored = (count: number) => (scored > 0 ? `  (${share(count, scored)})` : '');
  printHeading(
    78,
    'IDENTIFY() ACROSS THE REPLAY — each meeting scored against people enrolled EARLIER',
  );
  console.log(`  spans where the gate fired : ${fired}
  of those, scorable         : ${scored}
  correct                    : ${correct}${ofScored(correct)}
  WRONG (a wrong withhold)   : ${wrong}${ofScored(wrong)}
  silent (below cos ${VOICEPRINT_ACCEPT_COS})     : ${silent}
  COVERAGE: the prior spoke on ${fired}/${spans.length} spans = ${share(fired, spans.length)}
  The correct share is precision given that the gate fired, not top-1 accuracy. It is the
  cost side of the hedge, and holds only above the gate of cos ${VOICEPRINT_ACCEPT_COS}, which stays silent
  on most spans.

  by span duration (fired / scored / precision):`);
  for (const band of BANDS) printBand(band, spans);
  printWrongClaims(spans);

  // Finds the earliest report with anybody enrolled. If that meeting enrolled several people, all
  // of them are listed.
  const first = reports.find(({ storeAfter }) => storeAfter.enrolled.length > 0);
  const firstPerson = first
    ? `${first.index} (${first.storeAfter.enrolled.join(', ')})`
    : '— — nobody enrolled';
  // The last report holds the final state of the store. The defaults cover a replay without
  // meetings, which then prints (none) twice.
  const { enrolled = [], pending = [] } = reports.at(-1)?.storeAfter ?? {};
  console.log(`
  first person enrolled after meeting ${firstPerson}
  enrolled at the end: ${enrolled.join(', ') || '(none)'}
  still pending      : ${pending.join(', ') || '(none)'}
  These spans come from the diarizer, which is cleaner than the live model's spans:
  hedgeReplay has the end-to-end number on real model output.`);
}

/**
 * Scores one band by itself. Its fired share is relative to the spans in this band, and a dash
 * replaces precision when none of them could be scored.
 */
function printBand({ name, from, to }: (typeof BANDS)[number], all: readonly HeardSpan[]): void {
  const spans = all.filter(({ seconds }) => seconds >= from && seconds < to);
  const { fired, correct, wrong } = scoreboardOf(spans);
  const scored = correct + wrong;
  const precision = scored > 0 ? share(correct, scored) : '  —  ';
  console.log(
    `    ${name.padEnd(6)} n=${String(spans.length).padStart(5)}  fired ${String(fired).padStart(4)} (${share(fired, spans.length, 2)})  scored ${String(scored).padStart(4)}  precision ${precision}`,
  );
}

function printWrongClaims(spans: readonly HeardSpan[]): void {
  // Unlabelled spans are left out, because without a human name a claim can't be called wrong.
  const wrong = spans.filter((span) => isFired(span) && span.human !== null && !isRight(span));
  if (wrong.length === 0) return;
  console.log(`\n  every WRONG claim (${wrong.length}) — these are the wrong withholds:`);
  for (const { meeting, start, seconds, human, said, cos } of wrong) {
    console.log(
      `    …${shortId(meeting)} at ${clock(start)} ${seconds.toFixed(1)}s  human ${human?.padEnd(8)} -> said ${said?.padEnd(8)} cos ${cos?.toFixed(3)}`,
    );
  }
}
