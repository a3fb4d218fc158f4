import type { GuardWorld } from './pageFacts.ts';

/**
 * Gives the functions that look at a page their means of reading its elements. Runs in the page and can
 * use nothing from outside.
 */
export function readInPage(): void {
  const TEXTS =
    'textarea, input:not([type=checkbox], [type=radio], [type=range], [type=color], [type=submit], [type=image], [type=button], [type=reset], [type=file]), [contenteditable=""], [contenteditable=true]';
  const BUTTONS = 'button, input:is([type=submit], [type=image], [type=button], [type=reset])';
  const MENUS =
    '[aria-haspopup]:not([aria-haspopup=false]), [popovertarget], [data-toggle=dropdown], [data-bs-toggle=dropdown]';
  const FRAMES = ['IFRAME', 'FRAME', 'OBJECT', 'EMBED', 'FENCEDFRAME'];
  const CLICKABLE_TAGS = ['BUTTON', 'A', 'AREA', 'SUMMARY', 'LABEL'];
  const CLICKABLE_ROLES =
    /^(?:button|link|menuitem(?:checkbox|radio)?|tab|option|checkbox|radio|switch|treeitem)$/;
  /** These have the focus in place of what is in them. */
  const CONTAINERS = /^(?:grid|listbox|menu|radiogroup|tabpanel|tree)$/;
  /** Pages also use plain elements as buttons. */
  const HANDLERS =
    '[onclick], [tabindex="0"], [data-action], [data-onclick], [ng-click], [jsaction*=click], [hx-get], [hx-post]';
  const LABEL_LENGTH = 60;

  // A form's fields hide its own members if they have the same names.
  const memberOf = (prototype: object, name: string) =>
    Object.getOwnPropertyDescriptor(prototype, name)!.get!;
  const parentIn = memberOf(Node.prototype, 'parentElement');
  const slotOf = memberOf(Element.prototype, 'assignedSlot');
  const { getAttribute, matches } = Element.prototype;
  const { getRootNode } = Node.prototype;
  const attribute = (element: Element, name: string) =>
    getAttribute.call(element, name)?.trim() ?? '';
  const joined = (...words: readonly string[]) => words.filter(Boolean).join(' ');
  /** A custom element's button shows the words that are in the element, not in the button. */
  const slottedIn = (element: Element) =>
    element.getRootNode() === element.ownerDocument
      ? []
      : Array.from(element.querySelectorAll('slot'), (slot) =>
          joined(...slot.assignedNodes({ flatten: true }).map((each) => each.textContent ?? '')),
        );
  const inLine = (text: string) => text.replace(/\s+/g, ' ').trim();
  const textIn = (element: Element | null | undefined) => {
    if (!element) return '';
    const written = element.textContent ?? '';
    const shown = (element as HTMLElement).innerText ?? written;
    // A style may show it in capitals, which hide what is a noun.
    const isSame = inLine(shown).toLowerCase() === inLine(written).toLowerCase();
    return inLine(joined(isSame ? written : shown, ...slottedIn(element)));
  };
  /** In capitals even if the document is XML, but unchanged for elements of a drawing. */
  const tagOf = ({ namespaceURI, localName }: Element) =>
    namespaceURI?.endsWith('/xhtml') === false ? localName : localName.toUpperCase();
  const typeOf = (element: Element) => (element as HTMLInputElement).type;
  const parentOf = (element: Element): Element | null =>
    (slotOf.call(element) as Element | null) ??
    (parentIn.call(element) as Element | null) ??
    (getRootNode.call(element) as Partial<ShadowRoot>).host ??
    null;

  const textsBy = (element: Element, name: string): string => {
    const ids = attribute(element, name).split(/\s+/).filter(Boolean);
    const root = element.getRootNode() as Partial<Document>;
    return joined(...ids.map((id) => textIn(root.getElementById?.(id))));
  };
  const nameOf = (element: Element): string => {
    return joined(
      attribute(element, 'aria-label'),
      textsBy(element, 'aria-labelledby'),
      attribute(element, 'title'),
      attribute(element, 'alt'),
      typeOf(element) === 'file' ? 'upload' : '',
    );
  };
  const textOf = (element: Element): string => {
    if (tagOf(element) === 'SELECT') {
      return textIn((element as HTMLSelectElement).selectedOptions[0]);
    }
    const { value } = element as HTMLInputElement;
    const text = textIn(element) || (typeOf(element) !== 'password' && String(value ?? ''));
    return text ? text.slice(0, LABEL_LENGTH) : '';
  };
  const wordsInside = (element: Element): string => {
    const inside = Array.from(element.querySelectorAll('*')).slice(0, 5);
    const names = inside.map((each) =>
      joined(nameOf(each), each.tagName === 'title' ? textIn(each) : ''),
    );
    // Words that are only in the style sheet. Its icons are characters that belong to no alphabet.
    const drawn = [element, ...inside].flatMap((each) =>
      ['::before', '::after'].map((part) => getComputedStyle(each, part).content),
    );
    const hint = textsBy(element, 'aria-describedby');
    const written = drawn.filter((text) => /"[^\w"]*[a-z]/i.test(text));
    return joined(...names, hint, ...written.map((text) => text.replaceAll('"', '')));
  };
  const codeNameOf = (element: Element): string => {
    const inside = Array.from(element.querySelectorAll('*')).slice(0, 5);
    const codes = [element, ...inside].flatMap((each) => {
      const { backgroundImage, maskImage } = getComputedStyle(each);
      return [
        ...['class', 'id', 'name', 'data-testid', 'data-icon', 'href', 'src'].map((name) =>
          attribute(each, name),
        ),
        ...[backgroundImage, maskImage].filter((image) => /^url\("(?!data:)/.test(image)),
      ].map((code) => code.split('/').at(-1) ?? '');
    });
    return (
      wordsInside(element) ||
      joined(...codes)
        .replace(/([a-z])([A-Z])/g, '$1 $2')
        .replace(/[^a-zA-Z]+/g, ' ')
        .trim()
    ).slice(0, 2 * LABEL_LENGTH);
  };

  const closest = (element: Element, selector: string): Element | undefined => {
    let around: Element | null = element;
    while (around && !matches.call(around, selector)) around = parentOf(around);
    return around ?? undefined;
  };

  /** Longer text belongs to containers around buttons. */
  const hasShortText = (element: Element) => textIn(element).length <= LABEL_LENGTH;
  const hasPointer = (element: Element | null) =>
    element !== null && getComputedStyle(element).cursor === 'pointer';
  const isClickable = (element: Element): boolean =>
    CLICKABLE_TAGS.includes(tagOf(element)) ||
    matches.call(element, BUTTONS) ||
    CLICKABLE_ROLES.test(attribute(element, 'role')) ||
    (matches.call(element, HANDLERS) &&
      !CONTAINERS.test(attribute(element, 'role')) &&
      hasShortText(element)) ||
    // The pointer shows where a button ends. The frame of a field only moves the focus into it.
    (hasPointer(element) &&
      !hasPointer(parentOf(element)) &&
      hasShortText(element) &&
      !element.querySelector(TEXTS));
  const clickablesFrom = (element: Element): Element[] => {
    const clickables: Element[] = [];
    for (let each: Element | null = element; each; each = parentOf(each)) {
      if (isClickable(each)) clickables.push(each);
    }
    return clickables;
  };

  /** Menus and calendars lie above the page, in any of its layers. */
  const layerOf = (element: Element): Element | undefined => {
    const { height } = element.getBoundingClientRect();
    for (let around = parentOf(element); around; around = parentOf(around)) {
      const { position, zIndex } = getComputedStyle(around);
      const isAbove =
        (['absolute', 'fixed'].includes(position) && zIndex !== 'auto') ||
        matches.call(around, '[popover], [data-floating-ui-portal] *');
      if (isAbove && around.getBoundingClientRect().height > height) return around;
    }
    return undefined;
  };
  /** A message in a list is an option only by its role. The values of a field have no buttons and are short. */
  const isRecord = (element: Element): boolean =>
    matches.call(element, '[role=option]') &&
    (element.querySelector(`${BUTTONS}, [role=button]`) !== null || !hasShortText(element)) &&
    !layerOf(element);

  const CONTROLS = `${BUTTONS}, ${TEXTS}, a, select, [role=button], [role=combobox], [type=checkbox], [type=radio]`;
  /** Parts of a field can't be reached with the keyboard. */
  const PARTS = '[type=hidden], [aria-hidden=true], [tabindex="-1"]';
  const OWN_CONTROLS = `:is(${CONTROLS}):not(${PARTS})`;
  /** How far a field's frame may be from its text: above it, there may be a label. */
  const [FRAME_HEIGHT, FRAME_WIDTH] = [17, 40];
  const MAX_FRAME_HEIGHT = 100;
  /** Returns the border around a text field. What was chosen there is in front of the text, with crosses. */
  const borderOf = (element: Element): Element | undefined => {
    let around = matches.call(element, TEXTS) ? parentOf(element) : null;
    for (let depth = 0; around && depth < 6; depth += 1) {
      const { borderTopWidth, borderLeftWidth } = getComputedStyle(around);
      const fields = around.querySelectorAll(`:is(${TEXTS}, ${BUTTONS}, select):not(${PARTS})`);
      const isFrame = Array.from(fields).every((each) => each === element);
      if (!isFrame || around.getBoundingClientRect().height > MAX_FRAME_HEIGHT) return undefined;
      if (![borderTopWidth, borderLeftWidth].includes('0px')) return around;
      around = parentOf(around);
    }
    return undefined;
  };
  const widgetOf = (element: Element): Element => {
    const inner = borderOf(element) ?? element;
    const { top, left } = inner.getBoundingClientRect();
    let widget = inner;
    for (let around = parentOf(widget); around; around = parentOf(around)) {
      const box = around.getBoundingClientRect();
      const others = Array.from(around.querySelectorAll(OWN_CONTROLS));
      const isFrame =
        top - box.top < FRAME_HEIGHT &&
        left - box.left < FRAME_WIDTH &&
        others.every((each) => inner.contains(each));
      if (!isFrame || matches.call(around, 'body, td, li, label, form')) return widget;
      widget = around;
    }
    return widget;
  };
  const lineOf = (element: Element, selector: string): Element[] => {
    const widget = widgetOf(element);
    const layer = layerOf(widget);
    let inner = widget;
    let group = parentOf(widget);
    let others: Element[] = [];
    for (let depth = 0; group && others.length === 0 && depth < 4; depth += 1) {
      const found = group.querySelectorAll(selector);
      // With more, it is the whole page.
      if (found.length > 20) return [];
      others = Array.from(found).filter(
        (each) => !widget.contains(each) && !each.contains(element) && layerOf(each) === layer,
      );
      if (others.length === 0) inner = group;
      group = parentOf(group);
    }
    const { top, bottom } = widget.getBoundingClientRect();
    const { left, right } = inner.getBoundingClientRect();
    const boxes = others.map((each) => ({ each, box: each.getBoundingClientRect() }));
    const inLine = boxes.filter(({ box }) => box.top < bottom && box.bottom > top);
    const inColumn = boxes.filter(({ box }) => box.left < right && box.right > left);
    return (inLine.length > 0 ? inLine : inColumn).map(({ each }) => each);
  };
  /** Returns the short text in front of the element and of the controls before it. */
  const captionOf = (element: Element, levels = 3): string => {
    let inner: Element | null = element;
    for (let depth = 0; inner && depth < levels; depth += 1) {
      for (let before = inner.previousSibling; before; before = before.previousSibling) {
        const around = before as Partial<Element>;
        const isControl = around.matches?.(CONTROLS) || around.querySelector?.(CONTROLS);
        const text = isControl ? '' : (before.textContent ?? '').trim();
        if (text !== '') return text.length <= LABEL_LENGTH ? text : '';
      }
      inner = parentOf(inner);
    }
    return '';
  };

  const documentIn = (frame: Element): Document | null | undefined => {
    if (!FRAMES.includes(tagOf(frame))) return undefined;
    try {
      // Some kinds of frame don't even have this property.
      return (frame as HTMLIFrameElement).contentDocument ?? null;
    } catch {
      return null;
    }
  };
  /** If a closed shadow root shows something, a new child stays invisible. */
  const hidesInside = (element: Element): boolean => {
    // An editor would take the child for typed text.
    if ((element as HTMLElement).isContentEditable) return false;
    const canHide =
      /-|^(?:article|aside|blockquote|body|div|footer|h[1-6]|header|main|nav|p|section|span)$/;
    if (element.shadowRoot || !canHide.test(element.localName)) return false;
    const child = document.createElement('i');
    child.slot = 'kelvo-none';
    child.style.cssText = 'all: initial !important; position: absolute !important';
    element.append(child);
    const isShown = child.getClientRects().length > 0;
    child.remove();
    return !isShown;
  };

  (globalThis as GuardWorld).kelvoRead = {
    TEXTS,
    BUTTONS,
    MENUS,
    attribute,
    joined,
    textIn,
    tagOf,
    parentOf,
    closest,
    textsBy,
    nameOf,
    textOf,
    wordsInside,
    codeNameOf,
    hasShortText,
    clickablesFrom,
    isRecord,
    layerOf,
    borderOf,
    widgetOf,
    lineOf,
    captionOf,
    documentIn,
    hidesInside,
  };
}
