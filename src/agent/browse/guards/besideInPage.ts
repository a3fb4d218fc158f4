import type { ControlFacts, GuardWorld } from './pageFacts.ts';

/**
 * Collects what is beside the control that the last look found: many a button's words only say what it
 * does together with its neighbours. Runs in the page and can use nothing from outside.
 */
export function besideInPage(): Pick<
  ControlFacts,
  'beside' | 'caption' | 'isAlone' | 'isNearSearch'
> {
  const { kelvoRead, kelvoFound } = globalThis as GuardWorld;
  if (!kelvoFound) return {};
  const { target, clickables } = kelvoFound;
  const control = clickables[0] ?? target;
  const { BUTTONS, MENUS, TEXTS, attribute, joined, textIn, textOf, nameOf, captionOf, lineOf } =
    kelvoRead!;
  /** A menu, a tab or a switch says nothing about the others in its line. */
  const COMMANDS = `:is(${BUTTONS}, [role=button], [role^=menuitem], [tabindex="0"], [onclick], a:is([role=button], [class*=btn i], [class*=button i], :not([href]), [href^="#"])):not(${MENUS}, [role=tab], [aria-expanded], [aria-pressed])`;
  /** No button says more. */
  const BUTTON_LENGTH = 40;
  const SEARCHES = /search|filter|such|cherch/i;

  const searches = (field: Element): boolean =>
    SEARCHES.test(
      joined(
        nameOf(field),
        ...['type', 'placeholder', 'name', 'class'].map((each) => attribute(field, each)),
      ),
    );
  // A row of a list says nothing about the other rows.
  const isButton = textIn(control).length <= BUTTON_LENGTH;
  const { top, bottom } = control.getBoundingClientRect();
  const isInLine = (each: Element): boolean => {
    const box = each.getBoundingClientRect();
    return box.top < bottom && box.bottom > top && box.width > 0;
  };
  return {
    ...(isButton && {
      beside: lineOf(control, COMMANDS).map((each) =>
        /\p{L}/u.test(textIn(each)) ? textOf(each) : nameOf(each),
      ),
    }),
    ...(!lineOf(control, `${TEXTS}, ${BUTTONS}, select`).some(isInLine) && { isAlone: true }),
    caption: captionOf(control),
    ...([control, ...lineOf(control, TEXTS)].some(searches) && { isNearSearch: true }),
  };
}
