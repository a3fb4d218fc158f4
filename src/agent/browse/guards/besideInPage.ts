import type { ControlFacts, GuardWorld } from './pageFacts.ts';

/**
 * Collects what is beside the control that the last look found: many a button's words only say what it
 * does together with its neighbours. Runs in the page and can use nothing from outside.
 */
export function besideInPage(): Pick<
  ControlFacts,
  'around' | 'beside' | 'caption' | 'isAlone' | 'isNearQuery' | 'isNearSearch'
> {
  const { kelvoRead, kelvoFound } = globalThis as GuardWorld;
  if (!kelvoFound) return {};
  const { target, clickables } = kelvoFound;
  const control = clickables[0] ?? target;
  const { BUTTONS, MENUS, TEXTS, attribute, joined, textIn, textOf, nameOf, ...read } = kelvoRead!;
  const { captionOf, closest, lineOf, parentOf } = read;
  /** A menu, a tab or a switch says nothing about the others in its line. */
  const COMMANDS = `:is(${BUTTONS}, [role=button], [role^=menuitem], [tabindex="0"], [onclick], a:is([role=button], [class*=btn i], [class*=button i], :not([href]), [href^="#"])):not(${MENUS}, [role=tab], [aria-expanded], [aria-pressed])`;
  /** No button says more. */
  const BUTTON_LENGTH = 40;
  const SEARCHES = /search|filter|such|cherch/i;
  const POLLS = '[class*=poll i], [class*=survey i], [class*=vote i], [class*=voting i]';
  const FIELDS = `${BUTTONS}, ${TEXTS}, select, [role=button]`;
  /** What bots and polls say is longer than a time or a number of votes, and shorter than a page. */
  const [MIN_MESSAGE, MAX_MESSAGE] = [25, 600];
  const MAX_LEVELS = 6;

  const searches = (field: Element): boolean =>
    SEARCHES.test(
      joined(
        nameOf(field),
        ...['type', 'placeholder', 'name', 'class'].map((each) => attribute(field, each)),
      ),
    );
  /** A database's console may also have a query that writes. Some editors show it beside their field. */
  const WRITES =
    /\b(?:alter|begin|call|create|delete|do|drop|exec(?:ute)?|grant|insert|merge|remove|replace|reset|revoke|set|truncate|update|upsert)/i;
  const asksOnly = (field: Element): boolean => {
    const editor = closest(field, '[class*=editor i], [class*=query i]') ?? field.parentElement;
    const written = joined((field as HTMLInputElement).value, editor?.textContent ?? '');
    return /query|abfrage|requête/i.test(nameOf(field)) && !WRITES.test(written);
  };
  // A row of a list says nothing about the other rows.
  const isButton = textIn(control).length <= BUTTON_LENGTH;
  const { top, bottom } = control.getBoundingClientRect();
  const isInLine = (each: Element): boolean => {
    const box = each.getBoundingClientRect();
    return box.top < bottom && box.bottom > top && box.width > 0;
  };
  const isPage = (block: Element): boolean =>
    block.matches('body, nav, [role=navigation], [role=toolbar]') ||
    (block.textContent ?? '').length > MAX_MESSAGE;
  /** Returns the words of the nearest block that says something, apart from its controls. */
  const wordsAround = (): string => {
    const wordsIn = (block: Element): string => {
      // A button may apply what is chosen there.
      const words = Array.from(block.querySelectorAll('select'), textOf);
      const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
      while (walker.nextNode()) {
        const { parentElement, data } = walker.currentNode as Text;
        if (!parentElement?.closest(`${FIELDS}, script, style`)) words.push(data.trim());
      }
      return joined(...words);
    };
    let words = '';
    let block = parentOf(control);
    for (let level = 0; block && !isPage(block) && level < MAX_LEVELS; level += 1) {
      words = wordsIn(block);
      block = words.length < MIN_MESSAGE ? parentOf(block) : null;
    }
    return joined(words, closest(control, POLLS) ? 'poll' : '');
  };
  /**
   * Where a page takes plain elements for buttons, the others have the same class. In a column, they are a
   * list.
   */
  const buttonsBeside = (): Element[] => {
    const [name] = control.classList;
    return control.matches(`${COMMANDS}, label`) || name === undefined
      ? lineOf(control, COMMANDS)
      : lineOf(control, `${control.localName}.${CSS.escape(name)}`).filter(isInLine);
  };
  return {
    ...(isButton && {
      beside: buttonsBeside().map((each) =>
        /\p{L}/u.test(textIn(each)) ? textOf(each) : nameOf(each) || textOf(each),
      ),
    }),
    ...(!lineOf(control, `${TEXTS}, ${BUTTONS}, select`).some(isInLine) && { isAlone: true }),
    around: wordsAround(),
    caption: captionOf(control),
    ...(lineOf(control, TEXTS).some(asksOnly) && { isNearQuery: true }),
    ...([control, ...lineOf(control, TEXTS)].some(searches) && { isNearSearch: true }),
  };
}
