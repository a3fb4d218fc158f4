import { dotProduct, toUnitLength } from './voiceVectors.ts';

/** One span of far-end speech. */
export interface VoiceSample {
  readonly vec: Float32Array;
  readonly seconds: number;
  /** Epoch milliseconds. */
  readonly startMs: number;
  readonly endMs: number;
}

/** A few seconds of a voice to listen to. */
export interface VoiceExcerpt {
  /** A single channel. */
  readonly pcm: Int16Array;
  readonly sampleRate: number;
  /** When the span started from which this was cut. */
  readonly startMs: number;
  readonly seconds: number;
}

/** What counts as one person's speech in a meeting. */
export interface VoiceCluster {
  /** Numbered from 0 in the order in which the voices were first heard. */
  readonly id: number;
  /** Of length 1. */
  readonly centroid: Float32Array;
  readonly seconds: number;
  /** In order of arrival. The first one never changes. */
  readonly samples: readonly VoiceSample[];
  readonly clips: readonly VoiceExcerpt[];
}

interface GrowingCluster extends VoiceCluster {
  centroid: Float32Array;
  seconds: number;
  samples: VoiceSample[];
  clips: VoiceExcerpt[];
  /** The minimum distance between the starts of the last excerpt and the next. */
  clipStrideMs: number;
}

interface SpanAudio {
  readonly samples: Float32Array;
  readonly sampleRate: number;
}

/**
 * The far-end speech of one meeting, grouped by voice as it arrives. A span is never moved to another
 * voice, and nothing is written to disk.
 */
export interface MeetingVoices {
  /**
   * Returns the voice to which the span was added, or the new one that it started. The audio is kept
   * only for listening.
   */
  add(sample: VoiceSample, audio?: SpanAudio): VoiceCluster;
  /** Sorted by speaking time, longest first. */
  list(): VoiceCluster[];
  /** Like `list`, but only voices that spoke for at least this long. */
  enrollable(minSeconds: number): VoiceCluster[];
}

/** Several short excerpts, which make it audible if a voice is really two people. */
const MAX_CLIP_SECONDS = 10;
const MAX_EXCERPTS = 4;
const EXCERPT_SECONDS = MAX_CLIP_SECONDS / MAX_EXCERPTS;

/**
 * The cosine similarity from which a span belongs to the same voice. With a single threshold, long
 * spans of different people would merge. These were measured for this model only.
 */
const SAME_VOICE_TAU = [
  { below: 1, tau: 0.159 },
  { below: 2, tau: 0.226 },
  { below: 5, tau: 0.295 },
];
const LONG_SPAN_TAU = 0.368;

export function sameVoiceTau(seconds: number): number {
  return SAME_VOICE_TAU.find(({ below }) => seconds < below)?.tau ?? LONG_SPAN_TAU;
}

export function createMeetingVoices(): MeetingVoices {
  const clusters: GrowingCluster[] = [];
  const list = (): VoiceCluster[] => clusters.toSorted((a, b) => b.seconds - a.seconds);

  /** Returns the most similar voice. If several are equally similar, the first. */
  function closestTo(vec: Float32Array): { cluster: GrowingCluster; cos: number } | undefined {
    let closest: { cluster: GrowingCluster; cos: number } | undefined;
    for (const cluster of clusters) {
      const cos = dotProduct(cluster.centroid, vec);
      if (!closest || cos > closest.cos) closest = { cluster, cos };
    }
    return closest;
  }

  function open(sample: VoiceSample): GrowingCluster {
    const { vec, seconds } = sample;
    const cluster = {
      id: clusters.length,
      centroid: vec,
      seconds,
      samples: [sample],
      clips: [],
      clipStrideMs: 0,
    };
    clusters.push(cluster);
    return cluster;
  }

  return {
    add({ vec, ...span }, audio) {
      const sample = { ...span, vec: toUnitLength(vec) };
      const closest = closestTo(sample.vec);
      const isKnown = closest && closest.cos >= sameVoiceTau(sample.seconds);
      const cluster = isKnown ? join(closest.cluster, sample) : open(sample);
      if (audio) retainClip(cluster, sample.startMs, audio);
      return cluster;
    },
    list,
    enrollable: (minSeconds) => list().filter(({ seconds }) => seconds >= minSeconds),
  };
}

function join(cluster: GrowingCluster, sample: VoiceSample): GrowingCluster {
  // Uses the last centroid at length 1 to represent everything before it, because that is how the
  // thresholds were measured. Stored voiceprints are merged differently and have separate thresholds.
  cluster.centroid = toUnitLength(
    cluster.centroid.map(
      (value, at) => value * cluster.seconds + (sample.vec[at] ?? 0) * sample.seconds,
    ),
  );
  cluster.seconds += sample.seconds;
  cluster.samples.push(sample);
  return cluster;
}

/** Keeps the beginning of the span, because its end may already be somebody else's. */
function retainClip(cluster: GrowingCluster, startMs: number, audio: SpanAudio): void {
  const { samples, sampleRate } = audio;
  const { clips } = cluster;
  const last = clips.at(-1);
  if (last && startMs - last.startMs < cluster.clipStrideMs) return;
  const opening = samples.subarray(0, Math.floor(EXCERPT_SECONDS * sampleRate));
  if (opening.length === 0) return;
  const seconds = opening.length / sampleRate;
  clips.push({ pcm: toInt16(opening), sampleRate, startMs, seconds });
  if (clips.length > MAX_EXCERPTS) thinOut(cluster);
}

/**
 * Drops every second excerpt and doubles the distance for the next ones, so that they are spread over
 * the meeting.
 */
function thinOut(cluster: GrowingCluster): void {
  cluster.clips = cluster.clips.filter((_clip, index) => index % 2 === 0);
  const gaps = cluster.clips
    .slice(1)
    .map(({ startMs }, index) => startMs - (cluster.clips[index]?.startMs ?? startMs));
  cluster.clipStrideMs = Math.max(2 * cluster.clipStrideMs, Math.min(...gaps));
}

function toInt16(samples: Float32Array): Int16Array {
  return Int16Array.from(samples, (sample) =>
    Math.round(Math.max(-1, Math.min(1, sample)) * 32_767),
  );
}
