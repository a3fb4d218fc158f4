import type { CardDiagram, CardSection } from '../../../data/memory/card.ts';
import { asRecord, recordsOf, textField, textsOf } from '../../../shared/input.ts';

/** Parts of cards and replies as a model wrote them: what has the wrong type is left out. */

export function readSection(value: unknown): CardSection {
  const heading = textField(value, 'heading');
  const items = textsOf(asRecord(value)['items']);
  return heading === undefined ? { items } : { heading, items };
}

/** None when there is nothing to draw. */
export function readDiagram(value: unknown): CardDiagram | undefined {
  const content = textField(value, 'content');
  if (!content) return undefined;
  const label = textField(value, 'label');
  return label === undefined ? { content } : { label, content };
}

export function readDiagrams(value: unknown): CardDiagram[] {
  return recordsOf(value)
    .map(readDiagram)
    .filter((diagram) => diagram !== undefined);
}
