/*
 * Lists the voices kept for the account from a single `list` call: first those that wait for a
 * decision, then the known ones. Each button settles one name through `resolve` on the bridge,
 * shows a message and awaits `onChanged`. The rows aren't changed here, so the caller has to have
 * the group drawn again.
 */
import { el, quiet } from '../../../src/ui/elements.ts';
import { toast } from '../../../src/ui/messages.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import { confirm, group, type Group } from '../ui.ts';
import { nameWith } from './nameWith.ts';
import { VERDICTS } from './verdicts.ts';

/**
 * The people whom Kelvo recognises by their voice, after those who are waiting for the engineer's
 * confirmation.
 */
export function knownVoices({ bridge, account }: Session, onChanged: () => Promise<void>): Group {
  // Several rows have a button with the same words, so its spoken label adds the name, as in “No:
  // Ana”.
  const resolve = (
    name: string,
    decision: 'confirm' | 'forget',
    label: string,
    done: string,
  ): HTMLElement =>
    taskButton(
      label,
      async () => {
        const { verdict } = await call(bridge.voiceprints.resolve(account.id, name, decision));
        // A verdict goes before `done`, because it tells how the decision ended: a confirmed voice
        // may still turn out to have too little speech.
        toast(verdict === undefined ? done : VERDICTS[verdict]);
        await onChanged();
      },
      { className: decision === 'confirm' ? '' : 'plain', ariaLabel: `${label}: ${name}` },
    );

  // Kept apart from `resolve` because this decision is final and needs a question first.
  const refuse = (name: string): HTMLElement =>
    taskButton(
      'Never learn this voice',
      async () => {
        const isSure = await confirm(
          `Never learn ${name}’s voice?`,
          'Kelvo won’t learn a voice with this name again. You can’t undo this.',
          'Never learn it',
        );
        // Nothing has been sent yet, so there is nothing to report or to draw again.
        if (!isSure) return;
        await call(bridge.voiceprints.resolve(account.id, name, 'decline'));
        toast(`Kelvo won’t learn ${name}’s voice.`);
        await onChanged();
      },
      { className: 'plain', ariaLabel: `Never learn this voice: ${name}` },
    );

  return group('Known voices', 'They stay on this computer.', async () => {
    const { people, pending } = await call(bridge.voiceprints.list(account.id));
    // Somebody who is only waiting for confirmation is enough for a list.
    if (people.length + pending.length === 0)
      return [quiet('Nobody yet. A voice appears here once you have named it in two meetings.')];
    // “No” and “Forget” send the same decision. Only `decline` also rules the name out for later.
    return [
      el(
        'ul',
        { className: 'things' },
        ...pending.map(({ name, meetings }) =>
          el(
            'li',
            {},
            nameWith(name, `Similar voices in ${meetings} meetings. Is it the same person?`),
            el(
              'span',
              {},
              el(
                'span',
                { className: 'row' },
                resolve(name, 'confirm', 'Yes, learn it', ''),
                resolve(name, 'forget', 'No', `${name} is forgotten.`),
              ),
              refuse(name),
            ),
          ),
        ),
        ...people.map(({ name, seconds, meetings }) =>
          el(
            'li',
            {},
            nameWith(
              name,
              `${seconds} s from ${meetings === 1 ? 'one meeting' : `${meetings} meetings`}`,
            ),
            resolve(name, 'forget', 'Forget', `${name} is forgotten.`),
          ),
        ),
      ),
    ];
  });
}
