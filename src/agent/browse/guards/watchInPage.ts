import type { GuardWorld } from './pageFacts.ts';

interface WatchedWorld extends GuardWorld {
  kelvoWatch?: {
    readonly page: Element;
    reached: string | undefined;
    goOn(): void;
    end(): void;
  };
}

/**
 * From `start` to `end`, input that reaches anything but what was looked at last is stopped before
 * the page hears of it: between a look and a click the page may change. Gives what the input would
 * have reached. To `ask` in between also tells of a page that has come in the place of the watched
 * one. Runs in the page and can use nothing from outside.
 */
export function watchInPage(moment: 'start' | 'ask' | 'end'): string | null {
  const INPUT =
    'pointerdown mousedown pointerup mouseup click dblclick keydown keypress beforeinput';
  /** For a program that ends in between: the engineer goes on using the window. */
  const LONGEST_MS = 30_000;

  const world = globalThis as WatchedWorld;
  if (moment === 'ask') {
    const { kelvoWatch: now } = world;
    if (now?.page !== document.documentElement) return 'another page';
    now.goOn();
    return now.reached ?? null;
  }
  const { reached } = world.kelvoWatch ?? {};
  world.kelvoWatch?.end();
  if (moment === 'end') return reached ?? null;

  const typed = (world.kelvoTyped ??= new WeakSet());
  const { parentOf, closest } = world.kelvoRead!;
  const { target: seen, alsoReached = [] } = world.kelvoFound ?? {};
  /** They get the click when the page replaces the element meanwhile. */
  const around = new Set<EventTarget>();
  for (let each = seen ?? null; each; each = parentOf(each)) around.add(each);
  /** Whatever is inside is the same control. */
  const control = seen && closest(seen, 'button, a, [role=button]');
  const said = control?.textContent;
  const isExpected = (event: Event): boolean => {
    // What follows a stopped key or press is stopped, too.
    if (watch.reached !== undefined) return false;
    // A button that said nothing of the kind may become an order.
    const isSame = control?.textContent === said;
    if (['pointerdown', 'keydown'].includes(event.type) && !isSame) return false;
    const target = event.composedPath()[0] as Element;
    if (target === seen || alsoReached.includes(target)) return true;
    const isPointer = 'clientX' in event;
    return isPointer && (around.has(target) || control?.contains(target) === true);
  };
  const judge = (event: Event): void => {
    if (!event.isTrusted) return;
    const target = event.composedPath()[0] as Element;
    if (isExpected(event)) {
      if (event.type === 'beforeinput') typed.add(target);
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
    const { tagName, ariaLabel, textContent } = target;
    watch.reached ??= `${tagName} ${(ariaLabel ?? textContent ?? '').trim().slice(0, 60)}`.trim();
  };
  const windows: Window[] = [window];
  // It may be in a frame of a shadow root, which no document lists.
  const lookedAt = seen?.ownerDocument.defaultView;
  if (lookedAt && lookedAt !== window) windows.push(lookedAt);
  /** Frames of other sites can't be listened to, and one may slide under the pointer. */
  const closed: { style: CSSStyleDeclaration; usual: string }[] = [];
  for (const each of windows) {
    for (const frame of each.document.querySelectorAll('iframe, frame, object, embed')) {
      const { contentDocument, contentWindow, style } = frame as HTMLIFrameElement;
      if (!contentDocument) closed.push({ style, usual: style.pointerEvents });
      else if (contentWindow && !windows.includes(contentWindow) && windows.length < 50) {
        windows.push(contentWindow);
      }
    }
  }
  const forAll = (change: 'addEventListener' | 'removeEventListener') => {
    for (const each of windows) {
      try {
        for (const name of INPUT.split(' ')) each[change](name, judge, true);
      } catch {
        // The frame has gone to another site meanwhile, and its listeners with the page that it showed.
      }
    }
  };
  const end = (): void => {
    clearTimeout(timer);
    forAll('removeEventListener');
    for (const { style, usual } of closed) style.pointerEvents = usual;
    delete world.kelvoWatch;
  };
  let timer = setTimeout(end, LONGEST_MS);
  const goOn = (): void => {
    clearTimeout(timer);
    timer = setTimeout(end, LONGEST_MS);
  };
  const watch = {
    page: document.documentElement,
    reached: undefined as string | undefined,
    goOn,
    end,
  };
  world.kelvoWatch = watch;
  for (const { style } of closed) style.setProperty('pointer-events', 'none', 'important');
  forAll('addEventListener');
  return null;
}
