/*
 * Turns the cards and utterances of a reference run into chat examples for training a topic
 * detector. The meeting is cut into windows of equal length. For each one with text,
 * `buildDetectPairs` renders the window and what came before it as the user's message, and the
 * run's card as the answer. The context only looks backwards, so an example never shows the model
 * what was said after its window.
 */
import { renderPriorTranscriptTail } from '../../agent/asr/context/priorTranscript.ts';
import { accumulateSpeakerNames } from '../../agent/asr/context/speakerVocab.ts';
import {
  type FusedReplayReport,
  type HeardUtterance,
  REPLAY_PRIOR_MS,
  REPLAY_WINDOW_MS,
  slotOf,
  windowMsOf,
  windowText,
} from './fusedRuns.ts';

/** One window as training data: the model's input, and what it should answer. */
export interface DetectPair {
  readonly meetingId: string;
  /**
   * Counts from 0 and includes windows without speech, which have no pair, so the numbers in a
   * list of pairs can have gaps.
   */
  readonly windowIndex: number;
  readonly startMs: number;
  /**
   * Repeats the verdict of the answer, so that counting doesn't need to parse it.
   */
  readonly detected: boolean;
  /**
   * The order is fixed: `pairStats` takes the user's message by position, and `pairsToMetaJsonl`
   * parses the third as JSON.
   */
  readonly messages: readonly [ChatMessage, ChatMessage, ChatMessage];
}

interface ChatMessage {
  readonly role: 'system' | 'user' | 'assistant';
  readonly content: string;
}

interface PairOptions {
  /** For a run whose report doesn't include the length of its windows. */
  readonly windowMs?: number;
  /**
   * Limits only the earlier transcript. Attendee names and surfaced topics reach back to the start
   * of the meeting.
   */
  readonly priorWindowMs?: number;
  readonly selfName?: string | undefined;
}

/**
 * Only covers text, without audio. Whether a topic concerns the engineer isn't trained, because
 * recordings made from a video have everybody on both channels, so nothing shows who the engineer is.
 */
export function buildDetectPairSystemPrompt(): string {
  // The JSON shape named at the end has to match the `target` that `buildDetectPairs` writes, or
  // the instructions would contradict the trained answers.
  return `You are the topic-detect judgment of a live meeting copilot that serves a senior software engineer. You receive the diarized transcript of one meeting window of about 20 seconds, plus rolling context from earlier in the meeting, and decide whether the window holds ONE concrete topic worth surfacing to the engineer.

Detect only when grounding the topic would materially help the engineer act or decide now: a decision or disagreement the engineer is part of; a tradeoff, ticket, design or system under active discussion that touches their work; a question they could answer or should raise. Answer detected:false for small talk and logistics, unfinished fragments, passing or low-stakes mentions, and any further discussion of an already surfaced theme unless it raises a genuinely new decision or question. One card per theme; when unsure, prefer detected:false.

Detection fires on what OTHER participants say. When the engineer's name is given, the engineer's own lines are context only: a topic that only the engineer voices in this window is detected:false.

Materiality: high = a live decision, disagreement or tradeoff involving the engineer, or a question they could answer or should raise. medium = a real topic of lower stakes. low = something concrete with nothing for the engineer to decide, including another attendee's routine status update.

Output a single JSON object and nothing else: {"detected": true, "topic": "<short noun phrase>", "materiality": "high"|"medium"|"low"} or {"detected": false}.`;
}

