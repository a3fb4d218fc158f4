import type {
  ControlFacts,
  ControlName,
  ElementAtPoint,
  Field,
  FocusedElementInfo,
  GuardWorld,
} from './pageFacts.ts';

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Look extends ElementAtPoint, FocusedElementInfo {
  /** Some of the page's text and the language that the page states, which tell what it is in. */
  readonly text: string;
  readonly lang: string;
}

/**
 * Finds what a click at that point would reach, or without a point what the next key would reach, and
 * collects the facts by which it is judged. Returns null if nothing has the focus. The point is in
 * pixels of the viewport. Runs in the page and can use nothing from outside.
 */
export function lookInPage(point: Point | null): Look | null {
  const PRESSED = '[type=submit], [type=image], [type=button], [type=reset]';
  const BUTTONS = `button, input:is(${PRESSED}), [role=button]`;
  const TEXTS = `textarea, input:not(${PRESSED}, [type=checkbox], [type=radio], [type=range], [type=color], [type=file], [type=hidden]), [contenteditable=""], [contenteditable=true]`;
  const TICKS = 'input[type=checkbox]:not([role=switch], [switch]), [role$=checkbox]';
  const OPTIONS =
    '[role=option], div[class*=css-][class$="-option"], [class*=select i][class$=option i], [class*="select-option "]';
  const CHOICES = `${TICKS}, input[type=radio], [role$=radio], ${OPTIONS}, [aria-pressed], button:is([aria-current=true], [aria-current=false]), [role=switch], [switch], input[type=range], [role=slider], span:has(> span > [role=slider]), [role=spinbutton], [class*=slider], [class*=Slider]`;
  const MENUS =
    '[aria-haspopup]:not([aria-haspopup=false]), [popovertarget], [data-toggle=dropdown], [data-bs-toggle=dropdown], [class~=dropdown] > :first-child';
  /** Some libraries' selects have no role. */
  const FIELDS = `${TEXTS}, select, [role=combobox], [aria-haspopup=listbox], [class*=select i] > [tabindex="0"]:not(button, a, [role])`;
  const VIEWS =
    '[role=tab], [class$=tab i], [class*="tab " i], [class*=tabs][class*=item], [role=treeitem], [role=row], tr, th, [role=columnheader], summary, [aria-sort], [aria-sort] *, [aria-expanded], [data-toggle=collapse], [data-bs-toggle=collapse], [draggable=true], [aria-roledescription*=sortable i], [aria-roledescription*=drag i]';
  const CLICKABLES = `${BUTTONS}, a, area, summary, label, [role=link], [role^=menuitem], [role=tab], [role=treeitem], ${CHOICES}`;
  /** Pages also use plain elements as buttons. */
  const HANDLERS = '[onclick], [data-action], [ng-click], [jsaction*=click], [hx-get], [hx-post]';
  const DIALOGS =
    'dialog, [role=dialog], [role=alertdialog], [aria-modal=true], [class*=modal i], [class*=drawer i]:not([class*=nav i]), [id*=cookie i], [class*=cookie i]';
  const HEADINGS = 'h1, h2, h3, h4, h5, h6, legend, [role=heading]';
  /** What belongs to one record, in which every value is the record's own. */
  const RECORDS = `tr:not(:has(th)), [role=row]:not(:has([role=columnheader])), dl, ${DIALOGS}, [class*=description i], [class*=detail i], [class*=propert i]`;
  const LISTS = 'table, ul, ol, pre, [role$=grid], [role=table], [role=list], [role=feed]';
  const ICONS = 'i, [class*=icon i], [class*=symbol i], [aria-hidden=true]';
  const [SHORT, MAX_TEXT, ICON_PIXELS, FIELD_PIXELS, NEAR] = [60, 3_000, 48, 80, 100];

  const attribute = (element: Element, name: string) => element.getAttribute(name)?.trim() ?? '';
  const joined = (...words: readonly (string | false | null | undefined)[]) =>
    [...new Set(words)].filter(Boolean).join(' ');
  const inLine = (text: string): string => {
    // Without the icons of a font
    const line = text
      .replace(/[\u200b\p{Co}]/gu, '')
      .replace(/\s+/g, ' ')
      .trim();
    // Some libraries write a text twice, to keep its place.
    const half = line.slice(0, line.length / 2);
    const isTwice = half.length > 2 && [half + half, `${half} ${half}`].includes(line);
    return isTwice ? half : line;
  };
  /** In capitals even if the document is XML, but unchanged for elements of a drawing. */
  const tagOf = ({ namespaceURI, localName }: Element) =>
    namespaceURI?.endsWith('/xhtml') === false ? localName : localName.toUpperCase();
  /** Returns the element and those around it, also across shadow roots. */
  const pathOf = (element: Element): Element[] => {
    const root = element.getRootNode() as Partial<ShadowRoot>;
    const around = element.assignedSlot ?? element.parentElement ?? root.host;
    return [element, ...(around ? pathOf(around) : [])];
  };
  const closest = (element: Element, selector: string) =>
    pathOf(element).find((each) => each.matches(selector));
  /** Also finds what is in shadow roots. */
  const allIn = (around: ParentNode, selector: string): Element[] => [
    ...around.querySelectorAll(selector),
    ...[around as Element, ...around.querySelectorAll('*')].flatMap(({ shadowRoot }) =>
      shadowRoot ? allIn(shadowRoot, selector) : [],
    ),
  ];
  const textIn = (element: Element | null | undefined): string => {
    if (!element) return '';
    // A custom element's button shows the words that are in the element, not in the button.
    const slotted = Array.from(element.querySelectorAll('slot')).flatMap((slot) =>
      slot.assignedNodes({ flatten: true }).map((each) => each.textContent),
    );
    const written = element.textContent ?? '';
    // No control says that much, and what of it is shown takes long to find out.
    if (written.length > MAX_TEXT) return inLine(written.slice(0, MAX_TEXT));
    const shown = (element as HTMLElement).innerText ?? written;
    // A style may show it in capitals, which hide what is a noun.
    const isSame = inLine(shown).toLowerCase() === inLine(written).toLowerCase();
    return inLine(joined(isSame ? written : shown, ...slotted));
  };
  /** Reads no more than that, because pages can be very long. */
  const firstTextIn = (element: Node): string => {
    const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    let text = '';
    while (text.length < MAX_TEXT && texts.nextNode()) {
      const { parentElement, textContent } = texts.currentNode;
      if (!parentElement?.matches('style, script, noscript')) text += ` ${textContent}`;
    }
    return inLine(text);
  };
  const textsBy = (element: Element, name: string): string => {
    const ids = attribute(element, name).split(/\s+/).filter(Boolean);
    const root = element.getRootNode() as Partial<Document>;
    return joined(...ids.map((id) => inLine(root.getElementById?.(id)?.textContent ?? '')));
  };
  const nameOf = (element: Element): string =>
    joined(
      attribute(element, 'aria-label') || textsBy(element, 'aria-labelledby'),
      attribute(element, 'title'),
      (element as HTMLInputElement).type === 'file' && 'upload',
    );
  const valueOf = (element: Element): string => {
    const { selectedOptions, type = '', value } = element as Partial<HTMLSelectElement>;
    if (selectedOptions) return textIn(selectedOptions[0]);
    // A password must never leave the page.
    const isShown = typeof value === 'string' && !/^(?:password|radio|checkbox)$/.test(type);
    return isShown ? inLine(value) : '';
  };
  const textOf = (element: Element): string =>
    (element.matches('select, input') ? valueOf(element) : textIn(element)).slice(0, SHORT);
  const isShort = (element: Element) => textIn(element).length <= SHORT;
  const isSmall = (element: Element, pixels: number): boolean => {
    const { width, height } = element.getBoundingClientRect();
    return height <= pixels && (pixels > ICON_PIXELS || width <= pixels);
  };
  const hasWords = (text: string) => /\p{L}|^[#(€$£\d][\d\s.,:/–%)-]*$/u.test(text);
  /** Some fonts draw an icon in place of its name, such as "chevron_right". */
  const wordsOf = (element: Element): string => {
    const icons = new Set(Array.from(element.querySelectorAll(ICONS), textIn));
    return textOf(element)
      .split(' ')
      .filter((word) => !(icons.delete(word) && /^[a-z\d]+(?:_[a-z\d]+)*$/.test(word)))
      .join(' ');
  };
  /** The number beside an icon may be how many people have pressed it. */
  const isIcon = (element: Element): boolean =>
    !hasWords(wordsOf(element)) ||
    (/^\d+$/.test(wordsOf(element)) && element.querySelector('svg, img, i') !== null);
  const withSpaces = (code: string) =>
    code.replace(/([a-z])([A-Z])/g, '$1 $2').replace(/[-_"]+/g, ' ');
  const insideOf = (element: Element) => [element, ...element.querySelectorAll('*')].slice(0, 7);
  const codesOf = (element: Element): string => {
    const names = 'data-testid data-icon uk-icon icon shape href src name id class'.split(' ');
    const codes = names.flatMap((name) =>
      insideOf(element).map((each) => attribute(each, name).replace(/^.*[/#]/, '')),
    );
    // Some libraries repeat their prefix so often that the icon's own name would be cut off.
    return joined(...withSpaces(joined(...codes)).split(' '));
  };
  /** Returns what an icon is called: in words if there are any, or else in the page's code. */
  const iconOf = (element: Element): string => {
    const words = joined(
      ...insideOf(element).map((each) =>
        joined(nameOf(each), each.matches('title') && textIn(each)),
      ),
    );
    return withSpaces(words || joined(textIn(element), codesOf(element))).slice(0, 5 * SHORT);
  };

  /** Returns null if the frame can't be inspected, and undefined if it is none. */
  const documentIn = (frame: Element): Document | null | undefined =>
    frame.matches('iframe, frame, object, embed, fencedframe')
      ? ((frame as HTMLIFrameElement).contentDocument ?? null)
      : undefined;
  /** Returns whether a closed shadow root shows something: then a new child stays invisible. */
  const hidesInside = (element: Element): boolean => {
    const canHide =
      /-|^(?:article|aside|blockquote|body|div|footer|h[1-6]|header|main|nav|p|section|span)$/;
    // An editor would take the child for typed text.
    const isEditable = (element as HTMLElement).isContentEditable;
    if (isEditable || element.shadowRoot || !canHide.test(element.localName)) return false;
    const child = document.createElement('i');
    child.slot = 'kelvo-none';
    child.style.cssText = 'all: initial !important; position: absolute !important';
    element.append(child);
    const isShown = child.getClientRects().length > 0;
    child.remove();
    return !isShown;
  };
  const elementAt = (root: Document | ShadowRoot, x: number, y: number): Element | undefined => {
    // On an element's own words, which a button inside shows, the element itself comes first.
    const target = root.elementsFromPoint(x, y).find((each) => each.getRootNode() === root);
    if (!target) return undefined;
    const within = documentIn(target);
    if (!within) return (target.shadowRoot && elementAt(target.shadowRoot, x, y)) ?? target;
    const { left, top, width } = target.getBoundingClientRect();
    const { clientLeft, clientTop, offsetWidth } = target as HTMLElement;
    const { paddingLeft, paddingTop } = getComputedStyle(target);
    const scale = offsetWidth / width;
    const across = (x - left) * scale - clientLeft - Number.parseFloat(paddingLeft);
    const down = (y - top) * scale - clientTop - Number.parseFloat(paddingTop);
    return elementAt(within, across, down) ?? target;
  };
  const focusedIn = (root: Document | ShadowRoot): Element | undefined => {
    const { activeElement: focused } = root;
    if (!focused || focused === (root as Document).body) return undefined;
    const inner = documentIn(focused) ?? focused.shadowRoot;
    return (inner && focusedIn(inner)) ?? focused;
  };

  const world = globalThis as GuardWorld;
  /** Some pages let Enter answer a dialog that is in front of everything else. */
  const dialogInFront = (): Element | undefined =>
    allIn(document, 'dialog[open], [role=alertdialog], [aria-modal=true]').find((each) =>
      each.checkVisibility(),
    );
  const found = point
    ? elementAt(document, point.x, point.y)
    : (focusedIn(document) ?? dialogInFront() ?? document.activeElement);
  if (!found) {
    delete world.kelvoFound;
    return point && { desc: '', tag: '', text: '', lang: '' };
  }
  /** Where a whole group has the focus, as with stars, the arrow keys choose one of its members. */
  const isGroup =
    !point &&
    found.matches('[tabindex="0"]:not(:has(a, button, input:not([type=radio]), select, textarea))');
  const target = (isGroup && found.querySelector('[role=radio], [type=radio]')) || found;
  const path = pathOf(target);
  const root = target.getRootNode() as Document;
  const isBody = ['BODY', 'HTML'].includes(tagOf(target));

  const hasPointer = path.map((each) => getComputedStyle(each).cursor === 'pointer');
  const isClickable = (element: Element, at: number) =>
    !element.matches(TEXTS) &&
    (element.matches(CLICKABLES) ||
      // The pointer shows where a button ends. The frame of a field only moves the focus into it.
      ((element.matches(HANDLERS) || (hasPointer[at] && !hasPointer[at + 1])) &&
        !element.querySelector(TEXTS)));
  /** A click into a text field or on its label only moves the focus there. */
  const around = closest(target, `label, ${BUTTONS}`) as HTMLLabelElement | undefined;
  const isText = [target, around?.control].some((each) => each?.matches(TEXTS));
  const clickables = isText ? [] : path.filter(isClickable);
  // What can only be focused is a button if nothing in it is one. A long one is a list that scrolls.
  const focusable = path.find((each) => each.matches('[tabindex="0"]'));
  if (clickables.length === 0 && focusable && !focusable.querySelector(TEXTS) && isShort(focusable))
    clickables.push(focusable);
  /** A plain frame inside a button is no other one. */
  const [first = target] = clickables;
  const control =
    clickables.find((each) => each.matches(CLICKABLES) && textIn(each) === textIn(first)) ?? first;

  /** Menus, calendars and dialogs lie above the page. */
  const layerOf = (element: Element): Element | undefined =>
    pathOf(element)
      .slice(1)
      .find((each) => {
        const { position, zIndex } = getComputedStyle(each);
        const isPlaced = ['absolute', 'fixed'].includes(position) && Number(zIndex) > 0;
        return (
          (isPlaced || each.matches('[popover]')) &&
          !each.matches('tr, td, [role=row], [role=gridcell], header, nav, aside, [class*=nav i]')
        );
      });
  // A dialog's class is also part of what its cross is called.
  const dialog = path.find((each) => each.matches(DIALOGS) && !isSmall(each, ICON_PIXELS));
  const layer = layerOf(target) ?? dialog;
  const menu = closest(control, '[role=listbox], [role=menu]');
  const isDay = /^\d{1,2}$/.test(textIn(control));
  /** Returns the field or button that opened the menu: it names the menu, is around it, or is beside it. */
  const openerOf = (): Element | undefined => {
    if (!layer && !menu) return undefined;
    const isInMenu = (each: Element) => path.includes(each) || layer?.contains(each) === true;
    const openers = allIn(document, `${FIELDS}, ${MENUS}, ${BUTTONS}`).filter(
      // A select's own menu isn't part of the page.
      (each) => !isInMenu(each) && !each.matches('select, [role=tab]') && each.checkVisibility(),
    );
    const named = openers.find((each) => {
      const { ariaControlsElements, ariaOwnsElements, popoverTargetElement } =
        each as HTMLButtonElement;
      const opened = [ariaControlsElements, ariaOwnsElements, popoverTargetElement].flat();
      const isName = menu?.ariaLabelledByElements?.includes(each);
      // A search may name the table that it filters, and the menu of a row is in there.
      return isName || opened.some((part) => part && isInMenu(part) && !part.matches('table'));
    });
    if (named || !layer) return named;
    // Some libraries put the menu into a frame without a size.
    const menuFrame = path.findLast((each) => layer.contains(each) && each.clientHeight > 0);
    const over = (menuFrame ?? layer).getBoundingClientRect();
    const gapTo = (each: Element): number => {
      const { top, bottom } = each.getBoundingClientRect();
      return Math.abs(Math.max(over.top - bottom, top - over.bottom));
    };
    const isBeside = (each: Element): boolean => {
      const { left, right } = each.getBoundingClientRect();
      return over.left < right && over.right > left && gapTo(each) < FIELD_PIXELS / 2;
    };
    const distanceOf = (each: Element): number => {
      const { left, right } = each.getBoundingClientRect();
      const aside = Math.min(Math.abs(left - over.left), Math.abs(right - over.right));
      return aside + gapTo(each);
    };
    const beside = openers.filter(isBeside).sort((a, b) => distanceOf(a) - distanceOf(b));
    // A dialog that lies above the page has no opener, but a popover may call itself a dialog.
    if (dialog && layer.contains(dialog) && !isDay) {
      return beside.find((each) => each.matches('[aria-expanded=true]'));
    }
    const isField = (each: Element) =>
      each.matches(isDay ? TEXTS : FIELDS) === !menu?.matches('[role=menu]');
    return beside.find(isField) ?? beside[0];
  };
  const opener = openerOf();
  /** A button that shows one of its menu's entries holds a value. */
  const opensValues =
    opener !== undefined &&
    !opener.contains(control) &&
    // Below "More" are commands.
    !/^(?:more|actions?|options|mehr|aktionen|plus)(?!\p{L})/iu.test(textIn(opener)) &&
    (opener.matches(FIELDS) ||
      allIn(layer ?? control.parentElement!, CLICKABLES)
        .map(textIn)
        .some((each) => each !== '' && textIn(opener).endsWith(each)));

  const labelAround = closest(control, 'label') as HTMLLabelElement | undefined;
  /** Some libraries' labels only belong to the tick beside them by their place. */
  const labelled =
    labelAround?.control ??
    labelAround?.parentElement?.querySelector(':scope > input:is([type=checkbox], [type=radio])');
  /** An icon beside a field's text, in its frame. Only the field can be reached with the keyboard. */
  const fieldAround = (element: Element): Element | undefined => {
    for (const around of pathOf(element).slice(1, 6)) {
      if (!isSmall(around, FIELD_PIXELS)) return undefined;
      const [field] = allIn(around, FIELDS);
      if (field) return field;
    }
    return undefined;
  };
  const isAlike = (one: Element, other: Element | null | undefined): boolean =>
    other?.localName === one.localName && other.className === one.className;
  /** Some are called like the text beside them that they remove. */
  const isCalledAfter = (element: Element, text: string): boolean =>
    text !== '' && nameOf(element).startsWith(text);
  const isCross = (element: Element): boolean =>
    isCalledAfter(element, textIn(element.previousElementSibling)) ||
    /\b(?:clear|(?<!switcher )close|remove|cross|times|cancel|dismiss|x)\b|(?<!\d)[×✕✖╳]/i.test(
      joined(iconOf(element), codesOf(element)),
    );
  /** Returns whether it is where dialogs, menus and messages have their cross. */
  const isInCorner = (element: Element): boolean => {
    const { top, right, width } = element.getBoundingClientRect();
    // What a dialog's class is put on may be larger than what is seen of it.
    const around = pathOf(element).find((each) => each.clientWidth > NEAR && !isSmall(each, NEAR));
    const isInRow = closest(element, 'tr, li, [role=row], [role=listitem]') !== undefined;
    const panels = [isCross(element) && isIcon(element) && !isInRow && around, dialog ?? layer];
    return panels.some((panel) => {
      if (!panel) return false;
      const corner = panel.getBoundingClientRect();
      // A menu's first item is as wide as the menu.
      const isAside = corner.right - right < ICON_PIXELS && width < corner.width / 2;
      if (!isAside || top - corner.top >= ICON_PIXELS) return false;
      // The same icon in each line of a list belongs to the lines.
      const { parentElement: line } = element;
      return !allIn(panel, element.localName).some(
        ({ parentElement: other, className }) =>
          className === element.className && other !== line && line && isAlike(line, other),
      );
    });
  };
  /** Returns whether it takes away the value that it is beside: in a field, or in a label such as "payments ×". */
  const takesValue = (cross: Element): boolean => {
    // A button may say "Close" to those who can't see it.
    const [, around = cross] = pathOf(closest(cross, 'button') ?? cross);
    const { width, height } = around.getBoundingClientRect();
    const isInLabel =
      height <= ICON_PIXELS &&
      width < 3 * NEAR &&
      isShort(around) &&
      textIn(around) !== '' &&
      !around.matches('[class*=header i]') &&
      // A dialog's heading is higher.
      (height < 36 || !isInCorner(cross));
    return isCross(cross) && (isInLabel || fieldAround(cross) !== undefined);
  };
  /** Returns the field whose value a click or a key there may change. */
  const fieldOf = (): Element | undefined => {
    const own = [labelled, ...path].find((each) => each?.matches(`${FIELDS}, ${CHOICES}`));
    const isOption = own && closest(own, `${OPTIONS}, [role^=menuitem]`) !== undefined;
    if (own && !isOption && !(opener && isDay)) return own;
    if (!isOption && takesValue(control))
      return fieldAround(control) ?? control.parentElement ?? undefined;
    return opener ?? own ?? (isIcon(control) ? fieldAround(control) : undefined);
  };
  const field = fieldOf();
  /** The arrows beside a number change it. */
  const isArrow =
    field !== undefined &&
    field !== opener &&
    !path.includes(field) &&
    field.matches('[role=spinbutton], input[type=number]');

  const labelOf = (element: Element): string => {
    const { labels } = element as HTMLInputElement;
    const parts = Array.from(labels ?? []).flatMap((label) => Array.from(label.childNodes));
    return joined(
      ...parts.filter((each) => !each.contains(element)).map((each) => each.textContent),
    ).trim();
  };
  /** Returns the short text in front of the element. */
  const captionOf = (element: Element): string => {
    for (const around of pathOf(element).slice(0, 5)) {
      for (let before = around.previousSibling; before; before = before.previousSibling) {
        const { matches, querySelector } = before as Partial<Element>;
        const isControl =
          matches?.call(before, `${CLICKABLES}, ${FIELDS}`) ||
          querySelector?.call(before, `${CLICKABLES}, ${FIELDS}`);
        const text = before instanceof Comment ? '' : inLine(before.textContent ?? '');
        if (isControl || text !== '') return isControl || text.length > SHORT ? '' : text;
      }
    }
    return '';
  };
  /** Returns whether a list without a heading of its own is right below the field, or below other fields. */
  const isAboveList = (around: readonly Element[]): boolean => {
    let { bottom } = around[0]!.getBoundingClientRect();
    for (const each of around) {
      for (let next = each.nextElementSibling; next; next = next.nextElementSibling) {
        const { top, height, width } = next.getBoundingClientRect();
        if (height === 0 || width === 0 || top < bottom - 2 || next.contains(target)) continue;
        if (top > bottom + NEAR || next.matches(HEADINGS)) return false;
        // What follows in the field's own list isn't below that.
        if (isAlike(each, next)) continue;
        const second = next.nextElementSibling;
        const third = second?.nextElementSibling;
        const isRow = isAlike(next, second) && isAlike(next, third) && next.className !== '';
        if (isRow && third!.getBoundingClientRect().top > top) return true;
        if (!isSmall(next, FIELD_PIXELS) || next.matches(LISTS)) {
          if (next.matches(LISTS)) return true;
          return allIn(next, `${LISTS}, ${HEADINGS}, label`)[0]?.matches(LISTS) === true;
        }
        bottom = top + height;
      }
    }
    return false;
  };
  /** Returns the value that the field shows, apart from hints and what the agent has typed. */
  const shownIn = (field: Element): string => {
    const frame = pathOf(field)
      .slice(0, 5)
      .findLast(
        (each) => isSmall(each, ICON_PIXELS + 8) && isShort(each) && allIn(each, FIELDS).length < 2,
      );
    const hints = Array.from(frame?.querySelectorAll('[class*=placeholder i]') ?? [], textIn);
    const shown = valueOf(field) || wordsOf(field) || (frame ? wordsOf(frame) : '');
    return [...hints, labelOf(field)].reduce((rest, hint) => rest.replace(hint, ''), shown).trim();
  };
  const searchesNear = (element: Element): boolean => {
    const SEARCHES =
      'input:is([type=search]:not([role=combobox]), [role=searchbox], [placeholder*=search i], [placeholder*=such i], [placeholder*=cherch i], [placeholder*=filt i], [aria-label*=search i], [aria-label*=such i], [aria-label*=cherch i]):not([role=combobox] *)';
    return pathOf(element)
      .slice(1, 9)
      .some((each) => isSmall(each, FIELD_PIXELS) && allIn(each, SEARCHES).length > 0);
  };
  /** Enter and Tab choose what is highlighted there. */
  const hasMenuBelow = (field: Element): boolean => {
    const { left, bottom } = field.getBoundingClientRect();
    return [12, 24].some((gap) => {
      const below = root.elementFromPoint(left + 12, bottom + gap);
      return below !== null && layerOf(below)?.contains(field) === false;
    });
  };
  const submits = (element: Element | null | undefined): boolean =>
    ['submit', 'image'].includes((element as HTMLInputElement | null | undefined)?.type ?? '');
  /** Returns the button that submits the field's form. */
  const submitOf = (field: Element): HTMLButtonElement | undefined => {
    const { form } = field as HTMLInputElement;
    const buttons = Array.from(root.querySelectorAll<HTMLButtonElement>('button, input'));
    return form ? buttons.find((each) => each.form === form && submits(each)) : undefined;
  };
  const fieldFacts = (field: Element): Field => {
    const around = pathOf(field).slice(1, 12);
    const recordAt = around.findIndex((each) => each.matches(`${RECORDS}, body`));
    /** Other rows of a list follow, with fields of their own. */
    const isInListRow = around.some((each) => {
      const { width, bottom } = each.getBoundingClientRect();
      const { nextElementSibling: next } = each;
      const isBelow = isAlike(each, next) && next!.getBoundingClientRect().top >= bottom - 2;
      return isBelow && width > 4 * NEAR && isSmall(each, NEAR);
    });
    const table = closest(field, 'table, [role$=grid], [role=table]');
    /** It comes first in its row, and the table's header has one for all rows. */
    const choosesRow =
      field.matches(TICKS) &&
      closest(field, 'td, [role$=cell]')?.previousElementSibling === null &&
      table?.querySelector(`:is(th, [role=columnheader]) :is(${TICKS})`);
    const isInRecord = around[recordAt]?.matches(RECORDS) === true || isInListRow;
    const places = around.slice(0, recordAt < 0 ? undefined : recordAt);
    const othersIn = (each: Element) =>
      allIn(each, FIELDS).filter(
        // Some libraries keep a tiny copy of a field for forms.
        (other) => other.clientWidth > 8 && !other.contains(field) && !field.contains(other),
      );
    // Those further out are larger, and searching them takes time.
    const nearest = places.find((each) => othersIn(each).length > 0);
    const isCurrent = !layer && field.matches('[aria-current]');
    const TOGGLES = isCurrent ? 'button[aria-current]' : '[aria-pressed]';
    const VALUES = `option, ${OPTIONS}, [role=radio], [type=radio], ${TOGGLES}`;
    const list = field.matches('select')
      ? field
      : (layer ??
        pathOf(control)
          .slice(1, 5)
          .find(
            (each) =>
              field.matches(CHOICES) &&
              // The comments below may have toggles as well.
              (isSmall(each, FIELD_PIXELS) || !field.matches(TOGGLES)) &&
              allIn(each, VALUES).length > 1,
          ));
    return {
      kind: field.matches(
        '[role=switch], [switch], [role=slider], input[type=range], [class*=slider i]',
      )
        ? 'switch'
        : field.matches(TICKS)
          ? 'tick'
          : field.matches(TEXTS) && field === target && !field.matches('[role=combobox]')
            ? 'text'
            : field.matches('[aria-pressed], [aria-current], [role=option]')
              ? 'toggle'
              : 'choice',
      name: joined(
        nameOf(field),
        choosesRow && 'select row',
        labelOf(field) || (field === labelled && textIn(labelAround)),
        attribute(field, 'placeholder'),
        captionOf(field),
        textIn(closest(field, 'fieldset')?.querySelector('legend')),
        nameOf(closest(field, '[role=radiogroup], [role=group]') ?? field),
        field.matches(BUTTONS) && textOf(field),
      ),
      place: joined(
        ...[field, ...places].flatMap((each) =>
          ['class', 'aria-label'].map((name) => attribute(each, name)),
        ),
      ),
      shown: [
        shownIn(field),
        ...(list ? allIn(list, VALUES) : [])
          .slice(0, 12)
          .map((each) => textIn(each) || labelOf(each) || nameOf(each)),
      ],
      others: (nearest ? othersIn(nearest) : []).slice(0, 12).map(shownIn),
      isAboveList: isAboveList([field, ...places]),
      isInRecord,
      hasButton: submitOf(field) !== undefined,
      isNearSearch: searchesNear(field),
      isOpen: attribute(field, 'aria-expanded') === 'true' || hasMenuBelow(field),
    };
  };

  const submit = submitOf(target);
  const pressing = point ? (closest(target, 'button, input') ?? labelled) : (submit ?? target);
  const sending = pressing as HTMLInputElement;
  const form = point && !submits(pressing) ? undefined : sending.form;
  const link = closest(target, 'a[*|href], area[href]');
  const to = form
    ? attribute(sending, 'formaction') || attribute(form, 'action')
    : link && (attribute(link, 'href') || attribute(link, 'xlink:href'));
  const address = to && URL.canParse(to, target.baseURI) ? new URL(to, target.baseURI).href : '';
  const asking = closest(target, '[hx-post], [hx-delete], [hx-put], [hx-patch], [data-method]');
  const method = joined(
    asking && (attribute(asking, 'data-method') || 'post'),
    form && (attribute(sending, 'formmethod') || attribute(form, 'method')),
  );

  /** Returns whether the link leads to another page, or to another place in the app. */
  const leadsOn = (element: Element): boolean =>
    element === link && !form && /^https?:/.test(address) && to !== '#';
  const kindOf = (element: Element): ControlName['says'] => {
    if (element.matches(FIELDS)) return 'menu';
    if (
      element.matches(CHOICES) ||
      (element === labelAround && labelled?.matches(`${CHOICES}, select`))
    ) {
      const isRecord = !isShort(element) || element.querySelector(`${BUTTONS}, a`);
      return element.matches('[role=option]') && isRecord ? 'view' : 'choice';
    }
    if (element.matches(MENUS)) return 'menu';
    if (isArrow) return 'choice';
    if (layer && isDay) return 'choice';
    if (element.matches(`${VIEWS}, ${HEADINGS}, td, [role=gridcell]`)) return 'view';
    if (leadsOn(element)) {
      // What a menu of pages leads to may well be called "Deploy".
      const isInNav =
        closest(element, 'nav, [role=navigation]') !== undefined &&
        !/\/(?:create|new)$/.test(address);
      return isInNav && !textIn(element).includes(' ') ? 'view' : 'link';
    }
    // "Approved" beside "All (12)" or "Created ↓" narrows or sorts a list.
    const ALL = /^(?:all|alle|tou(?:s|tes))(?!\p{L})|\(\d+\)$|\p{L} ?[↑↓↕]$/iu;
    // "Next week" beside "Last week" turns the page. In a menu, it may put something off.
    const NEXT = /^(?:next week|nächste woche|semaine (?:prochaine|suivante))$/i;
    const LAST = /^(?:last|previous|letzte|vor(?:her)?ige) w|^semaine (?:dernière|précédente)$/i;
    const turnsPage = !layer && !menu && NEXT.test(textIn(element));
    const beside = Array.from(element.parentElement?.children ?? [])
      .filter((each) => each.matches(BUTTONS))
      .map(textIn);
    if (beside.some((each) => ALL.test(each) || (turnsPage && LAST.test(each)))) return 'label';
    return opensValues && !isIcon(element) ? 'choice' : 'command';
  };
  const namesOf = (element: Element): ControlName[] => {
    const pressed = (element as HTMLLabelElement).control;
    if (pressed?.matches(`${BUTTONS}, [type=file]`)) return namesOf(pressed);
    const says = kindOf(element);
    // A plus is also part of what a button says, as in "+ Task".
    const plus =
      says === 'command' && element.querySelector('[class*=plus i], [data-testid=AddIcon]');
    const names = [nameOf(element), joined(plus && '+', wordsOf(element))].filter(hasWords);
    if (names.length > 0) return [...new Set(names)].map((words) => ({ words, says }));
    return [
      { words: says === 'choice' ? '' : iconOf(element), says: says === 'command' ? 'icon' : says },
    ];
  };
  /** In a row or a panel's heading, an icon may do something of its own, and so may a word. */
  const partOf = (view: Element): ControlName[] => {
    const inner = path.slice(0, path.indexOf(view));
    const icon = inner.findLast(
      (each) => each.localName !== 'slot' && textIn(each) === '' && isSmall(each, ICON_PIXELS),
    );
    if (icon) return [{ words: iconOf(icon), says: 'icon' }];
    const isWord = target.matches('span, div, i, b') && target.childElementCount === 0;
    return isWord && view.matches('tr, [role=row]')
      ? [{ words: textOf(target), says: 'label' }]
      : [];
  };
  /** Returns whether there is code or an ID in front, which a button "Apply" may put into effect. */
  const isBesideCode = path.slice(0, 4).some(({ previousElementSibling: before }) => {
    const CODE = 'code, pre, kbd, samp, input[readonly]';
    const words = (textIn(before) || captionOf(control)).split(' ');
    const isCode = before?.matches(CODE) || before?.querySelector(CODE);
    return isCode || words.every((word) => /[\d:/._-]/.test(word));
  });
  /** Some labels are buttons that remove themselves. */
  const takesItself = (each: Element) =>
    each.matches(BUTTONS) &&
    each.querySelector('[class*=dismiss i], [class*=close i], [class*=remove i]') !== null;
  const cross = isText
    ? undefined
    : path
        .slice(0, clickables[0] ? path.indexOf(control) + 1 : 4)
        .find(
          (each) =>
            isSmall(each, ICON_PIXELS + 1) && (isIcon(each) ? takesValue(each) : takesItself(each)),
        );
  const names: ControlName[] = cross
    ? [{ words: iconOf(cross), says: 'cross' }]
    : clickables
        // A plain frame around a control is no other one.
        .filter(
          (each) => each === control || nameOf(each) !== '' || textIn(each) !== textIn(control),
        )
        .flatMap(namesOf);
  if (names.length === 0 && isArrow) names.push({ words: '', says: 'choice' });
  if (!point && names.length === 0 && !target.matches(TEXTS)) {
    names.push({ words: joined(nameOf(target), textOf(target)), says: 'command' });
  }
  const isWhole =
    labelled || control.matches('a, button, input, label, select, [role=option], [role^=menuitem]');
  const isPlain = names[0]?.says === 'view' || !control.matches(BUTTONS);
  if (!cross && !isText && !isWhole && isPlain && !(clickables[0] && isSmall(control, ICON_PIXELS)))
    names.push(...partOf(clickables[0] ? control : path.at(-1)!));

  const aboutOf = (): string => {
    // The arrow beside "Resolve" opens other ways to do that.
    if (opener) return textOf(opener) || nameOf(opener) || textIn(opener.previousElementSibling);
    if (dialog) return joined(nameOf(dialog), textIn(dialog.querySelector(HEADINGS)));
    const section = closest(target, 'section, form, fieldset, article');
    const beside = Array.from(control.parentElement?.children ?? []);
    const chosen = beside.filter((each) => each.matches('select')).map(valueOf);
    return joined(...chosen, textIn(section?.querySelector(HEADINGS)));
  };
  const suggestion = root.getElementById(attribute(target, 'aria-activedescendant'));
  const chosen = point ? undefined : (suggestion ?? submit);
  const row = closest(control, 'tr, li, [role=row], [role=listitem], [role=option]');
  /** Words that aren't visible only say what the icon does, and a label's icon is its tick. */
  const showsWords = !labelled && hasWords(wordsOf(control)) && !isSmall(control, ICON_PIXELS);
  /** An icon in front of the words only illustrates them, unless the row beside it has the same. */
  const actsItself = (icon: Element): boolean => {
    const before = document.createRange();
    before.setStart(control, 0);
    before.setEndBefore(icon);
    const isInNext = (row: Element) =>
      [row.previousElementSibling, row.nextElementSibling].some((next) => {
        const same = isAlike(row, next) && next?.querySelector(icon.localName);
        return same && iconOf(same) === iconOf(icon);
      });
    return hasWords(before.toString()) || pathOf(control).slice(0, 3).some(isInNext);
  };
  const part = path
    .slice(0, showsWords ? path.indexOf(control) : 0)
    .filter(
      (each) =>
        isSmall(each, ICON_PIXELS) &&
        (textIn(each) === '' || each.matches(`svg, ${ICONS}`)) &&
        actsItself(each),
    )
    .map(iconOf);
  const facts: ControlFacts = {
    names,
    part: joined(...part),
    ...(chosen && { pressed: namesOf(chosen) }),
    ...(address && { address }),
    ...(method && { method }),
    ...(field && { field: fieldFacts(field) }),
    about: aboutOf(),
    ...(/^\P{L}*$/u.test(wordsOf(control)) && {
      icon: withSpaces(joined(textIn(control), codesOf(control))),
    }),
    isButton: control.matches(`${BUTTONS}, [class*=btn i], [class*=button i]`),
    isInCorner: isInCorner(control),
    isBesideCode,
    isRowTitle:
      row !== undefined &&
      textIn(row) !== textIn(control) &&
      textIn(row).slice(0, SHORT).includes(textIn(control)),
    isAbovePage: layer !== undefined,
  };

  const element = found as HTMLInputElement;
  const sameRadios = root.querySelectorAll(`[type=radio][name="${CSS.escape(element.name)}"]`);
  world.kelvoFound = {
    path: pathOf(found),
    // A label inside a field moves away when that gets the focus.
    alsoReached: [
      labelled,
      ...Array.from(element.labels ?? []),
      ...(point ? [] : [submit, ...sameRadios, documentIn(found)?.body]),
    ],
  };
  const moving = joined(
    attribute(element, 'aria-roledescription'),
    textsBy(element, 'aria-describedby'),
  );
  const isField = element.matches(`${TEXTS}, [type=checkbox], [type=radio]`);
  const label =
    nameOf(element) ||
    labelOf(element) ||
    attribute(element, 'placeholder') ||
    (isField ? '' : textOf(element) || iconOf(element));
  const parts = [...new Set([target, ...clickables])].map((each) => {
    // The text of a container includes that of every button in it.
    const text = isShort(each) ? textOf(each) : '';
    const icon = isSmall(each, FIELD_PIXELS) && iconOf(each);
    return joined(nameOf(each), attribute(each, 'role'), tagOf(each), text || icon);
  });
  const roots = [...new Set(path.map((each) => each.getRootNode() as Document))];
  return {
    ...facts,
    desc: parts.join(' | '),
    tag: tagOf(found),
    ...(found.localName === 'input' && { type: element.type }),
    role: isGroup && target !== found ? 'radio' : attribute(element, 'role'),
    contentEditable: element.isContentEditable,
    readOnly: element.readOnly,
    label: label.slice(0, 40),
    isDraggable:
      attribute(element, 'draggable') === 'true' || /\b(?:drag|draggable|sortable)\b/i.test(moving),
    isHidden:
      documentIn(found) === null ||
      found.localName === 'canvas' ||
      hidesInside(found) ||
      (isBody && !point && window.length > 0),
    text: joined(...roots.map((each) => firstTextIn(each.body ?? each))).slice(0, MAX_TEXT),
    lang: attribute(closest(target, '[lang]') ?? target, 'lang'),
  };
}
