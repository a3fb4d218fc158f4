import { type Child, el } from '../../src/ui/elements.ts';

/** Shows headings next to their points. A heading without points is left out. */
export function facts(
  sections: readonly { title: string; points: readonly Child[]; first?: boolean }[],
): HTMLElement {
  return el(
    'dl',
    { className: 'facts' },
    ...sections.flatMap(({ title, points, first }) =>
      points.length === 0
        ? []
        : [
            el('dt', { className: first === true ? 'first' : '' }, title),
            el(
              'dd',
              {},
              el('ul', { className: 'points' }, ...points.map((point) => el('li', {}, point))),
            ),
          ],
    ),
  );
}
