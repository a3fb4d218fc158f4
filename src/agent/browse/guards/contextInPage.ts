import type { ControlFacts, ControlName, GuardWorld } from './pageFacts.ts';

/**
 * Collects the facts around the element that the last look found. Runs in the page and can use nothing
 * from outside.
 */
export function contextInPage(way: 'press' | 'enter'): ControlFacts {
  const { kelvoRead, kelvoFound } = globalThis as GuardWorld;
  if (!kelvoFound) return {};
  const { target, submit, suggestion, clickables } = kelvoFound;
  const { TEXTS, BUTTONS, attribute, joined, textIn, textsBy, nameOf, textOf, closest, ...read } =
    kelvoRead!;
  /** Some of these open what is below them: the log of a build's step is named after its command. */
  const THINGS =
    '[role=tab], [role=treeitem], [role=row], [role=gridcell]:not([onclick]), summary, tr, td:not([onclick]), select, [aria-expanded], [data-toggle=collapse], [data-bs-toggle=collapse]';
  const MENUS =
    '[aria-haspopup]:not([aria-haspopup=false]), [popovertarget], [data-toggle=dropdown], [data-bs-toggle=dropdown]';
  const CHOICES =
    '[role=option], [type=checkbox], [type=radio], [role=checkbox], [role=radio], [role=menuitemcheckbox], [role=menuitemradio], [role=link], label';
  /** Anything inside these is part of their name, unless it is a button. */
  const PARTS = '[role=tab], [role=option], [role=treeitem]';
  /** Links that look like buttons, or whose clicks are handled by a script. */
  const SCRIPTED =
    '[role=button], [class*=btn i], [class*=button i], [data-action], [data-ajax], [data-remote], [data-confirm], [data-turbo-confirm]';
  const DRAGGABLE =
    '[draggable=true], [aria-roledescription*=sortable i], [aria-roledescription*=drag i]';
  const PROSE = 'p, pre, code, td, th, h1, h2, h3, h4, h5, h6, label, [contenteditable]';
  const ICON_PIXELS = 48;
  const DIALOGS =
    'dialog, [role=dialog], [role=alertdialog], [role=tooltip], [aria-modal=true], div[class*=modal i], div[class*=dialog i], div[class*=confirm i], div[id*=cookie i], div[class*=cookie i], div[class*=consent i]';
  const HEADINGS = 'h1, h2, h3, h4, h5, h6, legend, [role=heading]';
  const QUESTION_LENGTH = 500;

  const LINKS = 'a[*|href], area[href]';
  const nearest = closest(submit ?? target, `${LINKS}, button, input, label`);
  const control = ((nearest as HTMLLabelElement | undefined)?.control ?? nearest) as
    | (HTMLAnchorElement & HTMLInputElement)
    | undefined;
  /** It may also be around a button. */
  const link = closest(submit ?? target, LINKS);
  const isSubmit = way === 'enter' || ['submit', 'image'].includes(control?.type ?? '');
  const form = isSubmit ? control?.form : undefined;
  const to = form
    ? attribute(control!, 'formaction') || attribute(form, 'action')
    : link && (attribute(link, 'href') || attribute(link, 'xlink:href'));
  const address = to && URL.canParse(to, target.baseURI) ? new URL(to, target.baseURI).href : '';

  const methodOf = (): string => {
    const asking = closest(
      target,
      '[hx-delete], [hx-put], [hx-patch], [data-method], [data-turbo-method]',
    );
    const verb = ['delete', 'put', 'patch'].find((each) => asking?.hasAttribute(`hx-${each}`));
    const hidden = form?.querySelector<HTMLInputElement>('input[name=_method]')?.value;
    const declared =
      asking && (attribute(asking, 'data-method') || attribute(asking, 'data-turbo-method'));
    return verb ?? (declared || (hidden ?? ''));
  };
  const method = methodOf();
  const posts =
    form !== undefined &&
    form !== null &&
    (attribute(control!, 'formmethod') || attribute(form, 'method')).toLowerCase() === 'post';

  const questionOf = (): string => {
    const dialog = closest(target, DIALOGS);
    if (!dialog) return '';
    // Reading all of a long page would take too much time.
    const asksOnly =
      !dialog.querySelector(`${TEXTS}, select, table`) &&
      (dialog.textContent ?? '').length <= QUESTION_LENGTH;
    const text = textIn(asksOnly ? dialog : dialog.querySelector(HEADINGS));
    const buttons = asksOnly ? dialog.querySelectorAll(`${BUTTONS}, [role=button]`) : [];
    const asked = Array.from(buttons).reduce((rest, each) => rest.replace(textIn(each), ''), text);
    return joined(nameOf(dialog), asked.trim());
  };

  /** Returns whether the element is a column's title, which says what is below it. */
  const isColumnTitle = (element: Element): boolean => {
    const heading = closest(element, 'th, [role=columnheader]');
    return heading !== undefined && textIn(heading) === textIn(element);
  };
  /** Returns whether the element only leads to another page, or to another place in the app. */
  const onlyNavigates = (element: Element): boolean => {
    if (element.matches(SCRIPTED)) return false;
    const [page, place = ''] = address.split('#');
    const { URL: here } = element.ownerDocument;
    const isElsewhere =
      page !== here.split('#')[0] ||
      place.includes('/') ||
      element.ownerDocument.getElementById(place) !== null;
    const isLink = element === control && element === link;
    return isLink && !form && address !== '' && !method && isElsewhere;
  };
  const hasWords = (text: string): boolean => /[\p{L}\d]/u.test(text);
  const kindOf = (element: Element): 'command' | 'menu' | 'thing' | 'title' => {
    if (element.matches(MENUS) && !element.matches('select')) return 'menu';
    if (element.matches(THINGS) || closest(element, '[aria-sort]')) return 'thing';
    if (element.matches(CHOICES) || isColumnTitle(element) || onlyNavigates(element))
      return 'title';
    if (element.matches(`${BUTTONS}, [role=button], [role^=menuitem]`)) return 'command';
    if (closest(element, PARTS)) return closest(element, '[role=option]') ? 'title' : 'thing';
    // A card has its own buttons.
    return element.querySelector(`${BUTTONS}, a`) ? 'thing' : 'command';
  };
  const namesOf = (element: Element): ControlName[] => {
    // The title of a card may well begin like an order.
    if (element.matches(DRAGGABLE)) return [{ words: '', says: 'thing' }];
    const pressed = (element as HTMLLabelElement).control;
    if (pressed?.matches(`${BUTTONS}, [type=button], [type=file]`)) {
      return [{ words: joined(nameOf(pressed), textOf(pressed)), says: 'command' }];
    }
    const says = kindOf(element);
    const hint = attribute(element, 'title');
    const label =
      attribute(element, 'aria-label') ||
      textsBy(element, 'aria-labelledby') ||
      attribute(element, 'alt');
    const text = textOf(element);
    const names = [label, label.toLowerCase().includes(text.toLowerCase()) ? '' : text];
    if (names.some(hasWords)) {
      const shown = names.filter(Boolean).map((words) => ({ words, says }));
      return hint ? [...shown, { words: hint, says: says === 'thing' ? says : 'title' }] : shown;
    }
    if (hasWords(hint)) return [{ words: hint, says }];
    const inside = says === 'command' && read.wordsInside(element);
    if (inside) return [{ words: inside, says }];
    const code = joined(...names, read.codeNameOf(element));
    return [{ words: code, says: says === 'command' ? 'icon' : 'code' }];
  };

  /** Scripts also take plain elements for buttons, and nothing in the page says so. */
  const isSmall = (element: Element): boolean => {
    const { width, height } = element.getBoundingClientRect();
    return width <= ICON_PIXELS && height <= ICON_PIXELS;
  };
  const mayBePressed = (element: Element): boolean => {
    if (closest(element, PROSE)) return false;
    const text = textIn(element);
    if (text === '') return element.matches('svg, svg *, i, img') && isSmall(element);
    return (
      element.childElementCount === 0 && !/\d/.test(text) && element.matches('div, span, i, b, li')
    );
  };
  const namesAround = (): ControlName[] => {
    // What is typed into a field isn't its name.
    if (target.matches(TEXTS)) return [{ words: '', says: 'thing' }];
    const [first] = clickables;
    if (!first && way === 'enter') {
      return [{ words: joined(nameOf(target), textOf(target)), says: 'command' }];
    }
    if (!first) return mayBePressed(target) ? namesOf(target) : [];
    const names = clickables.flatMap(namesOf);
    // A row may have buttons that look like its text.
    const isInRow = first.matches('tr, [role=row]') && target.matches('span, div, i, b');
    return isInRow ? [...names, { words: textOf(target), says: 'title' }] : names;
  };
  const names = namesAround();
  const chosen = way === 'enter' ? (suggestion ?? submit) : undefined;
  const question = questionOf();
  return {
    ...(address && { address }),
    ...(method && { method }),
    ...(posts && { posts }),
    ...(question && { question }),
    ...(names.length > 0 && { names }),
    ...(chosen && { pressed: namesOf(chosen) }),
  };
}
