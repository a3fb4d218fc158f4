/**
 * Notes in the document whether the mouse was used last. The styles then show no frame around a heading
 * or a whole pane that only the program has focused, for screen readers and for the next Tab. The browser
 * would show one after any earlier key, even if that only typed a word.
 */
export function hideNeedlessFrames(): void {
  const { classList } = document.documentElement;
  addEventListener('pointerdown', () => classList.add('by-pointer'), true);
  addEventListener('keydown', ({ key }) => key === 'Tab' && classList.remove('by-pointer'), true);
}
