/**
 * A double click counts as a single one, on what the first click hit. Otherwise, one on a link would
 * open two windows, one on Stop would also press the button that appears in its place, and one on "Start
 * listening" would select the text that does.
 */
export function ignoreMisplacedClicks(): void {
  let first: Element | null | undefined;
  const controlOf = ({ target }: Event): Element | null =>
    target instanceof Element ? target.closest('button, a') : null;
  /** Not if it was unavailable. Then the next click may be the first that does something. */
  let hasPressed = false;
  const judge = (event: MouseEvent): void => {
    const control = controlOf(event);
    if (event.detail < 2) first = control;
    else if (control && (control !== first || hasPressed)) {
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    hasPressed = control?.ariaDisabled !== 'true';
  };
  addEventListener('click', judge, true);
  addEventListener(
    'mousedown',
    (event) => {
      if (event.detail > 1 && first && controlOf(event) !== first) event.preventDefault();
    },
    true,
  );
}
