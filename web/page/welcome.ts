/*
 * Draws the screens that take up the whole page: outside the app, at sign-in and after a failure.
 * Each goes through `welcome`, which replaces everything in the body, so they need no cleaning up
 * and can follow each other in any order.
 */
import { el, quiet } from '../../src/ui/elements.ts';
import { reasonOf } from '../../src/ui/messages.ts';
import type { Account } from '../../standins/backEnd/accounts.ts';
import { logo } from './frame.ts';

/** Shown if the page is opened in a normal browser, where no program exposes anything to it. */
export function showOutside(): void {
  welcome(
    'Kelvo has its own window',
    quiet('This page is part of the Kelvo desktop app. Open it there to see your meetings.'),
    el('p', {}, el('a', { className: 'button main', href: 'download' }, 'Get the app')),
  );
}

export function showSignIn(accounts: readonly Account[], choose: (account: Account) => void): void {
  welcome(
    'Who is working today?',
    el(
      'ul',
      { className: 'people' },
      ...accounts.map((account) => {
        const button = el(
          'button',
          { type: 'button', className: 'person' },
          el('strong', {}, account.name),
          el('span', { className: 'quiet' }, account.email),
        );
        // A click only reports the account. This screen stays until the caller draws something
        // else.
        button.addEventListener('click', () => choose(account));
        return el('li', {}, button);
      }),
    ),
    quiet(
      'These are sample accounts. By signing in you accept the ',
      el('a', { href: 'terms', target: '_blank' }, 'terms'),
      '.',
    ),
  );
}

/**
 * Accepts whatever was thrown, not just an `Error`, and leaves the wording to `reasonOf`.
 */
export function showFailure(error: unknown): void {
  welcome('Something is wrong', el('p', { className: 'problem' }, reasonOf(error)));
}

function welcome(title: string, ...children: Node[]): void {
  document.body.replaceChildren(
    el('main', { className: 'welcome' }, logo(), el('h1', {}, title), ...children),
  );
}
