/*
 * Builds all settings pages at once, with an index of links in the log, and shows one of them in
 * the stage. The address picks the page: the returned function hides the others, marks the link
 * and refreshes the parts of the visible page.
 */
import { el } from '../../../src/ui/elements.ts';
import type { Place } from '../place.ts';
import { accountPage } from '../settings/account.ts';
import { codingAgentPage } from '../settings/codingAgent.ts';
import { computerUsePage } from '../settings/computerUse.ts';
import { connectionsPage } from '../settings/connections.ts';
import { meetingPage } from '../settings/meeting.ts';
import { modelsPage } from '../settings/models.ts';
import { phonePage } from '../settings/phone.ts';
import { projectPage } from '../settings/project.ts';

/** In the order of the index. */
const PAGES = [modelsPage, meetingPage, projectPage, accountPage];
/** What Kelvo works with. Its texts call this part "Settings → Integrations". */
const INTEGRATIONS = [connectionsPage, codingAgentPage, computerUsePage, phonePage];

export const settingsPlace: Place = {
  id: 'settings',
  name: 'Settings',
  icon: 'settings',
  open({ log, stage }, context) {
    // The pages are built once and then just hidden, so their elements outlast a switch to another
    // page.
    const pages = [...PAGES, ...INTEGRATIONS].map(({ id, name, groups }) => {
      const parts = groups(context);
      const element = el('div', { className: 'read' }, ...parts.map((part) => part.element));
      const link = el('a', { href: `#settings/${id}` }, name);
      return { id, element, link, parts };
    });
    const index = (part: typeof pages): HTMLElement =>
      el('ul', { className: 'entries' }, ...part.map(({ link }) => el('li', {}, link)));
    // The index is cut where PAGES ends: positions 0 to 3 come first, and 4 to 7 go under the
    // second heading.
    log.append(
      el(
        'nav',
        { ariaLabel: 'Settings' },
        index(pages.slice(0, PAGES.length)),
        el('h2', {}, 'Integrations'),
        index(pages.slice(PAGES.length)),
      ),
    );
    stage.append(...pages.map(({ element }) => element));
    return ([id]) => {
      // Without an id, or with an unknown one, the first page opens.
      const target = pages.find((page) => page.id === id) ?? pages[0];
      for (const { element, link } of pages) {
        const isCurrent = element === target?.element;
        element.hidden = !isCurrent;
        link.ariaCurrent = isCurrent ? 'true' : null;
      }
      stage.scrollTop = 0;
      for (const part of target?.parts ?? []) void part.refresh();
    };
  },
};
