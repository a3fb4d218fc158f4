import {
  BRIEFING_SECTION_HEADINGS,
  type BriefingDraft,
} from '../../../src/core/tools/deliveries/briefingSections.ts';
import { el, quiet } from '../../../src/ui/elements.ts';
import { facts } from '../facts.ts';
import { wordsOf } from '../markdown.ts';

/** What a model writes into a section that has nothing to say. */
export const NOTHING = 'Nothing notable.';

interface Section {
  readonly title: string;
  readonly points: readonly string[];
}

/** What matters most comes first. Sections without news are left out, unless none has any. */
export function pointsToRead(briefing: BriefingDraft | null): Section[] {
  const sections = (briefing?.bullets ?? []).map((points, index) => ({
    title: BRIEFING_SECTION_HEADINGS[index] ?? '',
    points: points.filter((point) => point !== NOTHING),
  }));
  const toRead = sections.filter(({ points }) => points.length > 0).toReversed();
  return toRead.length > 0 || sections.length === 0 ? toRead : [{ title: '', points: [NOTHING] }];
}

export function briefingView(briefing: BriefingDraft): HTMLElement {
  const sections = pointsToRead(briefing);
  if (sections[0]?.title === '') return quiet(NOTHING);
  return facts(
    sections.map(({ title, points }, index) => ({
      title,
      points: points.map((point) => el('div', {}, ...wordsOf(point))),
      first: index === 0,
    })),
  );
}
