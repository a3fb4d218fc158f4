import type { GuardWorld, HeldValue } from './pageFacts.ts';

/**
 * Returns the facts about the value held by the element that the last look found, or null if it holds
 * no value. Runs in the page and can use nothing from outside.
 */
export function heldInPage(): HeldValue | null {
  const { kelvoRead, kelvoFound, kelvoTyped } = globalThis as GuardWorld;
  if (!kelvoFound) return null;
  const { target, clickables, suggestion } = kelvoFound;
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
    layerOf,
    borderOf,
    widgetOf,
    captionOf,
    lineOf,
  } = kelvoRead!;
  /** A password must never leave the page. */
  const TEXTS = `:is(${kelvoRead!.TEXTS}):not([type=password], [type=hidden])`;
  const HELD = `${TEXTS}, select, [type=checkbox], [type=radio], [type=range], [role=switch], [role=checkbox], [role=radio], [role=slider], [role=spinbutton], [role=option], [role=menuitem], [role=menuitemradio], [role=menuitemcheckbox], [role=combobox], [aria-pressed]`;
  const OPENERS = `${TEXTS}, ${MENUS}, [role=combobox], [aria-expanded], ${BUTTONS}, [role=button]`;
  const SEARCHES = '[type=search]:not([role=combobox])';
  const LISTS = '[role=listbox], [role=menu]';
  const HEADINGS = 'h1, h2, h3, h4, h5, h6, [role=heading]';
  const SHORT = 40;
  const MAX_CHOICES = 12;
  const SENTENCE_WORDS = 4;
  /** How far a menu may be from its field, and their edges from each other. */
  const [GAP, SHIFT] = [14, 16];

  const root = target.getRootNode() as Document;
  const isBeside = (menu: Element, field: Element): boolean => {
    const [over, under] = [menu, widgetOf(field)].map((each) => each.getBoundingClientRect());
    const isNear = [over!.top - under!.bottom, under!.top - over!.bottom].some(
      (gap) => Math.abs(gap) <= 2 * GAP,
    );
    const middleOf = ({ left, right }: DOMRect) => (left + right) / 2;
    const shifts = [
      over!.left - under!.left,
      over!.right - under!.right,
      middleOf(over!) - middleOf(under!),
    ];
    return isNear && shifts.some((shift) => Math.abs(shift) <= SHIFT);
  };
  /** Returns what is right above or below the element. */
  const besides = (element: Element): Element[] => {
    const { top, bottom, left, right } = element.getBoundingClientRect();
    return [top - GAP, bottom + GAP].flatMap((y) =>
      [left + GAP, (left + right) / 2, right - GAP].flatMap(
        (x) => root.elementFromPoint(x, y) ?? [],
      ),
    );
  };
  /** Returns the field or button that opened the menu: it names the menu, or is right beside it. */
  const openerOf = (menu: Element): Element | undefined => {
    const naming = root.querySelectorAll('[aria-controls], [aria-owns], [popovertarget]');
    const named = Array.from(naming).find((each) =>
      ['aria-controls', 'aria-owns', 'popovertarget'].some((name) => {
        const part = root.getElementById(attribute(each, name));
        return part && !menu.contains(each) && (menu.contains(part) || part === menu);
      }),
    );
    if (named) return named;
    const near = [root.activeElement, ...besides(menu)].flatMap((each) =>
      each
        ? (closest(each, OPENERS) ??
          Array.from(each.querySelectorAll(OPENERS)).slice(0, MAX_CHOICES))
        : [],
    );
    return near.find((each) => !menu.contains(each) && isBeside(menu, each));
  };
  /** A calendar above the page belongs to a field, even if that can't be found. */
  const isDay = (item: Element): boolean =>
    closest(item, 'td, [role=gridcell]') !== undefined && /^\d{1,2}$/.test(textIn(item));
  /** Many menus have no role. They lie above the page, beside their field or button. */
  const menuAround = (item: Element): Element | undefined => {
    const layer = layerOf(item);
    return layer && (openerOf(layer) || isDay(item)) ? layer : undefined;
  };
  /** Not every item of a menu can be told from its parts: some have neither a role nor a pointer. */
  const itemAt = (part: Element): Element => {
    const layer = layerOf(part);
    const clickable = clickables.find((each) => !layer || layer.contains(each));
    let each = part;
    while (layer && !clickable && each.parentElement?.childElementCount === 1) {
      each = each.parentElement;
    }
    return clickable ?? each;
  };
  /** Returns whether the field's menu or calendar is open. Enter and Tab choose what is highlighted there. */
  const isOpen = (opening: Element): boolean =>
    attribute(opening, 'aria-expanded') === 'true' ||
    besides(widgetOf(opening)).some((each) => {
      const layer = layerOf(each);
      return layer && !layer.contains(opening) && isBeside(layer, opening);
    });

  /** A record's steps are buttons in a row, numbered unless they are done: "✓ Offer", "2 Contract". */
  const stepAround = (part: Element): Element | undefined => {
    const button = closest(part, `${BUTTONS}, [role=button]`);
    const steps = button ? inLineWith(button, `${BUTTONS}, [role=button]`) : [];
    return steps.some((each, at) => at > 0 && isNumbered(each, at + 1)) ? button : undefined;
  };
  const isNumbered = (step: Element, number: number): boolean =>
    new RegExp(`^\\s*${number}[\\s.:)]*\\p{L}`, 'u').test(step.textContent ?? '');
  const inLineWith = (element: Element, selector: string): Element[] =>
    [element, ...lineOf(element, selector)].sort((one, other) =>
      one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1,
    );

  const start = suggestion ?? target;
  const around = closest(start, 'label') as HTMLLabelElement | undefined;
  // A field's menu may be inside its label.
  const labelled = (around && layerOf(start) === layerOf(around) && around.control) || start;
  const step = stepAround(labelled);
  const known = closest(labelled, HELD) ?? step;
  const item = itemAt(start);
  const isView = item.matches(`[role=tab], [role=treeitem], summary, [aria-expanded], ${MENUS}`);
  const popup = known || isView ? undefined : menuAround(item);
  const field = known ?? (popup && item);
  if (!field || isRecord(field)) return null;
  const input = field as HTMLInputElement;
  const list = closest(field, LISTS) ?? popup;
  const menu = list ?? menuAround(field);
  const opener = menu && openerOf(layerOf(field) ?? menu);
  /** The widget that shows the value. */
  const holder = widgetOf(opener || (list ?? field));
  const opens = field.matches('[role=combobox]') || (field.matches(TEXTS) && isOpen(field));
  /** Its words are a value, and no order. */
  const isValue =
    field.matches('select') ||
    field === step ||
    (popup && isDay(field)) ||
    (menu && opener?.matches(`${TEXTS}, [role=combobox], [aria-haspopup=listbox]`));

  const isText =
    field.matches(TEXTS) &&
    !opens &&
    !/^(?:number|date|time|month|week|datetime-local)$/.test(input.type);
  const isSwitch =
    field.matches('[role=switch], [switch], [role=slider], [type=range]') ||
    (input.type === 'checkbox' &&
      /switch|toggle/i.test(joined(field.className, field.parentElement?.className ?? '')));

  const TICKS = '[type=checkbox], [role=checkbox], [role=menuitemcheckbox]';
  const isTick = field.matches(TICKS) || field.querySelector(TICKS) !== null;
  // Until the agent chooses here, somebody else has.
  (globalThis as GuardWorld).kelvoOpener = isValue ? opener : undefined;

  const GROUPS =
    'fieldset, form, aside, nav, [role=group], [role=toolbar], [role=search], [role=listbox], [role=menu], [role=tree]';

  const ownLabelOf = (labelled: Element): string =>
    joined(
      ...Array.from((labelled as HTMLInputElement).labels ?? [])
        .flatMap((each) => Array.from(each.childNodes))
        .filter((part) => !part.contains(labelled))
        .map((part) => (part.textContent ?? '').trim()),
    );
  const label =
    joined(isValue ? '' : nameOf(field), ownLabelOf(field)) ||
    (field.matches('select') ? '' : textIn(input.labels?.[0]));
  const name = joined(
    label,
    // In front of a menu's item, there are others.
    list ? '' : captionOf(field),
    textIn(closest(field, 'fieldset')?.querySelector('legend')),
    field.matches('[role=radio]') ? nameOf(closest(field, '[role=radiogroup]') ?? field) : '',
    ...(list && !isValue ? [nameOf(list), attribute(list, 'id')] : []),
    ...(opener
      ? [
          nameOf(opener),
          ownLabelOf(opener) || captionOf(holder),
          attribute(opener, 'placeholder'),
          isValue ? '' : textIn(opener).slice(0, SHORT),
        ]
      : []),
    ...(isValue ? [] : ['placeholder', 'name', 'id'].map((each) => attribute(field, each))),
  );
  const places = [field.ownerDocument.location.pathname];
  for (let outer = parentOf(holder); outer && places.length < 7; outer = parentOf(outer)) {
    const { className, id, role, ariaLabel } = outer;
    places.push(joined(String(className), id, role ?? '', ariaLabel ?? ''));
  }
  const neighbours = lineOf(holder, `${TEXTS}, ${BUTTONS}, select, [role=combobox]`);
  /** A field's value says nothing about the others, unless it is a time. */
  const line = neighbours
    .filter((each) => !each.matches(BUTTONS) || each.matches(MENUS))
    .map((each) =>
      joined(
        nameOf(each),
        ownLabelOf(each),
        attribute(each, 'placeholder'),
        each.matches(SEARCHES) ? 'search' : '',
      ),
    );
  /** Returns what the field shows, unless that is only a hint or the agent has chosen it. */
  const shownIn = (each: Element): string => {
    if (kelvoTyped?.has(each)) return '';
    const frame = borderOf(each) ?? widgetOf(each);
    const shown = textOf(each) || (frame.matches('label') ? '' : textIn(frame));
    const hints = Array.from(frame.querySelectorAll('[class*=placeholder i], [aria-live]'), textIn);
    return hints
      .reduce((rest, hint) => rest.replace(hint, ''), shown)
      .trim()
      .slice(0, SHORT);
  };
  const lineValues = neighbours.map(shownIn);
  const block = closest(holder, ':is(body, main, [role=main]) > *');
  const fieldsAround = lineOf(holder, `${TEXTS}, select, [role=combobox]`).filter(
    (each) => block?.contains(each) && !each.matches(SEARCHES),
  );
  const isList = (block: Element): boolean => {
    for (let part: Element | undefined = block; part;) {
      if (part.matches(`${HEADINGS}, ${TEXTS}, ${BUTTONS}, select`)) return false;
      if (part.matches('table, ul, ol, pre, svg, canvas, [role=grid], [role=table], [role=list]')) {
        return true;
      }
      const parts: Element[] = Array.from(part.children).filter((each) => each.checkVisibility());
      const [first, second, third] = parts;
      const isAlike = [second, third].every(
        (each) => each?.localName === first?.localName && each?.className === first?.className,
      );
      const isColumn =
        second && second.getBoundingClientRect().top >= first!.getBoundingClientRect().bottom;
      if (third && isAlike && isColumn) return true;
      part = first;
    }
    return false;
  };
  const FIELDS = `${TEXTS}, select, [type=checkbox], [type=radio]`;
  const MAX_BAR = 120;
  const listBelow = (): Element | undefined => {
    const { bottom } = holder.getBoundingClientRect();
    for (let inner: Element | null = holder; inner; inner = parentOf(inner)) {
      for (let next = inner.nextElementSibling; next; next = next.nextElementSibling) {
        const { top, height } = next.getBoundingClientRect();
        const isMenu = getComputedStyle(next).zIndex !== 'auto';
        // There may be more filters in between.
        const isBelow = height > GAP && top >= bottom && !isMenu && !next.contains(start);
        const hasFields = next.matches(FIELDS) || next.querySelector(FIELDS) !== null;
        if (isBelow && !(hasFields && height < MAX_BAR)) return isList(next) ? next : undefined;
      }
    }
    return undefined;
  };
  // A list's heading says what it is for.
  const heading = isTick || input.type === 'radio' ? captionOf(field, 5) : '';
  places.push(heading);
  const isTask = (): boolean => {
    let list = field.parentElement;
    const ticksIn = () => Array.from(list?.querySelectorAll<HTMLInputElement>(TICKS) ?? []);
    for (let depth = 0; list && ticksIn().length < 2 && depth < 4; depth += 1) {
      list = list.parentElement;
    }
    const ticks = ticksIn().slice(0, MAX_CHOICES);
    const isStruck = ticks
      .flatMap(({ labels }) => [labels?.[0], ...(labels?.[0]?.children ?? [])])
      .some((part) => part && getComputedStyle(part).textDecorationLine === 'line-through');
    const bars = list?.parentElement?.querySelectorAll('progress, [role=progressbar]');
    // Filters offer words. What is to do is said in sentences.
    const hasSentences = ticks.some(
      (each) => textIn(each.labels?.[0] ?? each).split(' ').length >= SENTENCE_WORDS,
    );
    return isStruck || bars?.length === 1 || hasSentences;
  };
  const choicesIn = (): Element[] => {
    if (field.matches('select')) return Array.from((field as unknown as HTMLSelectElement).options);
    if (field === step) return inLineWith(field, `${BUTTONS}, [role=button]`);
    if (list) {
      return list === popup
        ? Array.from(field.parentElement!.children)
        : Array.from(list.querySelectorAll('[role=option], [role^=menuitem]'));
    }
    const alike = ['[type=radio]', '[role=radio]', '[role=option]', '[aria-pressed]'].find((each) =>
      field.matches(each),
    );
    return alike ? inLineWith(field, alike) : [];
  };
  const choices = choicesIn()
    .slice(0, MAX_CHOICES)
    .map((each) => {
      // An empty option of a list leaves out nothing. A star has no words either.
      const unnamed = each.matches('option, [role=option]') ? 'any' : '';
      return (nameOf(each) || textIn(each) || ownLabelOf(each) || unnamed).slice(0, SHORT);
    });
  const shown = shownIn(opener ?? field);

  const cell = closest(holder, 'td, [role=gridcell], [role=cell]');
  const table = cell && closest(cell, 'table, [role=grid], [role=treegrid], [role=table]');
  const form = ((opener || field) as HTMLInputElement).form ?? closest(holder, 'form');
  const buttons = form ? Array.from(root.querySelectorAll<HTMLButtonElement>(BUTTONS)) : [];
  const hasButton = buttons.some(
    (each) => each.form === form && ['submit', 'image'].includes(each.type),
  );
  return {
    kind: isSwitch ? 'switch' : isText ? 'text' : isTick ? 'tick' : 'choice',
    name,
    place: joined(...places),
    value: choices[0] ?? shown,
    shown: [shown, ...(field.matches(SEARCHES) ? [] : fieldsAround.map(shownIn))],
    ...(choices.length > 0 && { choices }),
    ...(opener && { opener: textIn(opener).slice(0, SHORT) }),
    ...(suggestion && { menu: 'open' }),
    ...(opens && { menu: isOpen(field) ? 'open' : 'closed' }),
    ...(isValue && { isValue: true }),
    ...(listBelow() && { isAboveList: true }),
    // The first cell contains the checkbox that selects the row.
    isInRow:
      Boolean(table?.querySelector('th, [role=columnheader]')) &&
      (input.type !== 'checkbox' || cell?.previousElementSibling !== null),
    isGrouped: (cell && !cell.previousElementSibling) || closest(field, GROUPS) !== undefined,
    ...(heading !== '' && { heading }),
    ...(isTick && isTask() && { isTask: true }),
    ...(neighbours.length > 0 && { line, lineValues }),
    hasButton,
  };
}
