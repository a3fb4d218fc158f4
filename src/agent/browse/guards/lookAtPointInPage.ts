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
  const { attribute, joined, tagOf, closest, nameOf, textOf, ...read } = world.kelvoRead!;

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

  const parts = Array.from(new Set([target, ...clickables]), (each) => {
    const isPage = ['BODY', 'HTML'].includes(tagOf(each));
    // The text of a container includes that of every button in it.
    const text = !isPage && read.hasShortText(each) ? textOf(each) : '';
    const words = joined(nameOf(each), attribute(each, 'role'), tagOf(each), text);
    return nameOf(each) || text ? words : joined(words, read.codeNameOf(each));
  });
  return {
    desc: parts.join(' | '),
    tag: tagOf(target),
    isHidden: target.localName === 'canvas' || read.hidesInside(target),
  };
}
