import type { GuardWorld } from './pageFacts.ts';

interface WatchedWorld extends GuardWorld {
  kelvoWatch?: {
    readonly page: Element;
    reached: string | undefined;
    continueWatching(): void;
    end(): void;
  };
}

/**
 * From `start` to `end`, stops all input that would reach anything but the element that was looked at
 * last, before the page notices: the page may change between a look and a click. Returns what the input
 * would have reached, or null. `ask` does so in between, and also reports a page that has replaced the
 * watched one. Runs in the page and can use nothing from outside.
 */
export function watchInPage(moment: 'start' | 'ask' | 'end'): string | null {
  const INPUT =
    'pointerdown mousedown pointerup mouseup click dblclick keydown keypress beforeinput';
  /** In case the program ends in between: the engineer goes on using the window. */
  const MAX_WATCH_MS = 30_000;

  const world = globalThis as WatchedWorld;
  if (moment === 'ask') {
    const { kelvoWatch: now } = world;
    if (now?.page !== document.documentElement) return 'another page';
    now.continueWatching();
    return now.reached ?? null;
  }
  const { reached } = world.kelvoWatch ?? {};
  world.kelvoWatch?.end();
  if (moment === 'end') return reached ?? null;

  const typed = (world.kelvoTyped ??= new WeakSet());
  const { path = [], alsoReached = [] } = world.kelvoFound ?? {};
  const [seen] = path;
  /** Everything inside is the same control. */
  const control = path.find((each) => each.matches('button, a, [role=button]'));
  const host = control && (control.getRootNode() as Partial<ShadowRoot>).host;
  const textNow = () => `${control?.textContent} ${host?.textContent}`;
  const originalText = textNow();
  const link = path.find((each) => each.matches('a')) as HTMLAnchorElement | undefined;
  const originalHost = link?.hostname;
  const isExpected = (event: Event): boolean => {
    // Events that follow a stopped key or press are stopped too.
    if (watch.reached !== undefined) return false;
    // A harmless button may have turned into one that changes something.
    const isSame = textNow() === originalText;
    if (['pointerdown', 'keydown'].includes(event.type) && !isSame) return false;
    // Pages may change a link while it is pressed.
    if (event.type === 'click' && link?.hostname !== originalHost) return false;
    const target = event.composedPath()[0] as Element;
    if (target === seen || alsoReached.includes(target)) return true;
    const isPointer = 'clientX' in event;
    // These get the click if the page replaces the element in the meantime.
    return isPointer && (path.includes(target) || event.composedPath().includes(control!));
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
  // The element may be in a frame inside a shadow root, which no document lists.
  const lookedAt = seen?.ownerDocument.defaultView;
  if (lookedAt && lookedAt !== window) windows.push(lookedAt);
  /** Frames of other sites can't be listened to, and one could slide under the pointer. */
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
        // The frame has gone to another site in the meantime. Its listeners went with the old page.
      }
    }
  };
  const end = (): void => {
    clearTimeout(timer);
    forAll('removeEventListener');
    for (const { style, usual } of closed) style.pointerEvents = usual;
    delete world.kelvoWatch;
  };
  let timer = setTimeout(end, MAX_WATCH_MS);
  const continueWatching = (): void => {
    clearTimeout(timer);
    timer = setTimeout(end, MAX_WATCH_MS);
  };
  const watch = {
    page: document.documentElement,
    reached: undefined as string | undefined,
    continueWatching,
    end,
  };
  world.kelvoWatch = watch;
  for (const { style } of closed) style.setProperty('pointer-events', 'none', 'important');
  forAll('addEventListener');
  return null;
}
