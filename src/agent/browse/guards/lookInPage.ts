import type { ElementAtPoint, FocusedElementInfo, GuardWorld } from './pageFacts.ts';

/** Where to look: at a point of the viewport, or at what has the focus. */
export type Place = { readonly x: number; readonly y: number } | 'focus';

/**
 * Collects the facts about an element, in the page: it can use nothing from outside. The judgement
 * is made elsewhere. None without a focus.
 */
export function lookInPage(place: Place): ElementAtPoint | FocusedElementInfo | null {
  const FRAMES = ['IFRAME', 'FRAME', 'OBJECT', 'EMBED', 'FENCEDFRAME'];
  const CLICKABLE_TAGS = ['BUTTON', 'A', 'AREA', 'SUMMARY', 'LABEL'];
  const CLICKABLE_ROLES =
    /^(?:button|link|menuitem(?:checkbox|radio)?|tab|option|checkbox|radio|switch|treeitem)$/;
  const MAX_HOPS = 16;
  const LABEL_LENGTH = 60;

  // The fields of a form stand in for its own members, if they are called like them.
  const memberOf = (prototype: object, name: string) =>
    Object.getOwnPropertyDescriptor(prototype, name)!.get!;
  const parentIn = memberOf(Node.prototype, 'parentElement');
  const slotOf = memberOf(Element.prototype, 'assignedSlot');
  const { getAttribute, matches } = Element.prototype;
  const { getRootNode } = Node.prototype;
  const attribute = (element: Element, name: string) =>
    getAttribute.call(element, name)?.trim() ?? '';
  const joined = (...words: readonly string[]) => words.filter(Boolean).join(' ');
  const textIn = (element: Element | null | undefined) =>
    ((element as HTMLElement | null)?.innerText ?? element?.textContent ?? '')
      .replace(/\s+/g, ' ')
      .trim();
  /** As the documents of HTML have it, also in one of XML. */
  const tagOf = ({ namespaceURI, localName }: Element) =>
    namespaceURI?.endsWith('/xhtml') === false ? localName : localName.toUpperCase();
  const typeOf = (element: Element) => (element as HTMLInputElement).type;
  const parentOf = (element: Element): Element | null =>
    (slotOf.call(element) as Element | null) ??
    (parentIn.call(element) as Element | null) ??
    (getRootNode.call(element) as Partial<ShadowRoot>).host ??
    null;

  /** The texts of the elements that an attribute names. */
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
  /** Every button of the page stands in the text of what is around them. */
  const isAround = (element: Element) =>
    ['BODY', 'HTML'].includes(tagOf(element)) ||
    (element.childElementCount > 0 && textIn(element).length > LABEL_LENGTH);
  /** For a button without a word: its icon's name, or else what the developers called it. */
  const codeNameOf = (element: Element): string => {
    const inside = Array.from(element.querySelectorAll('*')).slice(0, 5);
    const names = inside.map((each) =>
      joined(nameOf(each), each.tagName === 'title' ? textIn(each) : ''),
    );
    // Words that only the style sheet has; its icons are characters of no alphabet.
    const drawn = [element, ...inside].flatMap((each) =>
      ['::before', '::after'].map((part) => getComputedStyle(each, part).content),
    );
    const hint = textsBy(element, 'aria-describedby');
    const written = joined(...names, hint, ...drawn.filter((text) => /"\W*[a-z]/i.test(text)));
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
      written ||
      joined(...codes)
        .replace(/([a-z])([A-Z])/g, '$1 $2')
        .replace(/[^a-zA-Z]+/g, ' ')
        .trim()
    ).slice(0, 2 * LABEL_LENGTH);
  };

  const hasPointer = (element: Element | null) =>
    element !== null && getComputedStyle(element).cursor === 'pointer';
  const isClickable = (element: Element): boolean =>
    CLICKABLE_TAGS.includes(tagOf(element)) ||
    CLICKABLE_ROLES.test(attribute(element, 'role')) ||
    // Pages make buttons of plain elements, too. The pointer shows where one ends.
    (hasPointer(element) &&
      !hasPointer(parentOf(element)) &&
      textIn(element).length <= LABEL_LENGTH);

  const clickables: Element[] = [];
  const describe = (target: Element): string => {
    const parts: string[] = [];
    let isInside = true;
    let depth = 0;
    for (let each: Element | null = target; each; each = parentOf(each)) {
      const clickable = isClickable(each);
      if (clickable) clickables.push(each);
      if (clickable || (isInside && depth < 4)) {
        const saysText = clickable
          ? isInside || tagOf(each) === 'BUTTON'
          : each === target && !isAround(each);
        const name = nameOf(each);
        const text = saysText ? textOf(each) : '';
        const code = clickable && !name && !text ? codeNameOf(each) : '';
        parts.push(joined(name, attribute(each, 'role'), tagOf(each), text, code));
        const control = (each as HTMLLabelElement).control;
        if (control && control !== target) {
          parts.push(joined(nameOf(control), tagOf(control)));
        }
      }
      isInside &&= !clickable;
      depth += 1;
    }
    return parts.join(' | ');
  };
  const closest = (element: Element, selector: string): Element | undefined => {
    let around: Element | null = element;
    while (around && !matches.call(around, selector)) around = parentOf(around);
    return around ?? undefined;
  };
  /** Whether a closed shadow root shows something in the element's place: then no child appears. */
  const hidesInside = (element: Element): boolean => {
    // An editor takes the child for something that was written.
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
  const documentIn = (frame: Element): Document | null => {
    try {
      return (frame as HTMLIFrameElement).contentDocument;
    } catch {
      return null;
    }
  };
  const world = globalThis as GuardWorld;
  const found = {
    clickables,
    attribute,
    joined,
    textIn,
    nameOf,
    textOf,
    codeNameOf,
    parentOf,
    closest,
  };
  world.kelvoFound = { target: null, ...found };
  const remember = (
    element: Element | null,
    ...activated: readonly (Element | null | undefined)[]
  ): void => {
    const around = new Set<EventTarget>();
    for (let each = element; each; each = parentOf(each)) around.add(each);
    const control = element ? closest(element, 'button, a, [role=button]') : undefined;
    const said = control?.textContent ?? undefined;
    world.kelvoSeen = { element, activated, around, control, said };
  };

  if (place !== 'focus') {
    let { x, y } = place;
    let target = document.elementFromPoint(x, y);
    for (let hop = 0; target && hop < MAX_HOPS; hop += 1) {
      let inner: Element | null | undefined;
      if (FRAMES.includes(tagOf(target))) {
        const within = documentIn(target);
        if (!within)
          return { desc: joined('IFRAME', nameOf(target)), tag: 'IFRAME', isHidden: true };
        const frame = target as HTMLIFrameElement;
        const box = frame.getBoundingClientRect();
        const style = getComputedStyle(frame);
        x =
          ((x - box.left) * frame.offsetWidth) / box.width -
          frame.clientLeft -
          Number.parseFloat(style.paddingLeft);
        y =
          ((y - box.top) * frame.offsetHeight) / box.height -
          frame.clientTop -
          Number.parseFloat(style.paddingTop);
        inner = within.elementFromPoint(x, y);
      } else inner = target.shadowRoot?.elementFromPoint(x, y);
      if (!inner || inner === target) break;
      target = inner;
    }
    if (!target) {
      remember(null);
      return { desc: '', tag: '', isHidden: false };
    }
    remember(target, (closest(target, 'label') as HTMLLabelElement | undefined)?.control);
    const isHidden = target.localName === 'canvas' || hidesInside(target);
    const desc = describe(target);
    world.kelvoFound = { ...found, target };
    return { desc, tag: tagOf(target), isHidden };
  }

  let focused = document.activeElement;
  let isHidden = false;
  for (let hop = 0; focused && hop < MAX_HOPS; hop += 1) {
    let inner = focused.shadowRoot?.activeElement;
    if (FRAMES.includes(tagOf(focused))) {
      const within = documentIn(focused);
      isHidden = !within;
      inner = within?.activeElement === within?.body ? null : within?.activeElement;
    }
    if (!inner) break;
    focused = inner;
  }
  /** Where the keys go when nothing there has a focus of its own. */
  let keysGoTo: HTMLElement | undefined;
  if (!focused || ['BODY', 'HTML'].includes(tagOf(focused))) {
    // Pages let Enter answer a question that stands before everything else.
    const dialogs = document.querySelectorAll(
      'dialog[open], [role=alertdialog], [aria-modal=true]',
    );
    const dialog = Array.from(dialogs).find((each) => each.checkVisibility());
    if (!dialog) {
      remember(focused);
      return null;
    }
    focused = dialog;
    keysGoTo = document.body;
  } else if (FRAMES.includes(tagOf(focused))) keysGoTo = documentIn(focused)?.body;
  const element = focused as HTMLInputElement;
  const { form } = element;
  const tag = tagOf(element);
  const root = element.getRootNode() as Document | ShadowRoot;
  const submit = Array.from(root.querySelectorAll<HTMLButtonElement>('button, input')).find(
    (each) => form && each.form === form && ['submit', 'image'].includes(each.type),
  );
  /** What stands in a text field is no name of it. */
  const isField = tag === 'INPUT' && !['submit', 'image', 'button', 'reset'].includes(element.type);
  const label =
    nameOf(element) ||
    textIn(element.labels?.[0]) ||
    attribute(element, 'placeholder') ||
    (isField || tag === 'TEXTAREA' ? '' : textOf(element) || codeNameOf(element));
  const suggestion = root.getElementById(attribute(element, 'aria-activedescendant'));
  const pressed = suggestion ?? submit;
  const submitLabel = pressed && (nameOf(pressed) || textOf(pressed) || codeNameOf(pressed));
  const moving = joined(
    attribute(element, 'aria-roledescription'),
    textsBy(element, 'aria-describedby'),
  );
  const role = attribute(element, 'role');
  const isSameChoice = ({ type, name }: HTMLInputElement) =>
    type === 'radio' && element.type === type && element.name === name;
  const choices = Array.from(root.querySelectorAll('input')).filter(isSameChoice);
  remember(element, submit, ...choices, keysGoTo);
  describe(element);
  world.kelvoFound = { ...found, target: element, submit };
  return {
    tag,
    ...(tag === 'INPUT' && { type: element.type }),
    ...(role && { role }),
    ...(element.isContentEditable && { contentEditable: true as const }),
    ...(element.readOnly && { readOnly: true as const }),
    ...(label && { label: label.slice(0, 40) }),
    ...(submitLabel && { formSubmitLabel: submitLabel.slice(0, 40) }),
    ...((/\b(?:drag|draggable|sortable)\b/i.test(moving) ||
      attribute(element, 'draggable') === 'true') && { isDraggable: true as const }),
    ...((isHidden || tag === 'CANVAS' || hidesInside(element)) && { isHidden: true as const }),
  };
}
