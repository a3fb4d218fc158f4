import type { ControlFacts, ControlName, GuardWorld, PageWords } from './pageFacts.ts';

/**
 * Collects the facts around the element that the last look found. Runs in the page and can use nothing
 * from outside.
 */
export function contextInPage(way: 'press' | 'enter'): ControlFacts & Partial<PageWords> {
  const { kelvoRead, kelvoFound } = globalThis as GuardWorld;
  if (!kelvoFound) return {};
  const { target, submit, suggestion, clickables } = kelvoFound;
  const {
    TEXTS,
    BUTTONS,
    MENUS,
    attribute,
    joined,
    textIn,
    textsBy,
    nameOf,
    textOf,
    closest,
    ...read
  } = kelvoRead!;
  /** These only show something, whatever their words: a build's step is named after its command. */
  const VIEWS =
    '[role=tab], [role=treeitem], [role=row], tr, th, [role=columnheader], summary, select, [aria-sort], [aria-sort] *, [aria-expanded], [data-toggle=collapse], [data-bs-toggle=collapse]';
  /** These change something, whatever their words. */
  const STATES = '[role=switch], [switch], [aria-pressed]';
  const CHOICES =
    '[role=option], [type=checkbox], [type=radio], [role=checkbox], [role=radio], [role=menuitemcheckbox], [role=menuitemradio], label';
  /** Anything inside these is part of their name, unless it is a button. */
  const PARTS = '[role=tab], [role=option], [role=treeitem]';
  /** Links that look like buttons, or whose clicks are handled by a script. */
  const SCRIPTED =
    '[role=button], [class*=btn i], [class*=button i], [onclick*="return false"], [onclick*=preventDefault], [data-action], [data-ajax], [data-remote], [data-confirm], [data-turbo-confirm]';
  const DRAGGABLE =
    '[draggable=true], [aria-roledescription*=sortable i], [aria-roledescription*=drag i]';
  const PROSE =
    'p, pre, code, td, th, [role=gridcell], [role=cell], h1, h2, h3, h4, h5, h6, label, [contenteditable]';
  /** Signs of votes, of what is done, and of loading the page again. */
  const SIGNS = /[☆★⭐♡♥❤👍👎☐☑☒⟳↻🔄]/u;
  const ICON_PIXELS = 48;
  const DIALOGS =
    'dialog, [role=dialog], [role=alertdialog], [role=tooltip], [aria-modal=true], div[class*=modal i], div[class*=dialog i], div[class*=confirm i], div[id*=cookie i], div[class*=cookie i], div[class*=consent i]';
  /** Columns with what the rows are called. */
  const TITLES =
    /^(?:issue |ticket )?(?:name|subject|summary|title|betreff|titel|zusammenfassung|nom|objet|résumé|sujet|titre)(?!\p{L})/iu;
  const HEADINGS = 'h1, h2, h3, h4, h5, h6, legend, [role=heading]';
  const QUESTION_LENGTH = 500;
  /** Enough to tell the page's language. */
  const SAMPLE_LENGTH = 3_000;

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
  const postsIn = (posting: HTMLFormElement): ControlFacts['posts'] => {
    const verb = attribute(control!, 'formmethod') || attribute(posting, 'method');
    if (verb.toLowerCase() !== 'post') return undefined;
    return posting.querySelector('[name*=ViewState i]') ? 'page' : 'form';
  };
  const posts = form ? postsIn(form) : undefined;

  const dialog = closest(target, DIALOGS);
  const hasFields = dialog?.querySelector(`${TEXTS}, select`) != null;
  const questionOf = (): string => {
    if (!dialog) return '';
    // Reading all of a long page would take too much time.
    const asksOnly =
      !hasFields &&
      !dialog.querySelector('table') &&
      (dialog.textContent ?? '').length <= QUESTION_LENGTH;
    const text = textIn(asksOnly ? dialog : dialog.querySelector(HEADINGS));
    const buttons = asksOnly ? dialog.querySelectorAll(`${BUTTONS}, [role=button]`) : [];
    const asked = Array.from(buttons).reduce((rest, each) => rest.replace(textIn(each), ''), text);
    return joined(nameOf(dialog), asked.trim());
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
    return isLink && !form && /^https?:/.test(address) && !method && isElsewhere;
  };
  /** Returns whether the element is the title of a table's row, which may well be an order. */
  const isRowTitle = (element: Element): boolean => {
    const cell = closest(element, 'td, [role=gridcell], [role=cell]');
    const row = cell && closest(cell, 'tr, [role=row]');
    const table = row && closest(row, 'table, [role=grid], [role=treegrid], [role=table]');
    if (!table || element.matches(`${BUTTONS}, [role=button]`)) return false;
    const at = Array.from(row.children).indexOf(cell);
    const heading = table.querySelector('tr, [role=row]')?.children[at];
    return (
      textIn(element) !== '' &&
      textIn(cell).startsWith(textIn(element)) &&
      heading?.matches('th, [role=columnheader]') === true &&
      TITLES.test(textIn(heading))
    );
  };
  /** Returns whether it shows a record's number in a line of its own, below a title that may be an order. */
  const isCard = (element: Element): boolean =>
    ((element as HTMLElement).innerText ?? '')
      .split('\n')
      .some(
        (line, _, lines) => lines.length > 1 && /^(?:[A-Z][A-Z\d]+-|[#!])\d+$/.test(line.trim()),
      );
  const hasWords = (text: string): boolean => /\p{L}|^[#(€$£\d][\d\s.,:/–%)-]*$/u.test(text);
  const kindOf = (element: Element): ControlName['says'] => {
    if (element.matches(STATES)) return 'state';
    if (element.matches(MENUS) && !element.matches('select')) return 'menu';
    // A heading unfolds the section below it.
    if (element.matches(`${VIEWS}, ${HEADINGS}`)) return 'view';
    // What a menu of pages leads to may well be called "Deploy".
    if (onlyNavigates(element)) return closest(element, 'nav, [role=navigation]') ? 'view' : 'link';
    if (isRowTitle(element) || isCard(element) || read.isRecord(element)) return 'view';
    if (element.matches(CHOICES) || element.querySelector('[type=checkbox], [type=radio]')) {
      return 'choice';
    }
    if (element === link && /#\w{2,}$/.test(address)) return 'place';
    if (element.matches(`${BUTTONS}, [role=button], [role^=menuitem]`)) return 'command';
    if (closest(element, PARTS)) return closest(element, '[role=option]') ? 'choice' : 'view';
    // A card has its own buttons, and a headline more words than a button.
    const isTitle =
      element.querySelector(`${BUTTONS}, a`) ||
      (textIn(element).match(/\p{L}+/gu) ?? []).length > 6;
    return isTitle ? 'view' : 'command';
  };
  const namesOf = (element: Element): ControlName[] => {
    // The title of a card may well begin like an order.
    if (element.matches(DRAGGABLE)) return [{ words: '', says: 'view' }];
    const pressed = (element as HTMLLabelElement).control;
    if (pressed?.matches(`:is(${BUTTONS}, [type=file]):not(${STATES})`)) {
      return [{ words: joined(nameOf(pressed), textOf(pressed)), says: 'command' }];
    }
    const says = kindOf(element);
    const hint = attribute(element, 'title');
    const label =
      attribute(element, 'aria-label') ||
      textsBy(element, 'aria-labelledby') ||
      attribute(element, 'alt');
    const text = textOf(element);
    // A star says more than its label "Not yet".
    const sign = SIGNS.test(text) && !hasWords(text) ? `${text} ` : '';
    const names = [label, label.toLowerCase().includes(text.toLowerCase()) ? '' : text, hint];
    if (names.some(hasWords)) {
      return names.filter(hasWords).map((words) => ({ words: sign + words, says }));
    }
    const inside = says === 'command' && read.wordsInside(element);
    // "close-circle" names an icon, and "Close the panel" what it does.
    if (inside)
      return [{ words: inside, says: /^[a-z]+(?:-[a-z]+)+$/.test(inside) ? 'icon' : says }];
    const code = joined(...names, read.codeNameOf(element));
    const drawing = element.localName === 'rect' && (element as SVGElement).ownerSVGElement;
    // A chart's bar. Icons are small.
    if (code === '' && drawing && !isSmall(drawing)) return [{ words: '', says: 'view' }];
    return [{ words: code, says: says === 'link' ? 'code' : says === 'command' ? 'icon' : says }];
  };

  /** Scripts also take plain elements for buttons, and nothing in the page says so. */
  const isSmall = (element: Element): boolean => {
    const { width, height } = element.getBoundingClientRect();
    return width <= ICON_PIXELS && height <= ICON_PIXELS;
  };
  const mayBePressed = (element: Element): boolean => {
    const isOwnElement = element.localName.includes('-');
    if (closest(element, PROSE) && !isOwnElement) return false;
    const text = textIn(element);
    if (text === '') return element.matches('svg, svg *, i, img') && isSmall(element);
    return (
      element.childElementCount === 0 && (isOwnElement || element.matches('div, span, i, b, li'))
    );
  };
  /** Returns whether the target is in the frame of a field. */
  const isInField = (): boolean => {
    const field = closest(target, `:has(${TEXTS})`)?.querySelector(TEXTS);
    return (
      field != null &&
      read.layerOf(target) === read.layerOf(field) &&
      read.widgetOf(field).contains(target)
    );
  };
  /**
   * Returns whether there is nothing to read, apart from what lies on it. In a calendar, a click there
   * creates an event.
   */
  const isEmptyPlace = (element: Element): boolean =>
    element.matches('div, td') &&
    nameOf(element) === '' &&
    Array.from(element.childNodes).every(isNothing) &&
    !isInField() &&
    // What covers the whole page closes a menu.
    element.clientWidth < document.documentElement.clientWidth;
  const isNothing = (part: Node): boolean => {
    if (part.nodeType !== Node.ELEMENT_NODE) return (part.textContent ?? '').trim() === '';
    const element = part as Element;
    const isOnTop = getComputedStyle(element).position === 'absolute';
    const SHOWN = `img, svg, canvas, ${TEXTS}`;
    return (
      isOnTop ||
      (textIn(element) === '' && !element.matches(SHOWN) && !element.querySelector(SHOWN))
    );
  };
  const namesAround = (): ControlName[] => {
    // What is typed or chosen in a field isn't its name.
    if (target.matches(`${TEXTS}, select`)) return [{ words: '', says: 'view' }];
    const [first] = clickables;
    if (!first && way === 'enter') {
      if (suggestion) return [];
      return [{ words: joined(nameOf(target), textOf(target)), says: 'command' }];
    }
    if (!first && isEmptyPlace(target)) return [{ words: '', says: 'command' }];
    if (!first) {
      // A field's text is its value. A cross there empties it.
      const isShown = /\p{L}/u.test(textIn(target)) && isInField();
      return mayBePressed(target) && !isShown ? namesOf(target) : [];
    }
    // A list of links may call them options, and a plain frame around a control is no other one.
    const pressed = clickables.filter(
      (each) =>
        each === first ||
        (each.matches(`${BUTTONS}, a, label, [role], [onclick]`)
          ? !(onlyNavigates(first) && each.matches('[role=option]'))
          : textIn(each) !== textIn(first)),
    );
    const names = pressed.flatMap(namesOf);
    // A row may have buttons that look like its text.
    const isInRow = first.matches('tr, [role=row]') && target.matches('span, div, i, b');
    return isInRow && !isRowTitle(target)
      ? [...names, { words: textOf(target), says: 'place' }]
      : names;
  };
  /** Returns the page's first words, from the target's shadow root outwards. */
  const textAround = (): string => {
    let text = '';
    let root: Node | undefined = target.getRootNode();
    while (root) {
      const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
      while (text.length < SAMPLE_LENGTH && walker.nextNode()) {
        const { parentElement, data } = walker.currentNode as Text;
        if (!parentElement?.matches('script, style, noscript, pre, code'))
          text += ` ${data.trim()}`;
      }
      root = (root as Partial<ShadowRoot>).host?.getRootNode();
    }
    return text.replace(/\s+/g, ' ').slice(0, SAMPLE_LENGTH);
  };
  const spoken = closest(target, '[lang]');

  const names = namesAround();
  const chosen = way === 'enter' ? (suggestion ?? submit) : undefined;
  const question = questionOf();
  const [pressed] = clickables;
  /** Words that don't fit in are only there for screen readers. */
  const isIcon =
    pressed &&
    (!hasWords(textIn(pressed)) ||
      pressed.getBoundingClientRect().width < 4 * textIn(pressed).length);
  return {
    ...(address && { address, page: target.ownerDocument.URL }),
    ...(method && { method }),
    ...(posts && { posts }),
    ...(question && { question }),
    ...(isIcon && { icon: read.codeNameOf(pressed) }),
    ...(names.length > 0 && { names }),
    ...(chosen && { pressed: namesOf(chosen) }),
    text: textAround(),
    lang: spoken ? attribute(spoken, 'lang') : '',
  };
}
