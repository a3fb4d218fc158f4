/*
 * Builds the settings for Kelvo's use of the browser: how much it may do, which sites need no
 * question, whether the extension is connected, and a sample browser to try it with. The first
 * three read the same browse settings, but each fetches them for itself, so one can be refreshed
 * without the others. The sites and the extension can change outside this page, so they are loaded
 * again when its window regains the focus.
 */
import type { BrowseMode } from '../../../src/agent/browse/browseSettings.ts';
import { el, quiet } from '../../../src/ui/elements.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import { choices, group, type Group, state } from '../ui.ts';
import { openSampleBrowser } from '../webApp.ts';
import type { SettingsPage } from './settingsPage.ts';

/** No click takes longer. */
const CLICK_MS = 500;

/** What Kelvo may do in the engineer's own browser. */
export const computerUsePage: SettingsPage = {
  id: 'computer-use',
  name: 'Computer use',
  groups(context) {
    // Kept in a variable because the focus listener needs the same group objects that are returned
    // for display.
    const changedElsewhere = [allowedSites(context), extension(context)];
    const lookAgain = (): void => {
      for (const { element, refresh } of changedElsewhere) {
        // Groups that aren't displayed at the moment are skipped, which spares the program a
        // request for each of them.
        if (element.checkVisibility()) void refresh();
      }
    };
    // Sites are allowed in the browser's own window, and the extension is installed there. The click
    // that leads back here may be on a button, which has to stay until then.
    window.addEventListener('focus', () => setTimeout(lookAgain, CLICK_MS));
    return [level(context), ...changedElsewhere, sampleBrowser()];
  },
};

function level({ bridge }: Session): Group {
  return group(
    'Computer use',
    'To answer your questions, Kelvo can look at the web tools you’re signed in to, in your own browser. Google’s model sees the pages, using your Google key.',
    async () => {
      // The program decides whether writing is on offer. If writeAvailable is false, the spread
      // below adds nothing and only “Off” and “Read” remain.
      const { mode, writeAvailable } = await call(bridge.browseSettings.get());
      return [
        choices<BrowseMode>(
          'Computer use',
          [
            { value: 'off', label: 'Off', hint: 'Kelvo opens no pages' },
            {
              value: 'read',
              label: 'Read',
              hint: 'it reads pages and follows links, but changes nothing',
            },
            ...(writeAvailable
              ? [
                  {
                    value: 'write',
                    label: 'Write',
                    hint: 'you press each button yourself',
                  } as const,
                ]
              : []),
          ],
          mode,
          (value) => call(bridge.browseSettings.setMode(value)),
        ),
      ];
    },
  );
}

/**
 * The group is held in a constant so that the “Remove” buttons in its own rows can refresh it.
 * They use it only when clicked, after it has been assigned.
 */
function allowedSites({ bridge }: Session): Group {
  const sites = group(
    'Sites that are always allowed',
    'Kelvo asks you before it opens any other.',
    async () => {
      const { allowedHosts } = await call(bridge.browseSettings.get());
      // Returns early with a hint, so that no empty list is shown. Removing the last site leads
      // here on the refresh.
      if (allowedHosts.length === 0) {
        return [quiet('None. Sites for which you choose “Always allow” appear here.')];
      }
      const rows = allowedHosts.map((host) =>
        el(
          'li',
          {},
          el('strong', {}, host),
          taskButton(
            'Remove',
            async () => {
              // Awaited before the refresh, which would otherwise fetch the list while the host
              // may still be in it.
              await call(bridge.browseSettings.removeHost(host));
              await sites.refresh();
            },
            { className: 'plain', ariaLabel: `Remove ${host}` },
          ),
        ),
      );
      return [el('ul', { className: 'things' }, ...rows)];
    },
  );
  return sites;
}

function extension({ bridge }: Session): Group {
  // Created once, outside the loading function, so every refresh reuses the same button rather
  // than a new one.
  const get = taskButton('Get the extension', async () => {
    const reply = await bridge.browseSettings.openExtensionInstall();
    // The reply is checked here instead of going through call, so that a failure tells the
    // engineer what to install.
    if (!reply.ok) throw new Error('Kelvo found no Chrome on this computer. Install it first.');
  });
  return group(
    'Browser extension',
    'It opens its own window in Chrome, where you can watch Kelvo and stop it.',
    async () => {
      const { extensionConnected } = await call(bridge.browseSettings.get());
      const shown = extensionConnected
        ? state(true, 'Connected')
        : el('span', { className: 'quiet' }, 'Not connected. Chrome may be closed.');
      const row = el('li', {}, el('strong', {}, 'Kelvo for Chrome'), shown);
      // The button is added only while there is no connection. Once the extension has connected,
      // the next refresh builds the row without it.
      if (!extensionConnected) row.append(get);
      return [el('ul', { className: 'things' }, row)];
    },
  );
}

/**
 * Nothing is fetched here, and the group isn't among those refreshed on focus, because its content
 * is fixed.
 */
function sampleBrowser(): Group {
  return group(
    'Sample browser',
    'It has the extension already, and a sample business tool to ask about.',
    () =>
      Promise.resolve([
        taskButton('Open the sample browser', openSampleBrowser),
        quiet('Then ask on the phone: “How many orders were sent twice last week?”'),
      ]),
  );
}
