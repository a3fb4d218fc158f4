import type { CostMode } from '../../../src/data/secureStore/costModes.ts';
import { el } from '../../../src/ui/elements.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import { choices, group, type Group } from '../ui.ts';
import { checkRow } from './checkRow.ts';
import { savedText } from './savedText.ts';
import type { SettingsPage } from './settingsPage.ts';

export const meetingPage: SettingsPage = {
  id: 'meeting',
  name: 'In the meeting',
  groups: (context) => [depth(context), screen(context), spelling(context)],
};

/** How much work goes into what Kelvo finds for a meeting. */
function depth({ bridge }: Session): Group {
  return group('Depth', 'How far Kelvo looks into a topic while you talk.', async () => {
    const { mode } = await call(bridge.costMode.get());
    return [
      choices<CostMode>(
        'Depth',
        [
          { value: 'light', label: 'Light', hint: 'quick and cheap' },
          { value: 'workhorse', label: 'Normal', hint: 'for most meetings' },
          { value: 'ultra', label: 'Thorough', hint: 'takes its time' },
        ],
        mode,
        (value) => call(bridge.costMode.set(value)),
      ),
    ];
  });
}

/** Whether the shared screen may be used to understand the meeting. */
function screen({ bridge }: Session): Group {
  return group(
    'Screen',
    'Names and topics on the shared screen help Kelvo follow the meeting.',
    async () => {
      const { enabled } = await call(bridge.screenCapture.get());
      return [
        checkRow('Kelvo may look at the shared screen in a meeting', enabled, (isEnabled) =>
          call(bridge.screenCapture.set(isEnabled)),
        ),
      ];
    },
  );
}

/** Words that transcription should know how to spell. */
function spelling({ bridge }: Session): Group {
  let most = 0;
  return group(
    'Spelling',
    'Names of products, systems and people, one per line.',
    savedText(
      el('textarea', { className: 'field', rows: 4, ariaLabel: 'Words to spell right' }),
      async () => {
        const { terms, max } = await call(bridge.glossary.get());
        most = max;
        return terms.join('\n');
      },
      async (text) => {
        const { terms } = await call(bridge.glossary.set(text.split('\n')));
        return `Saved: ${terms.length} of at most ${most}.`;
      },
    ),
  );
}
