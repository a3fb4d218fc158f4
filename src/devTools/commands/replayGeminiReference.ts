import { resolveFrameCadenceConfig } from '../../agent/asr/context/frameCadence.ts';
import { createFusedCaptureSession } from '../../agent/asr/context/fusedCaptureSession.ts';
import { buildFusedSystemPrompt } from '../../agent/asr/perception/fusedPrompts.ts';
import type { FusedWindowInput } from '../../agent/asr/perception/fusedRequest.ts';
import { resolveAsrModel } from '../../agent/asr/services/asrSettings.ts';
import type { AsrUtterance } from '../../agent/asr/types.ts';
import type { CaptureDumpRow } from '../../agent/asr/window/dumpRow.ts';
import { openDump } from '../recordings/captureDumpReader.ts';
import { readCount, runCommand } from '../toolkit/commandLine.ts';
import { googleKey } from '../toolkit/toolKeys.ts';
import { googleReplay } from '../windowReplay/replayWindow.ts';
import { isNamedLabel } from '../windowReplay/speakerLabels.ts';

const RULE = '='.repeat(72);
/** The average with pauses. Without them, an hour would have 180. */
const WINDOWS_PER_HOUR = 170;
const MEETING = 'replay';

await runCommand({
  path: import.meta.filename,
  about: `Shows, window by window, what was stored of a live meeting next to what the cloud model makes of the
same audio and screenshots. Every window costs money. Needs a Google key in GOOGLE_API_KEY.`,
  argument: 'DUMP',
  flags: {
    model: { value: 'ID', help: 'the cloud model (KELVO_ASR_MODEL, or the default)' },
    limit: { value: 'NUMBER', isNumber: true, help: 'number of windows (all)' },
    prompt: { value: 'VERSION', help: 'v1 or v2 (v1)' },
    noprior: { help: 'leave out the earlier transcript, names and topics' },
    cadence: { help: 'skip screenshots as a live meeting does, and show what that loses' },
  },
  failure: '[reference-replay] failed:',
  async run({ prompt = 'v1', noprior, cadence, ...more }, path) {
    const key = googleKey();
    if (!path || !key) {
      throw new Error(
        'usage: GOOGLE_API_KEY=… replayGeminiReference <dump.jsonl> [--limit N] [--model ID] [--prompt v1|v2] [--noprior] [--cadence]',
      );
    }
    if (prompt !== 'v1' && prompt !== 'v2') {
      throw new Error(`--prompt must be v1 or v2 (got ${prompt})`);
    }
    const model = more.model || resolveAsrModel(process.env);
    const limit = readCount(more.limit, '--limit', 0) || Infinity;
    const dump = openDump(path);
    console.log(`(deduped ${dump.lines} raw/final rows → ${dump.windows.length} windows)`);
    console.log(
      `\nGemini reference (${model}) — prompt=${prompt} (system ${buildFusedSystemPrompt(prompt).length} chars) — dump: ${path}\n${RULE}`,
    );

    const replay = googleReplay(key, model);
    const session = createFusedCaptureSession({ frameCadence: resolveFrameCadenceConfig() });
    const total = { windows: 0, answered: 0, attached: 0, compared: 0, missed: 0 };
    const stored = { utterances: 0, detects: 0 };
    const reference = { utterances: 0, detects: 0 };
    const spent = { windows: 0, usd: 0, input: 0, audio: 0, output: 0 };
    const reasons = new Map<string, number>();
    const withFrame = { utterances: 0, named: 0, zarn: 0 };
    const withoutFrame = { utterances: 0, named: 0, zarn: 0 };
    let failure = '';

    for (const window of dump.windows) {
      if (total.windows >= limit) break;
      const row = dump.read(window);
      const { frameJpegBase64, geminiDetect, geminiUtterances = [] } = row;
      total.windows += 1;
      stored.utterances += geminiUtterances.length;
      if (geminiDetect?.detected) stored.detects += 1;

      const decision = cadence ? session.frameDecision(MEETING, frameJpegBase64) : undefined;
      if (decision) reasons.set(decision.reason, (reasons.get(decision.reason) ?? 0) + 1);
      if (decision?.attach) total.attached += 1;
      const isFrameSent = decision ? decision.attach : true;
      const input = { ...inputOf(row, noprior), promptVersion: prompt } as const;
      const framed = frameJpegBase64 ? { ...input, frameJpegBase64 } : input;
      const replayed = await replay(isFrameSent ? framed : input);

      const { usage, costUsd, result } = replayed;
      let price = '';
      if (usage) {
        const { inputTokens, audioInputTokens = 0, outputTokens } = usage;
        spent.windows += 1;
        spent.usd += costUsd;
        spent.input += inputTokens;
        spent.audio += audioInputTokens;
        spent.output += outputTokens;
        price = ` $${costUsd.toFixed(5)} (in=${inputTokens} audio=${audioInputTokens} out=${outputTokens})`;
      }
      console.log(
        `\n── window ${total.windows}  (Gemini ${replayed.ms}ms)${price} ${'─'.repeat(18)}`,
      );
      console.log(
        `  GEMMA  utts=${geminiUtterances.length} detect=${geminiDetect?.detected ? `YES: ${geminiDetect.topic}` : 'no'}`,
      );
      if (!result) {
        failure = replayed.failure;
        console.log(`  GEMINI  ERROR: ${failure.slice(0, 160)}`);
        continue;
      }

      const { detect, utterances } = result;
      total.answered += 1;
      reference.utterances += utterances.length;
      if (detect.detected) reference.detects += 1;
      if (detect.detected && !geminiDetect?.detected) total.missed += 1;
      const verdict = detect.detected
        ? `YES: ${detect.topic} (mat=${detect.materiality} affectsUser=${detect.affectsUser})`
        : 'no';
      const tag = decision ? ` [frame:${decision.attach ? 'ON' : 'off'} ${decision.reason}]` : '';
      console.log(`  GEMINI utts=${utterances.length} detect=${verdict}${tag}`);
      printLines(utterances, '');

      if (isFrameSent || !frameJpegBase64) continue;
      const { result: full } = await replay(framed);
      if (!full) continue;
      total.compared += 1;
      const seen = countLabels(full.utterances);
      const heard = countLabels(utterances);
      addTo(withFrame, seen);
      addTo(withoutFrame, heard);
      const diverges = heard.named < seen.named || heard.zarn !== seen.zarn;
      console.log(
        `  REF(+frame) utts=${seen.utterances} named=${seen.named} zarn=${seen.zarn}  vs  CAD named=${heard.named} zarn=${heard.zarn}${diverges ? '  ⚠ DIVERGES' : '  ✓'}`,
      );
      if (diverges) printLines(full.utterances, 'REF');
    }

    const perWindow = spent.windows > 0 ? spent.usd / spent.windows : 0;
    const average = (tokens: number) => Math.round(tokens / Math.max(1, spent.windows));
    console.log(
      [
        `\n${RULE}`,
        `SUMMARY over ${total.windows} windows  (model=${model} prompt=${prompt})`,
        `  utterances:  Gemma=${stored.utterances}   Gemini=${reference.utterances}`,
        `  detects:     Gemma=${stored.detects}   Gemini=${reference.detects}`,
        `  → Gemini surfaced ${total.missed} topic(s) Gemma missed; transcribed ${reference.utterances - stored.utterances} more utterances.`,
        `  COST: $${spent.usd.toFixed(4)} over ${spent.windows} costed windows → $${perWindow.toFixed(5)}/window ≈ $${(perWindow * WINDOWS_PER_HOUR).toFixed(3)}/meeting-hr (${WINDOWS_PER_HOUR} win/hr)`,
        `  tokens/window avg: in=${average(spent.input)} audio=${average(spent.audio)} out=${average(spent.output)}`,
      ].join('\n'),
    );
    if (cadence) {
      const share = (part: number, of: number) => (of > 0 ? ((part / of) * 100).toFixed(0) : '0');
      const rates =
        withFrame.utterances > 0
          ? ` (REF named-rate ${share(withFrame.named, withFrame.utterances)}% vs CAD ${share(withoutFrame.named, withoutFrame.utterances)}%)`
          : '';
      const isSafe = withoutFrame.named >= withFrame.named && withoutFrame.zarn === withFrame.zarn;
      console.log(
        [
          '\n  ── FRAME CADENCE (cost lever #2) ──',
          `  frame attached on ${total.attached}/${total.windows} windows (${share(total.attached, total.windows)}%) — reasons: ${[...reasons].map(([reason, count]) => `${reason}=${count}`).join(' ')}`,
          '  → COST above IS the cadence pass (frame dropped on skips). Compare $/hr vs a full-frame run of the same dump.',
          '  ── DIARIZATION SHIP-GATE (skipped windows, no-frame CAD vs +frame REF) ──',
          `  compared ${total.compared} skipped window(s): named-speaker utts REF=${withFrame.named} CAD=${withoutFrame.named}${rates}`,
          `  isZarn utts REF=${withFrame.zarn} CAD=${withoutFrame.zarn} (audio-channel invariant — should match)`,
          isSafe
            ? '  VERDICT: no diarization loss on skipped windows — cadence SAFE at these params.'
            : '  VERDICT: dropping frames COST attribution on skipped windows — tune frontload/refresh UP (see ⚠ lines).',
        ].join('\n'),
      );
    }
    console.log();
    if (dump.windows.length === 0) throw new Error(`${path} has no windows`);
    if (total.windows > 0 && total.answered === 0) {
      throw new Error(`no window was answered (${failure})`);
    }
  },
});

function inputOf(row: CaptureDumpRow, isAlone: boolean): FusedWindowInput {
  const { audioWavBase64, selfName, windowStartMs } = row;
  return {
    audioWavBase64,
    windowStartMs,
    selfName,
    ...(isAlone
      ? {}
      : {
          names: row.names,
          priorTranscript: row.priorTranscript,
          alreadySurfacedTitles: row.alreadySurfacedTitles,
        }),
  };
}

function printLines(utterances: readonly AsrUtterance[], mark: string): void {
  for (const { speaker, isZarn, text } of utterances) {
    console.log(`     ${mark}[${speaker}${isZarn ? ' /Zarn' : ''}] ${text}`);
  }
}

interface LabelCounts {
  utterances: number;
  named: number;
  zarn: number;
}

function countLabels(utterances: readonly AsrUtterance[]): LabelCounts {
  return {
    utterances: utterances.length,
    named: utterances.filter(({ speaker }) => isNamedLabel(speaker)).length,
    zarn: utterances.filter(({ isZarn }) => isZarn).length,
  };
}

function addTo(sum: LabelCounts, { utterances, named, zarn }: LabelCounts): void {
  sum.utterances += utterances;
  sum.named += named;
  sum.zarn += zarn;
}
