/**
 * While the pointer or the focus is on a link, the browser shows its address on top of the page. The
 * addresses of the window's own places mean nothing to the user, so these links lose theirs when they
 * are touched, but still work.
 */
export function hideOwnAddresses(): void {
  for (const touch of ['pointerover', 'focusin'] as const) addEventListener(touch, hide, true);
  addEventListener('click', follow);
  addEventListener('keydown', (event) => {
    if (event.key === 'Enter') follow(event);
  });
}

/** Returns where a link leads, even if it has lost its address. */
export function addressOf(link: Element): string {
  const hidden = link instanceof HTMLElement ? link.dataset['place'] : undefined;
  return hidden ?? link.getAttribute('href') ?? '';
}

function hide({ target }: Event): void {
  const link = target instanceof Element && target.closest<HTMLAnchorElement>('a[href^="#"]');
  if (!link) return;
  // This must come first, because the link would lose the focus together with its address.
  link.tabIndex = 0;
  link.role = 'link';
  link.dataset['place'] = link.hash;
  link.removeAttribute('href');
}

function follow(event: Event): void {
  const { target, defaultPrevented } = event;
  const link =
    target instanceof Element && target.closest<HTMLElement>('a[data-place]:not([href])');
  if (link && !defaultPrevented) location.hash = link.dataset['place'] ?? '';
}
