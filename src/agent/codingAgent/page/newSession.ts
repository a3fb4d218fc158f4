import { choice, el } from '../../../ui/elements.ts';
import { toast } from '../../../ui/messages.ts';
import { part } from './part.ts';

/** The form that asks for a new session. */
export function createNewSession() {
  const form = part<HTMLFormElement>('new');
  const request = part<HTMLTextAreaElement>('request');
  const ticket = part<HTMLInputElement>('ticket');
  const places = part('places');
  const options = () => [...places.querySelectorAll('input')];
  const chosen = () => options().find(({ checked }) => checked)?.value ?? '';
  const choose = (place: string): void => {
    for (const option of options()) option.checked = option.value === place;
  };
  let offered: string | undefined;
  let lastProject: string | undefined;

  // A ticket belongs to its project's repository, unless the engineer then chooses another. If it has
  // none, what they have chosen stays, but not what an earlier ticket has.
  ticket.addEventListener('change', () => {
    const [projectKey = ''] = ticket.value.trim().toUpperCase().split('-', 1);
    if (projectKey === '') return;
    const hasOwn = options().some(({ value }) => value === projectKey);
    if (hasOwn || chosen() === lastProject) choose(projectKey);
    lastProject = projectKey;
  });

  return {
    /** Takes the repositories' folders by their keys. Where to work is the engineer's choice. */
    offer(repoMap: Readonly<Record<string, string>>): void {
      const repositories = Object.entries(repoMap);
      if (JSON.stringify(repositories) === offered) return;
      offered = JSON.stringify(repositories);
      const earlier = chosen();
      places.replaceChildren(
        ...repositories.map(([projectKey, path]) =>
          place(projectKey, path.replace(/^.*[\\/]/, ''), projectKey),
        ),
        place('scratch', 'New project', 'in an empty folder'),
      );
      choose(earlier);
    },
    /** Returns what the engineer typed and chose. */
    read: () => ({
      request: request.value.trim(),
      ticket: ticket.value.trim(),
      target: chosen(),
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
