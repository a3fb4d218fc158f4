import { roundTo } from '../../shared/figures.ts';
import type { UserId } from '../../shared/ids.ts';
import { VOICEPRINT_ACCEPT_COS } from '../asr/perception/nameHedge.ts';
import type { VoiceCluster } from './meetingVoices.ts';
import { ENROLMENT_MIN_SECONDS } from './voiceprintEnrolment.ts';
import type { NamedPart, VoiceprintStore } from './voiceprintStore.ts';

/** What the page learns about voices: names and figures, never a voiceprint. */

/** A voice of a meeting, as far as the page may know it. */
export interface HeardVoice {
  readonly id: number;
  readonly seconds: number;
  readonly turns: number;
  /** The longest stretch. */
  readonly sample: { readonly startMs: number; readonly endMs: number } | null;
  readonly enrollable: boolean;
  readonly excerpts: number;
  readonly recognisedAs?: string;
}

/** A voice that was named in the meeting, possibly in an earlier run of the program. */
export interface NamedVoice {
  /**
   * The voice's own id for as long as it can be heard. The name can be withdrawn with it in either
   * case.
   */
  readonly id: number;
  readonly name: string;
  readonly seconds: number;
}

export interface KnownPerson {
  readonly name: string;
  readonly seconds: number;
  readonly meetings: number;
  readonly confirmedAt: string | null;
}

/** A person whose voice is waiting for the engineer's confirmation. */
export interface UnconfirmedPerson {
  readonly name: string;
  readonly seconds: number;
  readonly meetings: number;
  /** How similar the meetings' voices are, from 0 to 1. */
  readonly agreement: number;
}

/** Without a store, nobody is recognised. */
export function describeVoice(
  cluster: VoiceCluster,
  store: VoiceprintStore | null,
  userId: UserId,
): HeardVoice {
  const { id, seconds, samples, clips } = cluster;
  const [longest] = samples.toSorted((a, b) => b.seconds - a.seconds);
  const closest = store?.identify(userId, cluster.centroid);
  const recognisedAs = closest && closest.cos >= VOICEPRINT_ACCEPT_COS ? closest.name : undefined;
  return {
    id,
    seconds: roundTo(seconds, 1),
    turns: samples.length,
    sample: longest ? { startMs: longest.startMs, endMs: longest.endMs } : null,
    enrollable: seconds >= ENROLMENT_MIN_SECONDS && recognisedAs === undefined,
    excerpts: clips.length,
    ...(recognisedAs === undefined ? {} : { recognisedAs }),
  };
}

/** Identifies a voice of a meeting permanently: the first span of a voice never changes. */
export function partKeyFor({ id, samples }: VoiceCluster): string {
  return String(samples[0]?.startMs ?? id);
}

/**
 * Named voices that this run of the program hasn't heard are identified by their key, the time of their
 * first span.
 */
export function namedVoices(
  parts: readonly NamedPart[],
  clusters: readonly VoiceCluster[],
): NamedVoice[] {
  return parts
    .map(({ name, partKey, seconds }) => {
      const heard = clusters.find((cluster) => partKeyFor(cluster) === partKey);
      return { id: heard?.id ?? Number(partKey), name, seconds: roundTo(seconds, 1) };
    })
    .filter(({ id }) => Number.isFinite(id));
}
