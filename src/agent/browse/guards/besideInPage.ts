import type { ControlFacts, GuardWorld } from './pageFacts.ts';

/**
 * Collects what is beside the control that the last look found: many a button's words only say what it
 * does together with its neighbours. Runs in the page and can use nothing from outside.
 */
export function besideInPage(): Pick<
  ControlFacts,
  'around' | 'beside' | 'caption' | 'isAlone' | 'isNearSearch'
> {
  const { kelvoRead, kelvoFound } = globalThis as GuardWorld;
  if (!kelvoFound) return {};
  const { target, clickables } = kelvoFound;
  const control = clickables[0] ?? target;
  const { BUTTONS, MENUS, TEXTS, attribute, joined, textIn, textOf, nameOf, ...read } = kelvoRead!;
  const { captionOf, lineOf, parentOf } = read;
  /** A menu, a tab or a switch says nothing about the others in its line. */
  const COMMANDS = `:is(${BUTTONS}, [role=button], [role^=menuitem], [tabindex="0"], [onclick], a:is([role=button], [class*=btn i], [class*=button i], :not([href]), [href^="#"])):not(${MENUS}, [role=tab], [aria-expanded], [aria-pressed])`;
  /** No button says more. */
  const BUTTON_LENGTH = 40;
  const SEARCHES = /search|filter|such|cherch/i;
  /** What is inside one of these belongs together. */
  const BLOCKS =
    'article, section, li, tr, form, fieldset, [role=article], [role=group], [role=listitem]';
  /** These go on about something else. */
  const PAGES = 'body, nav, header, footer, [role=navigation], [role=banner], [role=toolbar]';
  /** No message of a bot says more. */
  const BLOCK_LENGTH = 600;
  const MAX_LEVELS = 5;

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
  const wordsAround = (): string => {
    let block: Element | null = null;
    let each = parentOf(control);
    for (let level = 0; each && level < MAX_LEVELS && !each.matches(PAGES); level += 1) {
      if ((each.textContent ?? '').length > BLOCK_LENGTH) break;
      block = each;
      const saysMore = textIn(each) !== textIn(control);
      each = saysMore && each.matches(BLOCKS) ? null : parentOf(each);
    }
    if (!block) return '';
    const words: string[] = [];
    const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const { parentElement, data } = walker.currentNode as Text;
      if (!parentElement?.closest(`${BUTTONS}, ${TEXTS}, [role=button], script, style`))
        words.push(data);
    }
    return words.join(' ').replace(/\s+/g, ' ').trim();
  };
  return {
    ...(isButton && {
      beside: lineOf(control, COMMANDS).map((each) =>
        /\p{L}/u.test(textIn(each)) ? textOf(each) : nameOf(each),
      ),
    }),
    ...(!lineOf(control, `${TEXTS}, ${BUTTONS}, select`).some(isInLine) && { isAlone: true }),
    around: wordsAround(),
    caption: captionOf(control),
    ...([control, ...lineOf(control, TEXTS)].some(searches) && { isNearSearch: true }),
  };
}
