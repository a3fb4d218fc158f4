/*
 * Puts the settings cards on one page, followed by a fixed section on updates. The cards are built
 * once, and refreshed together whenever the panel comes into view.
 */
import type { Panel } from '../panel.ts';
import { glossaryCard, projectIdentityCard, screenCaptureCard } from '../settings/context.ts';
import { costModeCard, inferenceModeCard } from '../settings/inference.ts';
import { modelKeysCard } from '../settings/modelKeys.ts';
import { phoneCard } from '../settings/phone.ts';
import { el } from '../ui.ts';

/**
 * The order here is the order on the page. Each entry is a function that takes the panel's context
 * and gives a card with an element and a refresh.
 */
const CARDS = [
  modelKeysCard,
  costModeCard,
  inferenceModeCard,
  projectIdentityCard,
  glossaryCard,
  screenCaptureCard,
  phoneCard,
];

export const settingsPanel: Panel = {
  id: 'settings',
  label: 'Settings',
  icon: 'settings',
  mount(root, context) {
    const cards = CARDS.map((create) => create(context));
    root.append(
      ...cards.map((card) => card.element),
      el(
        'section',
        { className: 'card' },
        el('header', {}, el('h2', {}, 'Updates')),
        el(
          'p',
          { className: 'quiet' },
          `You have version ${context.bridge.appVersion}. New ones come by themselves, `,
          'and never interrupt a meeting. ',
          el('a', { href: '/download', target: '_blank' }, 'Download by hand'),
        ),
      ),
    );
    // The refreshes run side by side, and none waits for another.
    return () => {
      for (const card of cards) void card.refresh();
    };
  },
};
