/*
 * Builds the settings page for what happens during a meeting, as three groups that each read their
 * current value through the bridge when drawn. The first two write a choice back as soon as it is
 * made. The glossary goes through savedText, which saves the whole textarea on each input, and the
 * lines that were sent are compared with the terms that came back to tell the engineer what was
 * left out.
 */
import type { CostMode } from '../../../src/data/secureStore/costModes.ts';
import { MAX_TERM_LENGTH, normalizeGlossary } from '../../../src/data/secureStore/glossaryTerms.ts';
import { cutText } from '../../../src/shared/text.ts';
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
  // Shared by the load and save callbacks, because only the load learns the limit. savedText hands
  // out the field after its first load, so this is set before anyone can type and a save can
  // mention it.
  let most = 0;
  const field = el('textarea', {
    className: 'field',
    rows: 4,
    ariaLabel: 'Words to spell right',
  });
  return group(
    'Spelling',
    'Names of products, systems and people, one per line.',
    savedText(
      field,
      async () => {
        const { terms, max } = await call(bridge.glossary.get());
        most = max;
        return terms.join('\n');
      },
      async (text) => {
        const lines = text.split('\n');
        const { terms } = await call(bridge.glossary.set(lines));
        const saved = `Saved: ${terms.length} of at most ${most}.`;
        return `${saved} ${whatIsMissing(lines, terms, lineBeingTyped(field))}`.trim();
      },
    ),
  );
}

/** Returns which lines aren't among the saved terms, and why. Empty if all are. */
function whatIsMissing(
  lines: readonly string[],
  terms: readonly string[],
  typed: number | undefined,
): string {
  // Compared in lower case, so “kafka” doesn't count as missing if the saved list spells it
  // “Kafka”.
  const saved = new Set(terms.map((term) => term.toLowerCase()));
  const missing = lines
    // The beginning of a word isn't one yet.
    .filter((line, index) => index !== typed || line.trim().length > MAX_TERM_LENGTH)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !saved.has(line.toLowerCase()));
  const [first] = missing;
  if (first === undefined) return '';
  const others = missing.length > 1 ? ` and ${missing.length - 1} more` : '';
  // Only the first missing line is explained. If the normalizer accepts it by itself, the line is
  // valid and the message blames the limit; otherwise the line itself breaks the rules for a name.
  const reason =
    normalizeGlossary([first]).length > 0
      ? 'The list is full.'
      : `A name has 2 to ${MAX_TERM_LENGTH} characters and isn’t just digits.`;
  return `Not saved: “${shorten(first)}”${others}. ${reason}`;
}

const SHOWN_CHARS = 30;
const shorten = (text: string): string =>
  text.length > SHOWN_CHARS ? `${cutText(text, SHOWN_CHARS)}…` : text;

/** Returns the index of the line that has the cursor. Undefined if nobody is typing. */
function lineBeingTyped(field: HTMLTextAreaElement): number | undefined {
  if (document.activeElement !== field) return undefined;
  // Counts the line breaks before the cursor: with “ab”, a break and “cd”, a cursor after the “c”
  // gives two pieces, so index 1.
  return field.value.slice(0, field.selectionStart).split('\n').length - 1;
}
