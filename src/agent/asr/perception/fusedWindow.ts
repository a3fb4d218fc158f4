import { isRecord, parseJson, textsOf } from '../../../shared/input.ts';
import { comparableText } from '../comparableText.ts';
import { readUtterances } from '../modelUtterances.ts';
import type {
  AsrUtterance,
  AsrWindowResult,
  DroppedWindow,
  FusedDetect,
  GeminiGenerate,
  VoicePrior,
  VoicePriorCounters,
} from '../types.ts';
import { suppressContradictedAttribution } from './contradictedNames.ts';
import { EMPTY_DETECT, parseDetect } from './detectVerdict.ts';
import { type MeasuredWindow, measureIsZarn } from './engineerLines.ts';
import { buildFusedRequest, type FusedWindowInput } from './fusedRequest.ts';
import { hedgeAgainstVoicePrior, isHedgeableName, VOICEPRINT_ACCEPT_COS } from './nameHedge.ts';
import { findSpokenLines } from './spokenLines.ts';
import { identifyWindowVoices, type WindowVoices } from './windowVoices.ts';

/** The page's recordings use this channel layout, and the thresholds were measured on it. */
const CALIBRATED_SELF_CHANNEL = 1;
const CALIBRATED_SELF_MARGIN = 1;

interface FusedWindowDeps {
  generate: GeminiGenerate;
  /** Replaces the built-in system prompt. */
  systemPrompt?: string | undefined;
  voicePrior?: VoicePrior | undefined;
}

export type FusedResult = Omit<AsrWindowResult, 'usage' | 'estimatedCostUsd'> & {
  detect: FusedDetect;
  tileNames: string[];
};

/**
 * Makes a window's single model call, then checks the answer against the window's own audio: invented
 * speech is dropped, and names that a channel or a known voice contradicts are withheld. Fails only if
 * the model call does.
 */
export async function fusePerceptionWindow(
  window: FusedWindowInput,
  { generate, systemPrompt, voicePrior }: FusedWindowDeps,
): Promise<FusedResult> {
  const answer = parseJson((await generate(buildFusedRequest(window, systemPrompt))) ?? '');
  if (!isRecord(answer)) {
    return { utterances: [], tileNames: [], detect: EMPTY_DETECT, isUnreadable: true };
  }

  const { windowStartMs, selfName, names = [] } = window;
  const selfChannel = window.selfChannel ?? CALIBRATED_SELF_CHANNEL;
  const tileNames = textsOf(answer['tileNames']);
  const detect = parseDetect(answer['detect']);
  const measured = measureIsZarn(
    readUtterances(answer['utterances'], windowStartMs),
    window.audioWavBase64,
    windowStartMs,
    selfChannel,
    window.selfMargin ?? CALIBRATED_SELF_MARGIN,
  );

  const { health, wav } = measured;
  const { utterances, onsets, dropped } = withoutInvented(measured, detect, windowStartMs);
  const report = dropped && window.reportDropped ? { dropped } : {};
  if (dropped && utterances.length === 0) {
    // The tile names came from the screen, so they stay.
    return { utterances, tileNames, detect: EMPTY_DETECT, channelHealth: health, ...report };
  }

  const checked = suppressContradictedAttribution(utterances, selfName, health, onsets);
  const voices = await identifyWindowVoices(wav, checked, windowStartMs, selfChannel, voicePrior);
  const hedged = hedgeAgainstVoicePrior(checked, voices.identities, selfName, names);
  return {
    utterances: hedged,
    ...(Array.isArray(answer['utterances']) ? {} : { isUnreadable: true }),
    tileNames,
    detect: dropped && !isRaisedIn(utterances, detect) ? EMPTY_DETECT : detect,
    channelHealth: health,
    onsets,
    ...report,
    voicePrior: {
      wired: voicePrior !== undefined,
      rosterSize: names.length,
      ...countVoices(voices, checked, hedged, selfName),
    },
  };
}

/** Drops the lines that nobody can have spoken. If the audio can't be read, there is no such evidence. */
function withoutInvented(
  { utterances, onsets, wav }: MeasuredWindow,
  detect: FusedDetect,
  windowStartMs: number,
): Pick<MeasuredWindow, 'utterances' | 'onsets'> & { readonly dropped?: DroppedWindow } {
  if (!wav) return { utterances, onsets };
  const { isSpoken, voicedSeconds } = findSpokenLines(wav, utterances, windowStartMs);
  if (isSpoken.every(Boolean)) return { utterances, onsets };
  const chars = utterances.reduce((sum, { text }) => sum + text.length, 0);
  return {
    utterances: utterances.filter((_, index) => isSpoken[index]),
    onsets: onsets.filter((_, index) => isSpoken[index]),
    dropped: {
      reason: 'silence_guard',
      chars,
      voicedSeconds,
      charsPerVoicedSecond: voicedSeconds > 0 ? chars / voicedSeconds : null,
      utterances: utterances.filter((_, index) => !isSpoken[index]),
      detect,
    },
  };
}

/** A topic found in invented speech is invented too. */
function isRaisedIn(utterances: readonly AsrUtterance[], { triggerPhrase }: FusedDetect): boolean {
  const said = comparableText(utterances.map(({ text }) => text).join(' '));
  return triggerPhrase !== undefined && said.includes(comparableText(triggerPhrase));
}

/** Reports how the voices changed the lines, without names or text. */
function countVoices(
  { identities, asked }: WindowVoices,
  checked: readonly AsrUtterance[],
  hedged: readonly AsrUtterance[],
  selfName: string | undefined,
): Omit<VoicePriorCounters, 'wired' | 'rosterSize'> {
  const isAboveGate = identities.map(
    (voice) => voice !== null && voice.cos >= VOICEPRINT_ACCEPT_COS,
  );
  const cosines = identities.flatMap((voice) => voice?.cos ?? []);
  return {
    utterances: checked.length,
    asked,
    opinions: cosines.length,
    aboveGate: isAboveGate.filter(Boolean).length,
    hedged: hedged.filter((line, index) => line !== checked[index]).length,
    skippedNearEnd: checked.filter(
      ({ isZarn, speaker }, index) =>
        isAboveGate[index] && isZarn && isHedgeableName(speaker, selfName),
    ).length,
    topCos: cosines.length > 0 ? Math.max(...cosines) : null,
  };
}
