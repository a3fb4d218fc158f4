import { el } from '../../src/ui/elements.ts';
import { dayOf } from './times.ts';

/** Returns a list with a heading for each day. The items must already be sorted by time. */
export function byDay<Item>(
  items: readonly Item[],
  timeOf: (item: Item) => number,
  draw: (item: Item) => HTMLElement,
  className = '',
): HTMLElement[] {
  const days = new Map<string, HTMLElement>();
  for (const item of items) {
    const day = dayOf(timeOf(item));
    const list = days.get(day) ?? el('ul', { className });
    list.append(draw(item));
    days.set(day, list);
  }
  return [...days].flatMap(([day, list]) => [el('h2', {}, day), list]);
}
