/**
 * The browser shows a link's address over the page while the pointer or the focus is on it. Those of
 * the window's own places mean nothing to anybody: a link gives its address up as it is touched, and
 * leads there all the same.
 */
export function hideOwnAddresses(): void {
  for (const touch of ['pointerover', 'focusin'] as const) addEventListener(touch, hide, true);
  addEventListener('click', follow);
  addEventListener('keydown', (event) => {
    if (event.key === 'Enter') follow(event);
  });
}

function hide({ target }: Event): void {
  const link = target instanceof Element && target.closest<HTMLAnchorElement>('a[href^="#"]');
  if (!link) return;
  // First, or it would lose the focus with its address.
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
