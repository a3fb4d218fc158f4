import type { FocusedElementInfo, GuardWorld } from './pageFacts.ts';

/**
 * Finds what the next key would reach and describes it. Returns null if nothing has the focus. Runs in
 * the page, after `readInPage`, and can use nothing from outside.
 */
export function lookAtFocusInPage(): FocusedElementInfo | null {
  const MAX_HOPS = 16;
  const world = globalThis as GuardWorld;
  const { attribute, joined, textIn, tagOf, textsBy, nameOf, textOf, codeNameOf, ...read } =
    world.kelvoRead!;

  let focused = document.activeElement;
  let isHidden = false;
  for (let hop = 0; focused && hop < MAX_HOPS; hop += 1) {
    const within = read.documentIn(focused);
    isHidden = within === null;
    const inner: Element | null | undefined = (within ?? focused.shadowRoot)?.activeElement;
    if (!inner || inner === within?.body) break;
    focused = inner;
  }
  /** Where keys go if nothing inside the focused frame has the focus. */
  let keysGoTo = focused && read.documentIn(focused)?.body;
  if (!focused || ['BODY', 'HTML'].includes(tagOf(focused))) {
    // Some pages let Enter answer a dialog that is in front of everything else.
    const dialogs = document.querySelectorAll(
      'dialog[open], [role=alertdialog], [aria-modal=true]',
    );
    const dialog = Array.from(dialogs).find((each) => each.checkVisibility());
    if (!dialog) {
      world.kelvoFound = focused ? { target: focused, clickables: [], alsoReached: [] } : undefined;
      // While the focus is on its way into a frame, nothing here has it.
      return window.length > 0 ? { tag: 'BODY', isHidden: true } : null;
    }
    focused = dialog;
    keysGoTo = document.body;
  }
  const element = focused as HTMLInputElement;
  const { form } = element;
  const tag = tagOf(element);
  const root = element.getRootNode() as Document | ShadowRoot;
  const submit = Array.from(root.querySelectorAll<HTMLButtonElement>('button, input')).find(
    (each) => form && each.form === form && ['submit', 'image'].includes(each.type),
  );
  const isSameChoice = ({ type, name }: HTMLInputElement) =>
    type === 'radio' && element.type === type && element.name === name;
  const choices = Array.from(root.querySelectorAll('input')).filter(isSameChoice);
  /** Where a whole group has the focus, as with stars, the arrow keys choose one of its members. */
  const RADIOS = '[role=radio], [type=radio]';
  const isGroup =
    element.matches('[tabindex="0"]') &&
    !element.querySelector(`:is(a, button, input, select, textarea):not(${RADIOS})`);
  const member = isGroup ? element.querySelector(RADIOS) : null;
  const suggestion = root.getElementById(attribute(element, 'aria-activedescendant'));
  world.kelvoFound = {
    target: member ?? element,
    submit,
    suggestion: suggestion ?? undefined,
    clickables: read.clickablesFrom(member ?? element),
    alsoReached: [element, submit, ...choices, keysGoTo],
  };

  /** The text in a text field is not its name. */
  const isField = tag === 'INPUT' && !['submit', 'image', 'button', 'reset'].includes(element.type);
  const label =
    nameOf(element) ||
    textIn(element.labels?.[0]) ||
    attribute(element, 'placeholder') ||
    (isField || tag === 'TEXTAREA' ? '' : textOf(element) || codeNameOf(element));
  const role = member ? 'radio' : attribute(element, 'role');
  const moving = joined(
    attribute(element, 'aria-roledescription'),
    textsBy(element, 'aria-describedby'),
  );
  const isDraggable =
    attribute(element, 'draggable') === 'true' || /\b(?:drag|draggable|sortable)\b/i.test(moving);
  isHidden ||= tag === 'CANVAS' || read.hidesInside(element);
  return {
    tag,
    ...(tag === 'INPUT' && { type: element.type }),
    ...(role && { role }),
    ...(element.isContentEditable && { contentEditable: true }),
    ...(element.readOnly && { readOnly: true }),
    ...(label && { label: label.slice(0, 40) }),
    ...(isDraggable && { isDraggable }),
    ...(isHidden && { isHidden }),
  };
}
