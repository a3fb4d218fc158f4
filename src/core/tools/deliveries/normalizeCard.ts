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

/** What was said, and what the model concluded, can be known without looking anything up. */
const ALWAYS_ADMISSIBLE = ['transcript', 'inferred'] as const;

/** A section may name a source once one of its tools has been called. */
const TOOLS_BY_SOURCE = SECTION_SOURCES.map((source) => ({ source, tools: toolsOver(source) }));

/** Returns the source labels that the run is entitled to by now. */
function admissibleSources({ calledTools, frameAttached }: CardSourceEvidence): Set<SectionSource> {
  const called = new Set([...calledTools].map(shortToolName));
  const earned = TOOLS_BY_SOURCE.filter(({ tools }) =>
    tools.some((tool) => called.has(shortToolName(tool))),
  ).map(({ source }) => source);
  return new Set([...ALWAYS_ADMISSIBLE, ...(frameAttached ? ['screen' as const] : []), ...earned]);
}

/**
 * Reads the card from a model's arguments. Returns null if its type or title is missing. If the run
 * didn't look at a source, its label is removed from the section; otherwise the engineer would trust
 * the card too much. Without evidence, every known label is kept.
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
    .map((section) => {
      const source = SECTION_SOURCES.find((one) => one === section['source']);
      if (!source) return readSection(section);
      if (admissible.has(source)) return { ...readSection(section), source };
      evidence?.onReject?.(source);
      return readSection(section);
    })
    .filter(({ heading, items }) => items.length > 0 || heading);
}
