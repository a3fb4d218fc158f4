/**
 * The second click of a double click is meant for what the first one hit. Without this, a double click
 * on Stop would also press the button that appears in its place.
 */
export function ignoreMisplacedClicks(): void {
  let first: Element | null | undefined;
  const judge = (event: MouseEvent): void => {
    const control = event.target instanceof Element ? event.target.closest('button, a') : null;
    if (event.detail < 2) first = control;
    else if (control && control !== first) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  addEventListener('click', judge, true);
}
