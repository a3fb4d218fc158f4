import { isFromRight } from './writingDirection.ts';

export type Child = Node | string | undefined | false;

const present = (children: readonly Child[]): (Node | string)[] =>
  children.filter((child) => child !== undefined && child !== false);

/** Returns an element with these properties and children. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  fill(element, ...children);
  return element;
}

export const quiet = (...children: Child[]): HTMLElement =>
  el('p', { className: 'quiet' }, ...children);

/** Returns one of a few choices, with a short description. */
export const choice = (input: HTMLInputElement, label: string, hint: string): HTMLElement =>
  el('label', {}, input, el('strong', {}, label), el('span', { className: 'quiet' }, hint));

/** Replaces the content of an element. If that is a line of text, the element takes its direction. */
export function fill(element: HTMLElement, ...children: Child[]): void {
  element.replaceChildren(...present(children));
  const hasWords = children.some((child) => typeof child === 'string');
  const line = hasWords ? element.textContent : '';
  if (!line.includes('\n') && isFromRight(line)) element.dir = 'rtl';
  else element.removeAttribute('dir');
}

/**
 * Replaces content that the user may be at. If what has the focus disappears, the keyboard continues
 * from the heading above.
 */
export function renew(element: HTMLElement, ...children: Child[]): void {
  const focused = document.activeElement as HTMLElement;
  const isHere = element.contains(focused);
  fill(element, ...children);
  if (!isHere || document.activeElement === focused) return;
  const heading = element
    .closest('section, article')
    ?.querySelector<HTMLElement>('h2 > a, h2:not(:has(a))');
  const next = focused.isConnected ? focused : (heading ?? element);
  // This lets a heading have the focus, and changes nothing for a link.
  if (next.tabIndex < 0) next.tabIndex = -1;
  next.focus({ preventScroll: true });
}

/**
 * The focused element may be gone. The keyboard then continues from this place. Nothing scrolls, because
 * the user may be reading elsewhere by now.
 */
export function refocus(place: HTMLElement): void {
  const { activeElement } = document;
  if (activeElement !== document.body && activeElement?.checkVisibility()) return;
  place.focus({ preventScroll: true });
}

/** Returns whether part of the element is in the window. */
export function isInView(element: Element | null): boolean {
  if (!element) return false;
  const { top, bottom } = element.getBoundingClientRect();
  return top < innerHeight && bottom > 0;
}
