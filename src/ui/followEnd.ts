import { el } from './elements.ts';

/** Nobody scrolls exactly to the last pixel. */
const NEAR_PX = 40;

interface Following {
  /** This entry's beginning stays visible, even if it is taller than the scroller. */
  readonly newest?: () => Element | null;
  /**
   * While the pointer or the keyboard focus is in the list, nothing moves, and a button with this text
   * says that there is more. Without it, the list always moves.
   */
  readonly news?: string;
}

/** Keeps the end of a growing list visible for a user who is reading there. */
export function followEnd(
  scroller: HTMLElement,
  list: HTMLElement,
  { newest = () => null, news }: Following = {},
): { readonly more: HTMLElement; goToEnd(): void } {
  const more = el('button', { type: 'button', className: 'button news', hidden: true }, news);
  let wantsEnd = true;
  let top = 0;
  let size = '';
  /** If a list appears under a resting pointer, nobody is using it. */
  let hasPointer = false;
  /** A click moves the focus, too, but then it only counts whether the user has scrolled back. */
  let hasKeyboard = false;
  const sizeNow = (): string => `${scroller.clientWidth} ${scroller.clientHeight}`;
  const endTop = (): number => {
    const { scrollTop, scrollHeight, clientHeight } = scroller;
    const end = scrollHeight - clientHeight;
    const entry = newest();
    if (!entry) return end;
    const below = entry.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    return Math.min(end, scrollTop + below);
  };
  const isAtEnd = (): boolean => endTop() - scroller.scrollTop < NEAR_PX;
  const goToEnd = (): void => {
    wantsEnd = true;
    scroller.scrollTop = endTop();
    top = scroller.scrollTop;
    more.hidden = true;
  };
  const follow = (): void => {
    size = sizeNow();
    top = scroller.scrollTop;
    if (!list.checkVisibility()) return;
    wantsEnd ||= isAtEnd();
    const isUsed =
      news !== undefined &&
      ((hasPointer && scroller.matches(':hover')) ||
        (hasKeyboard && scroller.matches(':focus-within')));
    if (wantsEnd && !isUsed) goToEnd();
    else more.hidden = isAtEnd();
  };

  scroller.addEventListener('scroll', () => {
    // Zooming moves the list, too, before it is followed at its new size.
    if (sizeNow() !== size) return;
    // The list may have grown since it scrolled to the end. Only scrolling back means that the user has
    // left it.
    if (isAtEnd()) wantsEnd = more.hidden = true;
    else if (scroller.scrollTop < top) wantsEnd = false;
    top = scroller.scrollTop;
  });
  scroller.addEventListener('pointermove', () => (hasPointer = true));
  scroller.addEventListener('pointerleave', () => (hasPointer = false));
  // Any key that is pressed later would make the browser show the focus.
  scroller.addEventListener('focusin', ({ target }) => {
    hasKeyboard = (target as Element).matches(':focus-visible');
  });
  for (const event of ['pointerleave', 'focusout']) scroller.addEventListener(event, follow);
  more.addEventListener('click', goToEnd);
  const growth = new ResizeObserver(follow);
  growth.observe(list);
  growth.observe(scroller);
  return { more, goToEnd };
}
