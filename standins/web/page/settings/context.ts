/*
 * Builds three settings cards that each read their current value through the bridge when their
 * content is made and write it back the same way. The glossary and the project line are stored
 * when Save is pressed, while the screen switch stores each change at once and turns back if that
 * fails. The cards share no state, so one can change without touching the others.
 */
import { call } from '../bridge.ts';
import type { PanelContext } from '../panel.ts';
import { type Card, card, el, runTask, taskButton, toast } from '../ui.ts';

/** Words that a transcription should know how to spell. */
export function glossaryCard({ bridge }: PanelContext): Card {
  return card('Spelling', 'Names of products, systems and people, one a line.', async () => {
    const { terms, max } = await call(bridge.glossary.get());
    // The height follows the list within limits, with one spare line to type in: no words give 4
    // rows, 6 words give 7, and 30 words give 10.
    const text = el('textarea', {
      rows: Math.min(10, Math.max(4, terms.length + 1)),
      value: terms.join('\n'),
      ariaLabel: 'Glossary',
    });
    return [
      text,
      el(
        'div',
        { className: 'row' },
        taskButton('Save', async () => {
          // Blank lines are dropped, but the trim only serves the test, so spaces around a word
          // are sent as typed.
          const stored = await call(
            bridge.glossary.set(text.value.split('\n').filter((line) => line.trim() !== '')),
          );
          // The field takes over the list that came back, so it shows what was stored and not what
          // was typed.
          text.value = stored.terms.join('\n');
          toast(`${stored.terms.length} of at most ${max} words are kept.`);
        }),
      ),
    ];
  });
}

/** What the engineer's team works on, in a line. */
export function projectIdentityCard({ bridge }: PanelContext): Card {
  return card(
    'Your project',
    'One line about what you work on. Left empty, Kelvo tells from your meetings.',
    async () => {
      const { identity } = await call(bridge.projectIdentity.get());
      const line = el('input', {
        type: 'text',
        value: identity,
        maxLength: 200,
        ariaLabel: 'Your project',
        placeholder: 'The ORDERS board: the order service and its mobile apps',
      });
      return [
        line,
        el(
          'div',
          { className: 'row' },
          taskButton('Save', async () => {
            await call(bridge.projectIdentity.set(line.value));
            toast('Saved.');
          }),
        ),
      ];
    },
  );
}

/** Whether what is shared on the screen may help to understand the meeting. */
export function screenCaptureCard({ bridge }: PanelContext): Card {
  return card('Screen', '', async () => {
    const { enabled } = await call(bridge.screenCapture.get());
    const box = el('input', { type: 'checkbox', className: 'switch', checked: enabled });
    box.addEventListener('change', () => {
      const wanted = box.checked;
      void runTask(box, async () => {
        try {
          await call(bridge.screenCapture.set(wanted));
        } catch (error) {
          // The box has already flipped when the change event comes. If switching on fails,
          // `wanted` is true and the box goes back to off; the error is thrown on so that
          // `runTask` still learns of it.
          box.checked = !wanted;
          throw error;
        }
      });
    });
    return [
      el('label', { className: 'row' }, box, 'Kelvo may look at the shared screen in a meeting'),
    ];
  });
}
