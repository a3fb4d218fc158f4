/*
 * Turns the detected windows of a recording into gather cases, runs them one after another against
 * invented work tools, and tallies which tools the model chose. loadWindows builds the cases, the
 * loop fills the totals, and the verdict depends only on whether a ticket or a page was read in
 * full. Failed runs are left out of the tally, so the figures describe only runs that finished.
 */
import { basename } from 'node:path';

import type { ShortToolName } from '../../core/tools/definitions/access.ts';
import { cutText } from '../../shared/text.ts';
import { FAKE_WORK_TOOLS } from '../gather/fakeWorkTools.ts';
import type { GatherCase } from '../gather/gatherCases.ts';
import { runForcedGather } from '../gather/gatherRun.ts';
import { openDump } from '../recordings/captureDumpReader.ts';
import { readCount, runCommand } from '../toolkit/commandLine.ts';
import { googleKey } from '../toolkit/toolKeys.ts';

/**
 * Counted in utterances, not in lines of text on a screen.
 */
const TRANSCRIPT_LINES = 40;

await runCommand({
  path: import.meta.filename,
  about: `Does the model read whole tickets and pages if a search only shows how they begin? Makes the cards
of a recorded meeting, using an invented tracker and wiki. Needs a Google key in GOOGLE_API_KEY.`,
  argument: 'DUMP',
  flags: {
    limit: { value: 'NUMBER', isNumber: true, help: 'number of cards (6)' },
    model: { value: 'MODEL', help: 'the gather model (gemini-3.5-flash)' },
  },
  failure: '[drill-down] failed:',
  async run({ limit, model = 'gemini-3.5-flash' }, dump) {
    const apiKey = googleKey();
    if (!dump || !apiKey) {
      throw new Error(
        'Usage: GOOGLE_API_KEY=… probeDrillDownAdoption <dump.jsonl> [--limit N] [--model M]',
      );
    }
    const cases = loadWindows(dump, readCount(limit, '--limit') ?? 6);
    console.log(`cases: ${cases.length} (detected windows from ${basename(dump)})`);
    console.log(`model: ${model}\n`);

    const totals = new Map<string, number>();
    let cards = 0;
    let failed = 0;
    // One failed case doesn't stop the others; it is counted and the loop goes on.
    for (const [index, one] of cases.entries()) {
      const outcome = await runForcedGather(one, {
        engine: { provider: 'google', model, apiKey },
        sources: { connectors: FAKE_WORK_TOOLS },
      });
      const { card, ok, errorCode = '?', toolNames } = outcome;
      console.log(`case ${index + 1}: "${cutText(one.detectedTopic ?? '', 48)}"`);
      if (!ok) {
        // Skipping the rest keeps a failed run's tool calls out of the totals, even if it made
        // some before it failed.
        failed += 1;
        console.log(`  FAILED: ${errorCode}`);
        continue;
      }
      // Calling the same tool twice in a row is one choice.
      const sequence = toolNames.filter((name, at) => name !== toolNames[at - 1]);
      // Each name is compared with the call just before it, so search, search, ticket, search
      // becomes search, ticket, search and adds 2 to search.
      for (const name of sequence) totals.set(name, (totals.get(name) ?? 0) + 1);
      if (card) cards += 1;
      console.log(`  card: ${card ? 'YES' : 'no'}  tools: ${sequence.join(' → ') || '(none)'}`);
    }

    // With 6 cases and 1 failure, cards are shown out of 5.
    const finished = cases.length - failed;
    const ranked = [...totals].toSorted(([, one], [, other]) => other - one);
    const count = (name: ShortToolName) => totals.get(name) ?? 0;
    // read_file is printed beside this sum but doesn't count towards the verdict.
    const drillDowns = count('get_jira_ticket') + count('get_confluence_page');
    console.log(
      [
        '\n──────── ADOPTION ────────',
        `cards emitted: ${cards}/${finished}${failed > 0 ? ` (${failed} failed)` : ''}`,
        ...ranked.map(([name, total]) => `  ${String(total).padStart(3)} × ${name}`),
        `\nDRILL-DOWN CALLS: ${drillDowns}   (read_file: ${count('read_file')})`,
      ].join('\n'),
    );
    // Without this, a run in which every request failed would show 0 drill-downs and be reported
    // as the model's choice.
    if (finished === 0 && failed > 0) throw new Error('every run failed: there is no verdict');
    console.log(
      drillDowns > 0
        ? 'ADOPTED — the model chose the new tools.'
        : 'NOT ADOPTED — descriptions may need work.',
    );
  },
});

/** Returns the windows with a topic, each with what had been said by then. */
function loadWindows(path: string, limit: number): Omit<GatherCase, 'id'>[] {
  const dump = openDump(path);
  if (dump.windows.length === 0) throw new Error(`${path} has no windows`);
  const cases: Omit<GatherCase, 'id'>[] = [];
  const lines: string[] = [];
  for (const window of dump.windows) {
    // Checked before the next window is read, so nothing is loaded beyond the last case needed.
    if (cases.length >= limit) break;
    const { phase, geminiUtterances = [], geminiDetect, frameJpegBase64 } = dump.read(window);
    // Skipped before the utterances are added, so a raw window contributes neither transcript
    // lines nor a case.
    if (phase === 'raw') continue;
    // Comes before the topic check on purpose: windows without a topic make no case, but what was
    // said in them belongs to the transcript of later ones.
    lines.push(...geminiUtterances.map(({ speaker, text }) => `${speaker || '?'}: ${text ?? ''}`));
    if (!geminiDetect?.detected || !geminiDetect.topic) continue;
    cases.push({
      input: { transcriptWindow: lines.slice(-TRANSCRIPT_LINES).join('\n') },
      detectedTopic: geminiDetect.topic,
      detectedType: geminiDetect.type,
      frameJpegBase64,
    });
  }
  return cases;
}
