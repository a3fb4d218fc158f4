/*
 * Turns a `Problem` into its text above a retry button, which runs the caller's `tryAgain`. The
 * link to the settings is added only if `isInSettings` holds, and is exported for use without a
 * problem.
 */
import { el } from '../../src/ui/elements.ts';
import { taskButton } from '../../src/ui/tasks.ts';
import type { Problem } from './problems.ts';

/** Shows what went wrong, and what can be done about it. */
export function problemView(
  { text, isInSettings }: Problem,
  tryAgain: () => Promise<unknown>,
): HTMLElement {
  return el(
    'div',
    { className: 'remedies' },
    el('p', { className: 'problem' }, text),
    el(
      'div',
      { className: 'row' },
      taskButton('Try again', tryAgain),
      isInSettings && settingsLink(),
    ),
  );
}

export function settingsLink(): HTMLElement {
  return el('a', { className: 'button', href: '#settings/models' }, 'Open Settings');
}
