/** Safari ends a composition before it reports the key, which then only has this code. */
const KEY_OF_COMPOSITION = 229;

/**
 * Makes Enter send what was typed in a field of several lines, and Shift+Enter start a new line. The
 * Enter that ends the composition of a Japanese or Chinese word does neither.
 */
export function sendOnEnter(field: HTMLTextAreaElement): void {
  field.enterKeyHint = 'send';
  field.addEventListener('keydown', (event) => {
    const isComposing = event.isComposing || event.keyCode === KEY_OF_COMPOSITION;
    if (event.key !== 'Enter' || event.shiftKey || isComposing) return;
    event.preventDefault();
    field.form?.requestSubmit();
  });
}
