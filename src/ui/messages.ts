import { type Child, el, refocus } from './elements.ts';

/** Returns what went wrong, in a sentence for the engineer. */
export function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** For a failure that the user doesn't need to know about. */
export function note(error: unknown): void {
  console.warn(reasonOf(error));
}

let announcements: HTMLElement | undefined;

/**
 * Has a screen reader read a text aloud, once it has finished what it is saying, if what the text is
 * about is visible. Elements that appear on the page would be read in any order, and again later.
 */
export function announce(text: string, about = document.body): void {
  if (text === '' || !about.checkVisibility()) return;
  if (!announcements) {
    announcements = el('div', { className: 'announced', role: 'log' });
    document.documentElement.append(announcements);
  }
  const line = el('p', {}, text);
  // Nothing is read that appears together with its region.
  setTimeout(() => announcements?.append(line), 100);
  setTimeout(() => line.remove(), 5000);
}

/** A failure in plain words, together with the exact ones of whatever failed. */
export class ExplainedFailure extends Error {
  readonly exactWords: string;
  constructor(plainWords: string, exactWords: string) {
    super(plainWords);
    this.exactWords = exactWords;
  }
}

let toasts: HTMLElement | undefined;

function addToast(className: string, text: string, ...more: Child[]): HTMLElement {
  if (!toasts) {
    toasts = el('div', { className: 'toasts' });
    document.documentElement.append(toasts);
  }
  const message = el('div', { className }, el('p', {}, text), ...more);
  toasts.append(message);
  announce(text);
  return message;
}

/**
 * Shows a short message that disappears automatically, or when the returned function is called because
 * it is no longer true.
 */
export function toast(text: string, kind: 'info' | 'error' = 'info'): () => void {
  const message = addToast(kind === 'error' ? 'problem' : '', text);
  const remove = (): void => message.remove();
  setTimeout(remove, readingMs(text, kind === 'error' ? 9000 : 4000));
  return remove;
}

const readingMs = (text: string, leastMs: number): number => Math.max(leastMs, text.length * 60);

/** Call this when the page goes on to something else: earlier failures aren't about that. */
export function forgetFailures(): void {
  for (const message of toasts?.querySelectorAll('.failure') ?? []) message.remove();
}

/**
 * Shows why something failed until the user dismisses it or the returned function is called. Once there
 * was time to read it, it also disappears together with the control that the user had used. If they had
 * already left that, it waits for them.
 */
export function showFailure(error: unknown, control: HTMLElement): () => void {
  const text = reasonOf(error);
  const dismiss = el('button', { type: 'button', className: 'button plain' }, 'Dismiss');
  const exactWords = error instanceof ExplainedFailure && error.exactWords;
  const message = addToast(
    'problem failure',
    text,
    dismiss,
    exactWords && el('details', {}, el('summary', {}, 'Details'), el('pre', {}, exactWords)),
  );
  const gone = new ResizeObserver(() => control.checkVisibility() || remove());
  const remove = (): void => {
    gone.disconnect();
    message.remove();
  };
  dismiss.addEventListener('click', () => {
    remove();
    refocus(control);
  });
  const followControl = (): void => {
    if (!control.checkVisibility()) remove();
    else if (message.isConnected) gone.observe(control);
  };
  if (control.checkVisibility()) setTimeout(followControl, readingMs(text, 9000));
  return remove;
}