/** Returns a pair for each window of a reference run in which somebody spoke. */
export function buildDetectPairs(
  reference: FusedReplayReport,
  utterances: readonly HeardUtterance[],
  options: PairOptions = {},
): DetectPair[] {
  const { priorWindowMs = REPLAY_PRIOR_MS, selfName } = options;
  const windowMs = windowMsOf(reference, options.windowMs ?? REPLAY_WINDOW_MS);
  // Written as a negation so that NaN is refused as well: NaN <= 0 would be false and let it
  // through.
  if (!(windowMs > 0)) return [];
  // Sorts a copy, so the caller's list keeps its order. The user's message promises the earlier
  // lines with the most recent last.
  const inOrder = utterances.toSorted((a, b) => a.tsMs - b.tsMs);
  // The slot is the index of the window a card belongs to. It decides both the answer for that
  // window and the surfaced topics of later ones.
  const cards = reference.cardTopics.map((card) => ({ ...card, slot: slotOf(card, windowMs) }));
  const system = buildDetectPairSystemPrompt();

  const pairs: DetectPair[] = [];
  for (let windowIndex = 0; windowIndex < reference.windows; windowIndex += 1) {
    const startMs = windowIndex * windowMs;
    const transcript = windowText(inOrder, startMs, windowMs, { unnamedSpeaker: 'Other' });
    // A card in a silent window yields no pair, but its topic still counts as surfaced for later
    // windows.
    if (!transcript) continue;
    // With windows of 20000 ms and a `priorWindowMs` of 30000, window 3 starts at 60000. A line at
    // 59999 is earlier context, and one at 60000 isn't. A line at 10000 is too old for the earlier
    // transcript and counts only for the names.
    const before = inOrder.filter(({ tsMs }) => tsMs < startMs);
    // Only topics from lower slots are listed as surfaced. A card of this very window would give
    // away the answer. Cards without a topic are dropped.
    const user = buildUserMessage({
      selfName: selfName?.trim(),
      names: accumulateSpeakerNames([], before),
      prior: renderPriorTranscriptTail(
        before.filter(({ tsMs }) => tsMs >= startMs - priorWindowMs),
      ),
      surfaced: cards.flatMap(({ slot, topic }) => (slot < windowIndex && topic) || []),
      transcript,
    });
    // An answer holds one topic, so if two cards share a window, the later one in the report wins.
    // Both still count as surfaced afterwards.
    const card = cards.findLast(({ slot }) => slot === windowIndex);
    // A card without a materiality is trained as "medium", and one without a topic gets an empty
    // string.
    const target = card
      ? { detected: true, topic: card.topic ?? '', materiality: card.mat ?? 'medium' }
      : { detected: false };
    pairs.push({
      meetingId: reference.corpus,
      windowIndex,
      startMs,
      detected: card !== undefined,
      messages: [
        { role: 'system', content: system },
        { role: 'user', content: user },
        { role: 'assistant', content: JSON.stringify(target) },
      ],
    });
  }
  return pairs;
}

function buildUserMessage(window: {
  readonly selfName: string | undefined;
  readonly names: readonly string[];
  readonly prior: string;
  readonly surfaced: readonly string[];
  readonly transcript: string;
}): string {
  const { selfName, names, prior, surfaced, transcript } = window;
  const quoted = (text: string) => `"""\n${text}\n"""`;
  // Parts with nothing to say come out as undefined, false or an empty string. The transcript to
  // be judged stands last, after all context.
  const blocks = [
    selfName &&
      `The engineer this copilot serves is "${selfName}". Their own lines are context only — never the trigger. Judge materiality for THIS person specifically.`,
    names.length > 0 && `Known attendee names: ${names.join(', ')}.`,
    prior.trim() &&
      `Earlier in this meeting (speaker-attributed, most recent last):\n${quoted(prior.trim())}`,
    surfaced.length > 0 &&
      [
        'Already surfaced earlier this meeting — a topic matching any of these is NOT new (detected:false if it is the only candidate):',
        ...surfaced.map((title) => `- ${title}`),
      ].join('\n'),
    `Diarized transcript of THIS window — decide the detect call:\n${quoted(transcript)}`,
  ];
  // Drops the empty parts, so the first window of a meeting without a known engineer consists of
  // the transcript block alone.
  return blocks.filter(Boolean).join('\n\n');
}
