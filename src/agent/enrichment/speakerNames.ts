import { isPlaceholderName } from '../../data/memory/speakerLabels.ts';
import type { TranscriptSegment } from '../../data/memory/transcriptStore.ts';
import { isPersonName } from '../asr/roster/personName.ts';
import { detectDirectAddress, detectSelfIntroduction, isFirstName } from './heardNames.ts';

/** Below this, a name is a guess: it stays in the map, but isn't used for anybody. */
export const CONFIDENCE_THRESHOLD = 0.7;

interface SpeakerName {
  readonly name: string;
  /** From 0 to 1. */
  readonly confidence: number;
  readonly source: 'label' | 'local_user' | 'self_intro' | 'direct_address';
}

/** Maps labels to names. The order of its keys is the order of the roster. */
export type SpeakerMap = Readonly<Record<string, SpeakerName>>;

/** The only fields of a segment that are read. */
export type HeardLine = Pick<TranscriptSegment, 'text' | 'speaker' | 'timestamp'> & {
  readonly channel?: string | number | null | undefined;
};

export interface NamingOptions {
  /** The engineer's full name. */
  readonly localUserName?: string | undefined;
  /** The channel of the engineer's microphone. */
  readonly localChannel?: string;
}

/**
 * A label without letters is a number from diarisation, which stays the same voice for the whole
 * meeting.
 */
const HAS_LETTERS = /\p{L}/u;

const ANSWERED_WITHIN_MS = 10_000;
const FORGOTTEN_AFTER_MS = 15_000;

/**
 * Live transcription numbers its placeholders again in each window. So a name that is heard for one
 * applies only to that line, which gets the name as its label.
 */
export function nameSingleLines<Line extends HeardLine>(
  lines: readonly Line[],
  options: NamingOptions = {},
): Line[] {
  const firstName = localFirstName(options);
  const fullName = options.localUserName?.trim();
  // Uses the name under which live transcription knew the engineer. Otherwise there would be two of
  // them.
  const localName = isPersonName(fullName) ? fullName : firstName;
  return lines.map((line) => {
    // A line from the engineer's microphone has no label if it was taken for a colleague's.
    const isUnnamed = line.channel === 'right' ? isPlaceholderName : isPlaceholder;
    if (!isUnnamed(line.speaker ?? '')) return line;
    const heard = detectSelfIntroduction(line.text);
    const speaker =
      isOnLocalChannel(line, options) && localName
        ? localName
        : heard !== undefined && isFirstName(heard)
          ? heard
          : line.speaker;
    return { ...line, speaker };
  });
}

/** Names labels by what was said and on whose microphone, without asking a model. */
export function inferSpeakerNames(
  lines: readonly HeardLine[],
  options: NamingOptions = {},
): SpeakerMap {
  const evidence = new Map<string, SpeakerName[]>();
  const add = (label: string, item: SpeakerName): void => {
    if (label.trim() === '' || HAS_LETTERS.test(label)) return;
    const items = evidence.get(label);
    if (items) items.push(item);
    else evidence.set(label, [item]);
  };

  const localName = localFirstName(options);
  const localLabel =
    localName && mostFrequentLabel(lines.filter((line) => isOnLocalChannel(line, options)));
  if (localName && localLabel) {
    add(localLabel, { name: localName, confidence: 0.95, source: 'local_user' });
  }

  let address: { readonly name: string; readonly by: string; readonly at: number } | undefined;
  for (const { text, speaker, timestamp } of lines) {
    const label = speaker ?? '';
    const at = Date.parse(timestamp);
    if (HAS_LETTERS.test(label) && !isPlaceholder(label)) {
      // The label already is a name.
      evidence.set(label, [{ name: label.trim(), confidence: 1, source: 'label' }]);
    }
    const introduced = detectSelfIntroduction(text);
    if (introduced !== undefined && isFirstName(introduced)) {
      add(label, { name: introduced, confidence: 0.9, source: 'self_intro' });
    }
    const addressed = detectDirectAddress(text);
    if (addressed !== undefined && isFirstName(addressed)) {
      address = { name: addressed, by: label, at };
      continue;
    }
    if (!address || Number.isNaN(at)) continue;
    const elapsed = at - address.at;
    if (label !== address.by && elapsed > 0 && elapsed < ANSWERED_WITHIN_MS) {
      add(label, { name: address.name, confidence: 0.6, source: 'direct_address' });
      address = undefined;
    } else if (elapsed > FORGOTTEN_AFTER_MS) {
      address = undefined;
    }
  }
  return oneNameEach(evidence);
}

/**
 * Assigns one name per label and one label per name. A label that loses its name gets its next best.
 */
function oneNameEach(evidence: ReadonlyMap<string, readonly SpeakerName[]>): SpeakerMap {
  const names = Object.create(null) as Record<string, SpeakerName>;
  const holders = new Map<string, string>();
  const claim = (label: string, item: SpeakerName): void => {
    holders.set(item.name.toLowerCase(), label);
    names[label] = item;
  };
  const takeNextBest = (label: string, lost: string): void => {
    const others = evidence.get(label)?.filter(({ name }) => name.toLowerCase() !== lost) ?? [];
    const next = bestOf(others);
    if (next && !holders.has(next.name.toLowerCase())) claim(label, next);
  };

  const candidates = new Map(
    [...evidence].flatMap(([label, items]) => {
      const item = bestOf(items);
      if (!item) return [];
      const count = items.filter(({ name }) => name === item.name).length;
      return [[label, { item, count }] as const];
    }),
  );
  for (const [label, { item, count }] of candidates) {
    const name = item.name.toLowerCase();
    const holder = holders.get(name);
    const held = holder === undefined ? undefined : candidates.get(holder);
    // Labels that differ only in capitalisation belong to the same person.
    const isSameLabel = item.source === 'label' && held?.item.source === 'label';
    if (holder === undefined || !held || isSameLabel) {
      claim(label, item);
      continue;
    }
    const keeps =
      held.item.confidence > item.confidence ||
      (held.item.confidence === item.confidence && held.count >= count);
    if (keeps) {
      takeNextBest(label, name);
    } else {
      delete names[holder];
      claim(label, item);
      takeNextBest(holder, name);
    }
  }
  return names;
}

/** Returns the item with the highest confidence. If several share it, the first. */
function bestOf(items: readonly SpeakerName[]): SpeakerName | undefined {
  return items.reduce<SpeakerName | undefined>(
    (best, item) => (best && best.confidence >= item.confidence ? best : item),
    undefined,
  );
}

function isPlaceholder(label: string): boolean {
  return label.trim() !== '' && isPlaceholderName(label);
}

function localFirstName({ localUserName = '' }: NamingOptions): string | undefined {
  const [first = ''] = localUserName.trim().split(/\s+/);
  return isFirstName(first) ? first : undefined;
}

function isOnLocalChannel({ channel }: HeardLine, { localChannel = '1' }: NamingOptions): boolean {
  return channel !== null && channel !== undefined && String(channel) === localChannel;
}

/** If two labels are equally frequent, the first one wins. */
function mostFrequentLabel(lines: readonly HeardLine[]): string | undefined {
  const counts = new Map<string, number>();
  for (const { speaker } of lines) {
    if (speaker) counts.set(speaker, (counts.get(speaker) ?? 0) + 1);
  }
  return [...counts].toSorted(([, a], [, b]) => b - a)[0]?.[0];
}
