import type { ElementAtPoint, GuardWorld } from './pageFacts.ts';

export interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * Finds what a click at that point would reach and describes it. The point is in pixels of the
 * viewport. Runs in the page, after `readInPage`, and can use nothing from outside.
 */
export function lookAtPointInPage({ x, y }: Point): ElementAtPoint {
  const MAX_HOPS = 16;
  const world = globalThis as GuardWorld;
  const { attribute, joined, tagOf, parentOf, closest, nameOf, textOf, ...read } = world.kelvoRead!;

  let target = document.elementFromPoint(x, y);
  for (let hop = 0; target && hop < MAX_HOPS; hop += 1) {
    const within = read.documentIn(target);
    if (within === null) {
      world.kelvoFound = undefined;
      return { desc: joined('IFRAME', nameOf(target)), tag: 'IFRAME', isHidden: true };
    }
    if (within) {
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
    }
    const root = within ?? target.shadowRoot;
    let inner: Element | null | undefined = root?.elementFromPoint(x, y);
    if (inner === target) {
      // The point is on the element's own words, which a button inside shows.
      inner = root!.elementsFromPoint(x, y).find((each) => each.getRootNode() === root);
    }
    if (!inner) break;
    target = inner;
  }
  if (!target) {
    world.kelvoFound = undefined;
    return { desc: '', tag: '', isHidden: false };
  }
  const clickables = read.clickablesFrom(target);
  const { control: activated } = (closest(target, 'label') ?? {}) as Partial<HTMLLabelElement>;
  world.kelvoFound = { target, clickables, alsoReached: [activated] };

  /** The text of a container includes that of every button in it. */
  const isAround = (element: Element) =>
    ['BODY', 'HTML'].includes(tagOf(element)) ||
    (element.childElementCount > 0 && !read.hasShortText(element));
  const parts: string[] = [];
  let isInside = true;
  let depth = 0;
  for (let each: Element | null = target; each; each = parentOf(each)) {
    const isClickable = clickables.includes(each);
    if (isClickable || (isInside && depth < 4)) {
      const saysText = isClickable
        ? isInside || tagOf(each) === 'BUTTON'
        : each === target && !isAround(each);
      const name = nameOf(each);
      const text = saysText ? textOf(each) : '';
      const code = isClickable && !name && !text ? read.codeNameOf(each) : '';
      parts.push(joined(name, attribute(each, 'role'), tagOf(each), text, code));
      const { control } = each as HTMLLabelElement;
      if (control && control !== target) parts.push(joined(nameOf(control), tagOf(control)));
    }
    isInside &&= !isClickable;
    depth += 1;
  }
  return {
    desc: parts.join(' | '),
    tag: tagOf(target),
    isHidden: target.localName === 'canvas' || read.hidesInside(target),
  };
}
