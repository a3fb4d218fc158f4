import { withoutInvisible } from '../../../src/data/secureStore/keyText.ts';
import { type Child, el, fill, quiet } from '../../../src/ui/elements.ts';
import { announce, reasonOf } from '../../../src/ui/messages.ts';
import { runTask, taskButton } from '../../../src/ui/tasks.ts';
import { state } from '../ui.ts';

export interface ConnectionField {
  readonly label: string;
  readonly placeholder?: string;
  readonly isSecret?: boolean;
  readonly isOptional?: boolean;
  /** Whether the trimmed value can be one, and what it has to be, in words. */
  readonly format?: { accepts(value: string): boolean; readonly words: string };
}

/** Something that Kelvo connects to with the engineer's key. */
export interface Connection {
  readonly name: string;
  /** Replaces the plain name. */
  readonly title?: HTMLElement;
  readonly isConnected: boolean;
  readonly state: Child;
  /** What the form asks for, in one sentence. */
  readonly hint: string;
  readonly fields: readonly ConnectionField[];
  /** The label of the button that opens the form, instead of "Connect" or "Change". */
  readonly opens?: string;
  /** What the button does, for example "Save the token". */
  readonly action: string;
  /** What Kelvo can't do until this is connected. */
  readonly loss?: string;
  /** The signal is aborted if the engineer cancels. */
  save(values: readonly string[], signal: AbortSignal): Promise<void>;
  remove(): Promise<void>;
  /** Draws the list again. */
  refresh(): Promise<void>;
}

/**
 * By name. What was typed there stays when the list is drawn again, for example because another key was
 * saved. The state that is shown afterwards may be a different one by then.
 */
const openRows = new Map<string, (now: Connection) => HTMLElement>();

/** A single row: name, state, one action. The form opens inside the row, and Escape closes it. */
export function connectionRow(connection: Connection): HTMLElement {
  const { name, title } = connection;
  const openRow = openRows.get(name);
  if (openRow) return openRow(connection);
  let latest = connection;
  const middle = el('div');
  const action = el('button', { type: 'button' });
  const row = el('li', {}, title ?? el('strong', {}, name), middle, el('span', {}, action));
  /** A new one each time: what the last one was saving may still be going on. */
  let form: HTMLFormElement | undefined;
  let attempt = new AbortController();

  const close = (): void => {
    openRows.delete(name);
    attempt.abort();
    form?.remove();
    form = undefined;
    fill(middle, latest.state);
    action.textContent = latest.opens ?? (latest.isConnected ? 'Change' : 'Connect');
    action.className = action.textContent === 'Connect' ? 'button' : 'button plain';
    action.ariaLabel = `${action.textContent}: ${name}`;
  };
  const open = (): void => {
    openRows.set(name, (now) => {
      latest = now;
      return row;
    });
    fill(middle, el('span', { className: 'quiet' }, latest.hint));
    announce(latest.hint);
    action.textContent = 'Cancel';
    action.className = 'button plain';
    action.ariaLabel = `Cancel, and leave ${name} as it is`;
    attempt = new AbortController();
    form = newForm(attempt.signal);
    row.append(form);
    form.querySelector('input')?.focus();
  };
  action.addEventListener('click', () => (form ? close() : open()));

  const newForm = (signal: AbortSignal): HTMLFormElement => {
    const changed = async (): Promise<void> => {
      // By now, the form may have been closed and opened again.
      if (!signal.aborted) openRows.delete(name);
      await latest.refresh();
    };
    const inputs = latest.fields.map(fieldInput);
    const save = el('button', { className: 'button main' }, latest.action);
    const opened = el(
      'form',
      { className: 'edit' },
      ...inputs.slice(0, -1),
      el(
        'div',
        { className: 'row' },
        inputs.at(-1),
        el(
          'div',
          { className: 'row' },
          save,
          latest.isConnected &&
            taskButton('Disconnect', () => latest.remove().then(changed), {
              className: 'plain',
              ariaLabel: `Disconnect ${name}`,
            }),
        ),
      ),
    );
    opened.addEventListener('submit', (event) => {
      event.preventDefault();
      void runTask(save, async () => {
        fill(middle, el('span', { className: 'quiet busy' }, `Connecting ${name}`));
        announce(`Connecting ${name}`);
        try {
          const values = inputs.map(valueOf);
          await latest.save(values, signal);
          await changed();
        } catch (error) {
          // Whoever has closed the form isn't waiting for it any more.
          if (signal.aborted) return;
          const lost = latest.isConnected ? undefined : latest.loss;
          fill(middle, state(false, reasonOf(error)), lost !== undefined && quiet(lost));
          announce(`${reasonOf(error)} ${lost ?? ''}`, middle);
        }
      });
    });
    return opened;
  };
  row.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing || !form) return;
    close();
    action.focus();
  });
  close();
  return row;
}

const valueOf = ({ value }: HTMLInputElement): string => withoutInvisible(value).trim();

function fieldInput(field: ConnectionField): HTMLInputElement {
  const { label, placeholder = label, isSecret, isOptional, format } = field;
  const input = el('input', {
    className: 'field',
    type: isSecret === true ? 'password' : 'text',
    autocomplete: 'off',
    spellcheck: false,
    required: isOptional !== true,
    ariaLabel: label,
    placeholder,
  });
  input.addEventListener('input', () => {
    const value = valueOf(input);
    const isWrong = value !== '' && format?.accepts(value) === false;
    input.setCustomValidity(isWrong ? format.words : '');
  });
  return input;
}
