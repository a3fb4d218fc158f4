import type { GuardWorld } from './lookInPage.ts';

interface WatchedWorld extends GuardWorld {
  kelvoWatch?: { reached: string | undefined; end(): void };
}

/**
 * From `start` to `end`, input that reaches anything but what `lookInPage` saw last is stopped before
 * the page hears of it: between a look and a click the page may change. Gives at the end what the
 * input would have reached. Runs in the page and can use nothing from outside.
 */
export function watchInPage(moment: 'start' | 'end'): string | null {
  const INPUT =
    'pointerdown mousedown pointerup mouseup click dblclick keydown keypress beforeinput';
  /** For a program that ends in between: the engineer goes on using the window. */
  const LONGEST_MS = 30_000;

  const world = globalThis as WatchedWorld;
  const { reached } = world.kelvoWatch ?? {};
  world.kelvoWatch?.end();
  delete world.kelvoWatch;
  if (moment === 'end') return reached ?? null;

  const isExpected = (event: Event): boolean => {
    const target = event.composedPath()[0] as Element;
    const { element, activated, around, control } = world.kelvoSeen ?? {};
    if (target === element || activated?.includes(target)) return true;
    const isPointer = 'clientX' in event;
    return isPointer && (around?.has(target) === true || control?.contains(target) === true);
  };
  const judge = (event: Event): void => {
    if (!event.isTrusted || isExpected(event)) return;
    const target = event.composedPath()[0] as Element;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { tagName, ariaLabel, textContent } = target;
    watch.reached ??= `${tagName} ${(ariaLabel ?? textContent ?? '').trim().slice(0, 60)}`.trim();
  };
  const windows: Window[] = [window];
  for (const each of windows) {
    for (let index = 0; index < each.length && windows.length < 50; index += 1) {
      const frame = each[index];
      try {
        if (frame?.document) windows.push(frame);
      } catch {
        // Another site's: it can't be listened to.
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
  const timer = setTimeout(() => forAll('removeEventListener'), LONGEST_MS);
  const watch = {
    reached: undefined as string | undefined,
    end() {
      clearTimeout(timer);
      forAll('removeEventListener');
    },
  };
  world.kelvoWatch = watch;
  forAll('addEventListener');
  return null;
}
