import { distinctAnonymousLabels } from '../../../data/memory/speakerLabels.ts';
import type { AsrUtterance } from '../types.ts';
import { applyNameMap, parseNameMap } from './nameMap.ts';
import { buildResolveNamesPrompt, RESOLVE_NAMES_SYSTEM } from './resolveNamesPrompt.ts';

/** Calls a model that can see the frame, and returns the text of its answer. */
export type NameResolveCompletion = (call: {
  readonly system: string;
  readonly userText: string;
  readonly frameJpegBase64: string;
}) => Promise<string>;

/**
 * Replaces the anonymous labels of a window with the names of participants, as far as its frame shows
 * who is speaking. If anything fails, returns the utterances unchanged. Only a developers' tool uses
 * this.
 */
export async function resolveSpeakerNames(
  input: {
    readonly utterances: readonly AsrUtterance[];
    readonly frameJpegBase64?: string | undefined;
    readonly names?: readonly string[] | undefined;
    readonly selfName?: string | undefined;
  },
  { complete }: { readonly complete: NameResolveCompletion },
): Promise<readonly AsrUtterance[]> {
  const { utterances, frameJpegBase64 } = input;
  const labels = distinctAnonymousLabels(utterances);
  if (!frameJpegBase64 || labels.length === 0) return utterances;
  try {
    const userText = buildResolveNamesPrompt(input);
    const answer = await complete({ system: RESOLVE_NAMES_SYSTEM, userText, frameJpegBase64 });
    return applyNameMap(utterances, parseNameMap(answer, labels));
  } catch {
    return utterances;
  }
}
