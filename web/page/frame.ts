/*
 * Builds the window once and from then on only switches what is visible. Every place is opened at
 * the start, and its elements stay in the document while hidden. The address decides which one is
 * shown: a link changes the hash, and the hashchange event runs show, which hides the other places
 * and passes the rest of the address on to the current one.
 */
import { el, refocus } from '../../src/ui/elements.ts';
import { taskButton } from '../../src/ui/tasks.ts';
import { createQuestionNotice } from './cards/questionNotice.ts';
import { icon } from './icons.ts';
import { createClock } from './live/clock.ts';
import type { Place, PlaceContext } from './place.ts';

interface OpenPlace {
  readonly id: string;
  readonly name: string;
  readonly main: HTMLElement;
  readonly link: HTMLElement;
  readonly show: ReturnType<Place['open']>;
}

/** The window: a bar with all places on the left, and next to it the one in the address. */
export function showFrame(places: readonly Place[], context: PlaceContext): void {
  const open = places.map((place) => openPlace(place, context));
  const account = el(
    'div',
    { className: 'account' },
    el('strong', {}, context.account.name),
    taskButton('Sign out', context.signOut, { className: 'plain' }),
  );
  document.body.replaceChildren(
    el(
      'div',
      { className: 'window' },
      el(
        'aside',
        { className: 'rail' },
        logo(),
        el('nav', { ariaLabel: 'Places' }, ...open.map(({ link }) => link)),
        account,
      ),
      createQuestionNotice(context.cards),
      ...open.map(({ main }) => main),
      el('div', { className: 'notices' }),
    ),
  );

  const show = (): void => {
    // With #meetings/42, the id is "meetings" and the path is ["42"]. An id that no place has,
    // such as the empty one without a hash, leads to the first place. Splitting comes before
    // decoding, so an encoded slash stays inside its part.
    const [id, ...path] = location.hash.slice(1).split('/').map(decodeURIComponent);
    const target = open.find((place) => place.id === id) ?? open[0];
    // Read before the loop changes it: true if the place is just coming into view, false if only
    // the path within it has changed.
    const isOpened = target?.main.hidden === true;
    for (const place of open) {
      const isCurrent = place === target;
      place.main.hidden = !isCurrent;
      place.link.ariaCurrent = isCurrent ? 'page' : null;
    }
    if (!target) return;
    document.title = `${target.name} – Kelvo`;
    target.show(path, isOpened);
    refocus(target.main);
  };
  addEventListener('hashchange', show);
  show();
}

function openPlace(place: Place, context: PlaceContext): OpenPlace {
  const { id, name } = place;
  const bar = el('header', { className: 'bar' }, el('h1', {}, name));
  const log = el('section', { className: 'log', ariaLabel: name });
  const stage = el('div', { className: 'scroll' });
  const foot = el('div');
  const main = el(
    'main',
    { className: `place ${id}`, ariaLabel: name, tabIndex: -1, hidden: true },
    bar,
    el('div', { className: 'sides' }, log, el('section', { className: 'stage' }, stage, foot)),
  );
  const link = el('a', { href: `#${id}` }, icon(place.icon), name);
  // While a meeting is being recorded, every place shows that. The live place does so in its own bar.
  if (id === 'live') {
    link.append(
      el(
        'span',
        { className: 'running' },
        el('span', { className: 'dot' }),
        createClock(context.recorder),
      ),
    );
  }
  // main is still hidden when the place is opened, so the first call of show counts as opening it.
  return { id, name, main, link, show: place.open({ bar, log, stage, foot }, context) };
}

export function logo(): HTMLElement {
  return el('div', { className: 'logo' }, icon('live'), el('span', {}, 'Kelvo'));
}
