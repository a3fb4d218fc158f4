import type { GuardWorld } from './pageFacts.ts';

interface WatchedWorld extends GuardWorld {
  kelvoWatch?: {
    readonly page: Element;
    reached: string | null;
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
  const last = world.kelvoWatch;
  if (moment === 'ask') {
    if (last?.page !== document.documentElement) return 'another page';
    last.continueWatching();
    return last.reached;
  }
  last?.end();
  if (moment === 'end') return last?.reached ?? null;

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
    if (watch.reached !== null) return false;
    // A harmless button may have turned into one that changes something.
    const isSame = textNow() === originalText;
    if (['pointerdown', 'keydown'].includes(event.type) && !isSame) return false;
    // Pages may change a link while it is pressed.
    if (event.type === 'click' && link?.hostname !== originalHost) return false;
    // A click on an element's own words reaches the slot that shows them.
    const target = event
      .composedPath()
      .find((each) => (each as Element).localName !== 'slot') as Element;
    if (target === seen || alsoReached.includes(target)) return true;
    const isPointer = 'clientX' in event;
    // These get the click if the page replaces the element in the meantime.
    return isPointer && (path.includes(target) || event.composedPath().includes(control!));
  };
  let isPressed = false;
  const judge = (event: Event): void => {
    if (!event.isTrusted) return;
    const target = event.composedPath()[0] as Element;
    if (isExpected(event)) {
      if (event.type === 'beforeinput') typed.add(target);
      isPressed ||= event.type === 'mousedown';
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
    // The press has already opened the field's menu, and that is now under the pointer.
    const hasOpened = path.some((each) => each.matches('input, [aria-expanded=true]'));
    if (isPressed && hasOpened && /up$|^click/.test(event.type)) return;
    const { tagName, ariaLabel, textContent } = target;
    watch.reached ??= `${tagName} ${(ariaLabel ?? textContent ?? '').trim().slice(0, 60)}`.trim();
  };

  const ending = new AbortController();
  const { signal } = ending;
  // The element may be in a frame inside a shadow root, which no document lists.
  const windows = new Set<Window>([window, seen?.ownerDocument.defaultView ?? window]);
  for (const each of windows) {
    for (const name of INPUT.split(' ')) {
      each.addEventListener(name, judge, { capture: true, signal });
    }
    for (const frame of each.document.querySelectorAll('iframe, frame, object, embed')) {
      const { contentDocument, contentWindow, style } = frame as HTMLIFrameElement;
      if (!contentDocument) {
        // Frames of other sites can't be listened to, and one could slide under the pointer.
        const usual = style.pointerEvents;
        style.setProperty('pointer-events', 'none', 'important');
        signal.addEventListener('abort', () => (style.pointerEvents = usual));
      } else if (contentWindow && windows.size < 50) windows.add(contentWindow);
    }
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  const watch: NonNullable<WatchedWorld['kelvoWatch']> = {
    page: document.documentElement,
    reached: null,
    continueWatching() {
      clearTimeout(timer);
      timer = setTimeout(watch.end, MAX_WATCH_MS);
    },
    end() {
      clearTimeout(timer);
      ending.abort();
      delete world.kelvoWatch;
    },
  };
  watch.continueWatching();
  world.kelvoWatch = watch;
  return null;
}
