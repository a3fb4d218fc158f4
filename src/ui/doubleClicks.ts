/**
 * The second click of a double click is meant for what the first one hit. Without this, a double click
 * on Stop would also press the button that appears in its place, and one on "Start listening" would
 * select the text that does. A link that opens a window would open two.
 */
export function ignoreMisplacedClicks(): void {
  let first: Element | null | undefined;
  const controlOf = ({ target }: Event): Element | null =>
    target instanceof Element ? target.closest('button, a') : null;
  const judge = (event: MouseEvent): void => {
    const control = controlOf(event);
    if (event.detail < 2) first = control;
    else if (control && (control !== first || control.matches('[target=_blank]'))) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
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
