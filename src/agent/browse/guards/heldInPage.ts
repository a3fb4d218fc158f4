import type { GuardWorld, HeldValue } from './pageFacts.ts';

/**
 * Returns the facts about the value held by the element that the last look found, or null if it holds
 * no value. Runs in the page and can use nothing from outside.
 */
export function heldInPage(): HeldValue | null {
  const { kelvoRead, kelvoFound, kelvoTyped } = globalThis as GuardWorld;
  if (!kelvoFound) return null;
  const { target, clickables } = kelvoFound;
  const {
    BUTTONS,
    MENUS,
    attribute,
    joined,
    textIn,
    nameOf,
    textOf,
    parentOf,
    closest,
    isRecord,
    captionOf,
    lineOf,
  } = kelvoRead!;
  /** A password must never leave the page. */
  const TEXTS = `:is(${kelvoRead!.TEXTS}):not([type=password])`;
  const HELD = `${TEXTS}, select, [type=checkbox], [type=radio], [type=range], [role=switch], [role=checkbox], [role=radio], [role=slider], [role=spinbutton], [role=option], [role=menuitem], [role=menuitemradio], [role=menuitemcheckbox], [role=combobox], [aria-pressed]`;
  const SHORT = 40;
  const MAX_CHOICES = 12;
  const SENTENCE_WORDS = 4;

  /** Returns the button that opens the menu. It names the menu, or comes right before it. */
  const openerOf = (menu: Element): Element | undefined => {
    const id = CSS.escape(menu.id);
    const names = ['aria-controls~', 'aria-owns~', 'popovertarget'].map(
      (each) => `[${each}="${id}"]`,
    );
    const known = id && (menu.getRootNode() as Document).querySelector(names.join());
    const opener = known || menu.previousElementSibling;
    const isButton = opener && !opener.querySelector(`${BUTTONS}, a, [onclick], [role=button]`);
    const isOpener = isButton && (opener.matches(MENUS) || /[▾▼▿⌄⏷]$/.test(textIn(opener)));
    return isOpener && textIn(opener).length <= SHORT ? opener : undefined;
  };
  /** Many menus have no role. They have a button, or lie above the page, and their items are alike. */
  const popupAround = (item: Element): Element | undefined => {
    let around = parentOf(item);
    for (let depth = 0; around && depth < 3; depth += 1) {
      const { position, zIndex } = getComputedStyle(around);
      const isAbove = ['absolute', 'fixed'].includes(position) && zIndex !== 'auto';
      if (isAbove || openerOf(around)) {
        return around.querySelectorAll(item.localName).length > 1 ? around : undefined;
      }
      around = parentOf(around);
    }
    return undefined;
  };

  const [item] = clickables;
  const isView = item?.matches(`[role=tab], [role=treeitem], summary, [aria-expanded], ${MENUS}`);
  const popup = item && !isView ? popupAround(item) : undefined;
  const known = closest(
    (closest(target, 'label') as HTMLLabelElement | undefined)?.control ?? target,
    HELD,
  );
  const field = known ?? (popup && item);
  if (!field || isRecord(field)) return null;
  const input = field as HTMLInputElement;
  const list = closest(field, '[role=listbox], [role=menu]') ?? (known ? undefined : popup);
  const root = field.getRootNode() as Document;
  const menu = list ?? popupAround(field);
  const opener =
    menu && (openerOf(menu) ?? root.querySelector('[aria-haspopup][aria-expanded=true]'));
  const holder = opener || (list ?? field);
  const isText =
    field.matches(TEXTS) && !/^(?:number|date|time|month|week|datetime-local)$/.test(input.type);
  const isSwitch =
    field.matches('[role=switch], [switch], [role=slider], [type=range]') ||
    (input.type === 'checkbox' &&
      /switch|toggle/i.test(joined(field.className, field.parentElement?.className ?? '')));

  const TICKS = '[type=checkbox], [role=checkbox], [role=menuitemcheckbox]';
  const isTick = field.matches(TICKS);

  const GROUPS =
    'fieldset, form, aside, nav, [role=group], [role=toolbar], [role=search], [role=listbox], [role=menu], [role=tree]';

  const labels = Array.from(input.labels ?? []).flatMap((label) =>
    Array.from(label.childNodes).filter((part) => !part.contains(field)),
  );
  const label =
    joined(nameOf(field), ...labels.map((part) => (part.textContent ?? '').trim())) ||
    (field.matches('select') ? '' : textIn(input.labels?.[0]));
  /** Only a field without a name gets it from the text before it. */
  const before = !label && field.matches('input, select') && field.previousElementSibling;
  const isNamedBefore =
    before && !before.querySelector('*') && !before.matches(`${HELD}, ${BUTTONS}`);
  const name = joined(
    label,
    isNamedBefore ? textIn(before).slice(0, SHORT) : '',
    textIn(closest(field, 'fieldset')?.querySelector('legend')),
    field.matches('[role=radio]') ? nameOf(closest(field, '[role=radiogroup]') ?? field) : '',
    ...(list ? [nameOf(list), attribute(list, 'id')] : []),
    ...(opener
      ? [nameOf(opener), attribute(opener, 'placeholder'), textIn(opener).slice(0, SHORT)]
      : []),
    ...['placeholder', 'name', 'id'].map((each) => attribute(field, each)),
  );
  const places: string[] = [field.ownerDocument.location.pathname];
  let around: Element | null = holder;
  for (let depth = 0; around && depth < 6; depth += 1) {
    places.push(
      joined(...['class', 'id', 'role', 'aria-label'].map((each) => attribute(around!, each))),
    );
    around = parentOf(around);
  }
  // The menu may be in the same line as its button.
  const bar = menu && holder.parentElement?.contains(menu) ? holder.parentElement : holder;
  const line = lineOf(bar, `${TEXTS}, ${BUTTONS}, select`).map((each) =>
    joined(nameOf(each), attribute(each, 'placeholder'), attribute(each, 'type'), textOf(each)),
  );
  /** Filters show how much there is of each value. */
  const hasCount = Array.from(input.labels?.[0]?.children ?? []).some((each) =>
    /^\(?\d[\d.,]*k?\)?$/.test(textIn(each)),
  );
  // A list's heading says what it is for.
  const heading = isTick || input.type === 'radio' ? captionOf(field, 5) : '';
  places.push(heading);
  const tickList = (): { ticks: HTMLInputElement[]; list: Element | null } => {
    let list = field.parentElement;
    const ticksIn = () => Array.from(list?.querySelectorAll<HTMLInputElement>(TICKS) ?? []);
    for (let depth = 0; list && ticksIn().length < 2 && depth < 4; depth += 1) {
      list = list.parentElement;
    }
    return { ticks: ticksIn().slice(0, MAX_CHOICES), list };
  };
  const isTask = (): boolean => {
    const { ticks, list } = tickList();
    const isStruck = ticks
      .flatMap(({ labels }) => [labels?.[0], ...(labels?.[0]?.children ?? [])])
      .some((part) => part && getComputedStyle(part).textDecorationLine === 'line-through');
    const bars = list?.parentElement?.querySelectorAll('progress, [role=progressbar]');
    return isStruck || bars?.length === 1;
  };
  /** Filters offer words. What is to do is said in sentences. */
  const hasSentences = (): boolean =>
    tickList().ticks.some(
      (each) => textIn(each.labels?.[0] ?? each).split(' ').length >= SENTENCE_WORDS,
    );
  const choicesIn = (): Element[] => {
    if (field.matches('select')) return Array.from((field as unknown as HTMLSelectElement).options);
    if (list) {
      const items = list === popup ? field.localName : '[role=option], [role^=menuitem]';
      return Array.from(list.querySelectorAll(items));
    }
    if (input.type === 'radio') {
      const radios = Array.from(root.querySelectorAll<HTMLInputElement>('[type=radio]'));
      return radios
        .filter((each) => each.name === input.name && each.form === input.form)
        .map((each) => each.labels?.[0] ?? each);
    }
    const alike = ['[role=radio]', '[role=option]', '[aria-pressed]'].find((each) =>
      field.matches(each),
    );
    if (!alike) return [];
    // Each may be in an element of its own.
    const { parentElement: parent } = field;
    const group = parent?.querySelectorAll(alike).length === 1 ? parent.parentElement : parent;
    return Array.from(group?.querySelectorAll(alike) ?? []);
  };
  const choices = choicesIn()
    .slice(0, MAX_CHOICES)
    .map((each) => (nameOf(each) || textIn(each) || 'any').slice(0, SHORT));
  const written = kelvoTyped?.has(field)
    ? ''
    : ((isText ? input.value : undefined) ?? textIn(field));

  const cell = closest(holder, 'td, [role=gridcell], [role=cell]');
  const table = cell && closest(cell, 'table, [role=grid], [role=treegrid], [role=table]');
  const form = (holder as HTMLInputElement).form ?? closest(holder, 'form');
  const buttons = form ? Array.from(root.querySelectorAll<HTMLButtonElement>(BUTTONS)) : [];
  const hasButton = buttons.some(
    (each) => each.form === form && ['submit', 'image'].includes(each.type),
  );
  let near = form ? null : field.parentElement;
  for (let depth = 0; near && depth < 3 && !near.querySelector(BUTTONS); depth += 1) {
    near = near.parentElement;
  }
  const [button, ...others] = near?.querySelectorAll(BUTTONS) ?? [];
  const isAlone = button && others.length === 0 && near!.querySelectorAll(TEXTS).length === 1;
  return {
    kind: isSwitch ? 'switch' : isText ? 'text' : isTick ? 'tick' : 'choice',
    name,
    place: joined(...places),
    value: (choices[0] ?? written).slice(0, SHORT),
    ...(choices.length > 0 && { choices }),
    ...(opener && { opener: textIn(opener).slice(0, SHORT) }),
    // The first cell contains the checkbox that selects the row.
    isInRow:
      Boolean(table?.querySelector('th, [role=columnheader]')) &&
      (input.type !== 'checkbox' || cell?.previousElementSibling !== null),
    isGrouped:
      (cell && !cell.previousElementSibling) || closest(field, GROUPS) !== undefined || hasCount,
    ...(heading !== '' && { heading }),
    ...(isTick && isTask() && { isTask: true }),
    ...(isTick && hasSentences() && { hasSentences: true }),
    ...(line.length > 0 && { line }),
    hasButton,
    beside: isAlone ? joined(nameOf(button), textOf(button)) : '',
  };
}
