/** What a control says of itself, and what would follow from it. */
export interface ControlFacts {
  /** Where its link or its form leads. */
  readonly address?: string;
  /** What the dialog around it asks. */
  readonly question?: string;
}

export interface ElementAtPoint extends ControlFacts {
  /** The element and those around it, up to the one that a click there activates. */
  readonly desc: string;
  /** As the document has it; empty when nothing is there. */
  readonly tag: string;
  /** The point lies in a frame or a shadow root that can't be looked into. */
  readonly isHidden: boolean;
}

export interface FocusedElementInfo extends ControlFacts {
  readonly tag: string;
  /** Of an INPUT. */
  readonly type?: string;
  readonly role?: string;
  readonly contentEditable?: true;
  readonly label?: string;
  /** What Enter presses: the element's highlighted suggestion, or else its form's button. */
  readonly formSubmitLabel?: string;
  /** Space picks it up, and the arrow keys move it. */
  readonly isDraggable?: true;
  /** The focus is somewhere inside, where it can't be seen. */
  readonly isHidden?: true;
}

/** Where to look: at a point of the viewport, or at what has the focus. */
export type Place = { readonly x: number; readonly y: number } | 'focus';

/** What was looked at last, for `watchInPage`. Each document has its own, out of the page's reach. */
export interface GuardWorld {
  kelvoSeen?: {
    readonly element: Element | null;
    /** What it activates, and where the keys of an empty frame go. */
    readonly activated: readonly (Element | null | undefined)[];
    /** Those around it. They get the click when the page replaces it meanwhile. */
    readonly around: ReadonlySet<EventTarget>;
    /** The button or link that it belongs to: whatever is inside is the same control. */
    readonly control: Element | undefined;
  };
}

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

  const attribute = (element: Element, name: string) => element.getAttribute(name)?.trim() ?? '';
  const joined = (...words: readonly string[]) => words.filter(Boolean).join(' ');
  const textIn = (element: Element | null | undefined) =>
    ((element as HTMLElement | null)?.innerText ?? element?.textContent ?? '')
      .replace(/\s+/g, ' ')
      .trim();
  const typeOf = (element: Element) => (element as HTMLInputElement).type;
  const parentOf = (element: Element): Element | null =>
    element.assignedSlot ??
    element.parentElement ??
    (element.getRootNode() as Partial<ShadowRoot>).host ??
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
    if (element.tagName === 'SELECT') {
      return textIn((element as HTMLSelectElement).selectedOptions[0]);
    }
    const { value } = element as HTMLInputElement;
    const text = textIn(element) || (typeOf(element) !== 'password' && String(value ?? ''));
    return text ? text.slice(0, LABEL_LENGTH) : '';
  };
  /** Every button of the page stands in the text of what is around them. */
  const isAround = (element: Element) =>
    ['BODY', 'HTML'].includes(element.tagName) ||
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
    const codes = [element, ...inside].flatMap((each) =>
      ['class', 'id', 'name', 'data-testid', 'data-icon', 'href', 'src'].map(
        (name) => attribute(each, name).split('/').at(-1) ?? '',
      ),
    );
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
    CLICKABLE_TAGS.includes(element.tagName) ||
    CLICKABLE_ROLES.test(attribute(element, 'role')) ||
    // Pages make buttons of plain elements, too. The pointer shows where one ends.
    (hasPointer(element) &&
      !hasPointer(parentOf(element)) &&
      textIn(element).length <= LABEL_LENGTH);

  const describe = (target: Element): string => {
    const parts: string[] = [];
    let isInside = true;
    let depth = 0;
    for (let each: Element | null = target; each; each = parentOf(each)) {
      const clickable = isClickable(each);
      if (clickable || (isInside && depth < 4)) {
        const saysText = clickable
          ? isInside || each.tagName === 'BUTTON'
          : each === target && !isAround(each);
        const name = nameOf(each);
        const text = saysText ? textOf(each) : '';
        const code = clickable && !name && !text ? codeNameOf(each) : '';
        parts.push(joined(name, attribute(each, 'role'), each.tagName, text, code));
        const control = (each as HTMLLabelElement).control;
        if (control && control !== target) parts.push(joined(nameOf(control), control.tagName));
      }
      isInside &&= !clickable;
      depth += 1;
    }
    return parts.join(' | ');
  };
  const closest = (element: Element, selector: string): Element | undefined => {
    let around: Element | null = element;
    while (around && !around.matches(selector)) around = parentOf(around);
    return around ?? undefined;
  };
  const factsOf = (element: Element, enters = false): ControlFacts => {
    const control = closest(element, 'a[href], area[href], button, input') as
      | (HTMLAnchorElement & HTMLInputElement)
      | undefined;
    const { form } = control ?? {};
    const isSubmit = form && (enters || ['submit', 'image'].includes(control?.type ?? ''));
    // A form's own properties may be covered by its fields.
    const action = control?.getAttribute('formaction') ?? form?.getAttribute('action') ?? '';
    const isAddress = URL.canParse(action, element.baseURI);
    const submitted = isSubmit && isAddress ? new URL(action, element.baseURI).href : undefined;
    const address = submitted ?? control?.href;
    const dialog = closest(element, 'dialog, [role=dialog], [role=alertdialog]');
    const heading = dialog?.querySelector('h1, h2, h3, h4, h5, h6, [role=heading], legend');
    const question = dialog && (nameOf(dialog) || textIn(heading) || textIn(dialog).slice(0, 100));
    return { ...(address && { address }), ...(question && { question }) };
  };

  /** Whether a closed shadow root shows something in the element's place: then no child appears. */
  const hidesInside = (element: Element): boolean => {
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
  const remember = (
    element: Element | null,
    ...activated: readonly (Element | null | undefined)[]
  ): void => {
    const around = new Set<EventTarget>();
    for (let each = element; each; each = parentOf(each)) around.add(each);
    const control = element ? closest(element, 'button, a') : undefined;
    (globalThis as GuardWorld).kelvoSeen = { element, activated, around, control };
  };

  if (place !== 'focus') {
    let { x, y } = place;
    let target = document.elementFromPoint(x, y);
    for (let hop = 0; target && hop < MAX_HOPS; hop += 1) {
      let inner: Element | null | undefined;
      if (FRAMES.includes(target.tagName)) {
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
    const isHidden = hidesInside(target);
    return { desc: describe(target), tag: target.tagName, isHidden, ...factsOf(target) };
  }

  let focused = document.activeElement;
  let isHidden = false;
  for (let hop = 0; focused && hop < MAX_HOPS; hop += 1) {
    let inner = focused.shadowRoot?.activeElement;
    if (FRAMES.includes(focused.tagName)) {
      const within = documentIn(focused);
      isHidden = !within;
      inner = within?.activeElement === within?.body ? null : within?.activeElement;
    }
    if (!inner) break;
    focused = inner;
  }
  if (!focused || ['BODY', 'HTML'].includes(focused.tagName)) {
    remember(focused);
    return null;
  }
  const element = focused as HTMLInputElement;
  const { form, tagName: tag } = element;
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
  // Without a focus of its own, a frame's keys go to its body.
  remember(element, submit, FRAMES.includes(tag) ? documentIn(element)?.body : null);
  return {
    tag,
    ...(tag === 'INPUT' && { type: element.type }),
    ...(role && { role }),
    ...(element.isContentEditable && { contentEditable: true as const }),
    ...(label && { label: label.slice(0, 40) }),
    ...(submitLabel && { formSubmitLabel: submitLabel.slice(0, 40) }),
    ...(/\b(?:drag|draggable|sortable)\b/i.test(moving) && { isDraggable: true as const }),
    ...((isHidden || hidesInside(element)) && { isHidden: true as const }),
    ...factsOf(submit ?? element, true),
  };
}
