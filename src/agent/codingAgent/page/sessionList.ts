/*
 * Keeps one list entry per session, keyed by `ref`, and updates it in place. `show` drops entries
 * whose session is gone, adds new ones and refreshes the badges; `mark` only reaches entries that
 * `show` has already added.
 */
import { el } from '../../../ui/elements.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import { showState } from './labels.ts';
import { part } from './part.ts';

/** The list of sessions, newest first. Entries stay in place, and so does the keyboard's focus. */
export function createSessionList(onChoose: (ref: string) => void) {
  const list = part('sessions');
  const entries = new Map<string, { item: HTMLElement; badge: HTMLElement }>();

  function add({ ref, ticketKey, target, title }: CodingSessionRecord) {
    const badge = el('span');
    const head = ticketKey ?? (target === 'scratch' ? 'New project' : 'No ticket');
    const button = el(
      'button',
      { type: 'button' },
      el('strong', {}, head),
      el('span', { className: 'small' }, title),
      badge,
    );
    button.addEventListener('click', () => onChoose(ref));
    const entry = { item: el('li', {}, button), badge };
    entries.set(ref, entry);
    // `show` passes older sessions first, so A, B, C ends up as C, B, A.
    list.prepend(entry.item);
    return entry;
  }

  return {
    /** Takes the sessions in the order in which they were started. */
    show(sessions: readonly CodingSessionRecord[]): void {
      const refs = new Set(sessions.map(({ ref }) => ref));
      // Deleting from a Map while looping over it is well defined, so no entry is skipped.
      for (const [ref, { item }] of entries) {
        if (refs.has(ref)) continue;
        item.remove();
        entries.delete(ref);
      }
      for (const session of sessions) {
        // Only the badge follows later changes: an existing entry keeps the heading and title with
        // which it was added.
        const { badge } = entries.get(session.ref) ?? add(session);
        showState(badge, session.state);
      }
      part('no-sessions').hidden = sessions.length > 0;
    },
    mark(selected: string | undefined): void {
      for (const [ref, { item }] of entries) {
        item.firstElementChild!.ariaCurrent = ref === selected ? 'true' : null;
      }
    },
  };
}
