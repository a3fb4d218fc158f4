import { el } from './ui.ts';

/** Nobody scrolls exactly to the last pixel. */
const NEAR_PX = 40;

/**
 * Keeps the end of a growing list visible for a user who is reading there. While the pointer or the
 * keyboard focus is in the list, nothing moves, and a button says that there is more.
 */
export function followEnd(scroller: HTMLElement, list: HTMLElement, news: string): HTMLElement {
  const more = el('button', { type: 'button', className: 'button news', hidden: true }, news);
  let wantsEnd = true;
  let top = 0;
  /** If a list appears under a resting pointer, nobody is using it. */
  let hasPointer = false;
  const isAtEnd = (): boolean =>
    scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < NEAR_PX;
  const goToEnd = (): void => {
    scroller.scrollTop = scroller.scrollHeight;
    top = scroller.scrollTop;
    more.hidden = true;
  };
  const follow = (): void => {
    if (scroller.clientHeight === 0) return;
    const isUsed =
      (hasPointer && scroller.matches(':hover')) ||
      scroller.matches(':focus-visible, :has(:focus-visible)');
    if (wantsEnd && !isUsed) goToEnd();
    else more.hidden = isAtEnd();
  };

  scroller.addEventListener('scroll', () => {
    // The list may have grown since it scrolled to the end. Only scrolling back means that the user has
    // left it.
    if (isAtEnd()) wantsEnd = more.hidden = true;
    else if (scroller.scrollTop < top) wantsEnd = false;
    top = scroller.scrollTop;
  });
  scroller.addEventListener('pointermove', () => (hasPointer = true));
  scroller.addEventListener('pointerleave', () => (hasPointer = false));
  for (const event of ['pointerleave', 'focusout']) scroller.addEventListener(event, follow);
  more.addEventListener('click', () => {
    wantsEnd = true;
    goToEnd();
  });
  const growth = new ResizeObserver(follow);
  growth.observe(list);
  growth.observe(scroller);
  return more;
}
