import type { ControlFacts, ControlName, GuardWorld } from './pageFacts.ts';

/**
 * Collects the facts around the element that the last look found. Runs in the page and can use nothing
 * from outside.
 */
export function contextInPage(way: 'press' | 'enter'): ControlFacts {
  const { kelvoRead, kelvoFound } = globalThis as GuardWorld;
  if (!kelvoFound) return {};
  const { target, submit, clickables } = kelvoFound;
  const { TEXTS, BUTTONS, attribute, joined, textIn, nameOf, textOf, codeNameOf, closest } =
    kelvoRead!;
  const THINGS =
    '[role=tab], [role=option], [role=treeitem], [role=row], [type=checkbox], [type=radio], [role=checkbox], [role=radio], [role=menuitemcheckbox], [role=menuitemradio], summary, tr, label, select';
  /** Anything inside these is part of their name, unless it is a button. */
  const PARTS = '[role=tab], [role=option], [role=treeitem]';
  /** Links that look like buttons, or whose clicks are handled by a script. */
  const SCRIPTED =
    '[role=button], [class*=btn i], [class*=button i], [data-action], [data-ajax], [data-remote], [data-confirm], [data-turbo-confirm]';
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

  const questionOf = (): string => {
    const dialog = closest(target, DIALOGS);
    if (!dialog) return '';
    // Reading all of a long page would take too much time.
    const asksOnly =
      !dialog.querySelector(`${TEXTS}, select, table`) &&
      (dialog.textContent ?? '').length <= QUESTION_LENGTH;
    return joined(nameOf(dialog), textIn(asksOnly ? dialog : dialog.querySelector(HEADINGS)));
  };

  /** Returns whether the element is a column's title, which says what is below it. */
  const isTitle = (element: Element): boolean => {
    const heading = closest(element, 'th, [role=columnheader]');
    return (
      heading !== undefined &&
      (heading.hasAttribute('aria-sort') || textIn(heading) === textIn(element))
    );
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
  const namesOf = (element: Element): ControlName[] => {
    // The title of a card may well begin like an order.
    if (element.matches('[draggable=true]')) return [{ words: '', says: 'thing' }];
    const pressed = (element as HTMLLabelElement).control;
    if (pressed?.matches(`${BUTTONS}, [type=button], [type=file]`)) {
      return [{ words: joined(nameOf(pressed), textOf(pressed)), says: 'command' }];
    }
    const isThing =
      isTitle(element) ||
      onlyNavigates(element) ||
      element.matches(THINGS) ||
      (!element.matches(`${BUTTONS}, [role=button]`) && closest(element, PARTS));
    const says = isThing ? 'thing' : 'command';
    const names = [nameOf(element), textOf(element)].filter(Boolean);
    return names.some((words) => /[\p{L}\d]/u.test(words))
      ? names.map((words) => ({ words, says }))
      : [...names, codeNameOf(element)].map((words) => ({ words, says: 'code' }));
  };

  const isField = target.matches(TEXTS);
  const names = isField ? [{ words: '', says: 'thing' } as const] : clickables.flatMap(namesOf);
  const question = questionOf();
  return {
    ...(address && { address }),
    ...(method && { method }),
    ...(question && { question }),
    ...(names.length > 0 && { names }),
  };
}
