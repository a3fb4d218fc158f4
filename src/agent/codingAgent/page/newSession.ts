import { choice, el } from '../../../ui/elements.ts';
import { toast } from '../../../ui/messages.ts';
import { part } from './part.ts';

/** The form that asks for a new session. */
export function createNewSession() {
  const form = part<HTMLFormElement>('new');
  const request = part<HTMLInputElement>('request');
  const ticket = part<HTMLInputElement>('ticket');
  const places = part('places');
  const options = () => [...places.querySelectorAll('input')];
  let offered: string | undefined;

  // A ticket belongs to its project's repository, unless the engineer then chooses another.
  ticket.addEventListener('change', () => {
    const [projectKey = ''] = ticket.value.trim().toUpperCase().split('-', 1);
    if (projectKey === '') return;
    for (const option of options()) option.checked = option.value === projectKey;
  });

  return {
    /** Takes the repositories' folders by their keys. Where to work is the engineer's choice. */
    offer(repoMap: Readonly<Record<string, string>>): void {
      const repositories = Object.entries(repoMap);
      if (JSON.stringify(repositories) === offered) return;
      offered = JSON.stringify(repositories);
      const chosen = options().find(({ checked }) => checked)?.value;
      places.replaceChildren(
        ...repositories.map(([projectKey, path]) =>
          place(projectKey, path.replace(/^.*[\\/]/, ''), projectKey),
        ),
        place('scratch', 'New project', 'in an empty folder'),
      );
      for (const option of options()) if (option.value === chosen) option.checked = true;
    },
    /** Returns what the engineer typed and chose. */
    read: () => ({
      request: request.value.trim(),
      ticket: ticket.value.trim(),
      target: options().find(({ checked }) => checked)?.value ?? '',
    }),
    askWhere(): void {
      toast('Choose where Kelvo should work.');
      options()[0]?.focus();
    },
    clear: () => form.reset(),
  };
}

function place(target: string, name: string, hint: string): HTMLElement {
  return choice(el('input', { type: 'radio', name: 'place', value: target }), name, hint);
}
