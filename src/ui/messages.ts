import { el } from './elements.ts';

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

let toasts: HTMLElement | undefined;

/**
 * Shows a short message that disappears automatically, or when the returned function is called because
 * it is no longer true.
 */
export function toast(text: string, kind: 'info' | 'error' = 'info'): () => void {
  if (!toasts) {
    toasts = el('div', { className: 'toasts' });
    document.documentElement.append(toasts);
  }
  const message = el('p', { className: kind === 'error' ? 'problem' : '' }, text);
  toasts.append(message);
  announce(text);
  const remove = (): void => message.remove();
  // Long enough to be read.
  setTimeout(remove, Math.max(kind === 'error' ? 9000 : 4000, text.length * 60));
  return remove;
}
