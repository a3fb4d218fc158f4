import {
  CARD_TYPES,
  type CardSection,
  type CardSourceEvidence,
  SECTION_SOURCES,
  type SectionSource,
  type SurfacingCardPayload,
} from '../../../data/memory/card.ts';
import { readContents, readSection } from '../../../data/memory/cardContents.ts';
import { asRecord, recordsOf, textField } from '../../../shared/input.ts';
import { toolsOver } from '../definitions/access.ts';
import { shortToolName } from '../toolTypes.ts';

/** What was said, and what the model concluded, need no lookup. */
const ALWAYS_ADMISSIBLE = ['transcript', 'inferred'] as const;

/** A section may name a source once one of its tools was called. */
const TOOLS_BY_SOURCE = SECTION_SOURCES.map((source) => ({ source, tools: toolsOver(source) }));

/** The labels that the run has earned by now. */
function admissibleSources({ calledTools, frameAttached }: CardSourceEvidence): Set<SectionSource> {
  const called = new Set([...calledTools].map(shortToolName));
  const earned = TOOLS_BY_SOURCE.filter(({ tools }) =>
    tools.some((tool) => called.has(shortToolName(tool))),
  ).map(({ source }) => source);
  return new Set([...ALWAYS_ADMISSIBLE, ...(frameAttached ? ['screen' as const] : []), ...earned]);
}

/**
 * The card in a model's arguments; null when its type or title is missing. A source that the run
 * didn't look at is taken off its section: the engineer would trust the card more than it deserves.
 * Without evidence every known label stays.
 */
export function normalizeCard(
  input: unknown,
  evidence?: CardSourceEvidence,
): SurfacingCardPayload | null {
  const { type: givenType, sections } = asRecord(input);
  const type = CARD_TYPES.find((one) => one === givenType);
  const title = textField(input, 'title')?.trim();
  if (!type || !title) return null;
  const supersedes = textField(input, 'supersedes')?.trim();
  return {
    type,
    title,
    ...readContents(input),
    sections: readSections(sections, evidence),
    ...(supersedes && { supersedes }),
  };
}

function readSections(value: unknown, evidence: CardSourceEvidence | undefined): CardSection[] {
  const admissible = new Set(evidence ? admissibleSources(evidence) : SECTION_SOURCES);
  return recordsOf(value)
    .map((given) => {
      const source = SECTION_SOURCES.find((one) => one === given['source']);
      if (!source) return readSection(given);
      if (admissible.has(source)) return { ...readSection(given), source };
      evidence?.onReject?.(source);
      return readSection(given);
    })
    .filter(({ heading, items }) => items.length > 0 || heading);
}
