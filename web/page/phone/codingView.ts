/*
 * Draws each coding session on the phone as a block of rows with a reply field, and sends back
 * what the user types or chooses. The caller passes the full list of events to draw, which groups
 * them by sessionRef and rebuilds only the blocks whose rows have changed. Buttons and fields
 * don't alter the rows themselves: they post through the back end, and the result shows once a
 * later draw receives it. What a row offers depends on the rows after it, so the helpers need the
 * whole session in order.
 */
import {
  CODING_TEXT_CHARS,
  type CodingAgentEvent,
  type CodingProgressStep,
  HAS_RUN,
  type InterruptedReason,
} from '../../../src/agent/codingAgent/record/relayContract.ts';
import { recordsOf, textField, textsOf } from '../../../src/shared/input.ts';
import { commandText, shortenText } from '../../../src/shared/text.ts';
import { isTicketPrefix } from '../../../src/shared/ticketPrefix.ts';
import { type Child, el, isInView, renew, quiet } from '../../../src/ui/elements.ts';
import { announce } from '../../../src/ui/messages.ts';
import { sendOnEnter } from '../../../src/ui/sendOnEnter.ts';
import { runTask, taskButton } from '../../../src/ui/tasks.ts';
import { sourceName } from '../chat/lookups.ts';
import { markdown } from '../markdown.ts';
import { respondToCoding, postCodingEvent } from './backEnd.ts';

/**
 * Narrowing the type to the keys of HAS_RUN lets the switch in rowView return for every case
 * without a default.
 */
interface CodingRow extends CodingAgentEvent {
  readonly type: keyof typeof HAS_RUN;
}

/**
 * Events of a type that HAS_RUN doesn't list are dropped here, before they can reach rowView.
 * Object.hasOwn also refuses inherited names such as "toString".
 */
const isKnown = (row: CodingAgentEvent): row is CodingRow => Object.hasOwn(HAS_RUN, row.type);

const ENDS: Readonly<Record<InterruptedReason, string>> = {
  stopped: 'Stopped.',
  'cost-cap': 'Stopped: it reached the cost limit for one run.',
  failed: 'It failed.',
  'kelvo-restarted': 'Interrupted, because Kelvo was closed.',
};

/** The phone's view of the coding sessions: it requests them, follows them and answers. */
export function createCodingView() {
  const sessions = el('div', { className: 'sessions' });
  // By sessionRef. The state is the JSON of the rows that were drawn last.
  const shown = new Map<string, { rows: HTMLElement; reply: HTMLElement; state: string }>();
  /** Somebody who opens the page wants to see their day first. */
  let isOpening = true;

  function add(ref: string) {
    const rows = el('div', { className: 'rows' });
    const reply = lineTo('Say something to Kelvo', (text) =>
      postCodingEvent(ref, 'reply', { text }),
    );
    sessions.append(el('div', { className: 'session' }, rows, reply));
    // An empty state differs from the JSON of any list of rows, so the first draw always fills the
    // block.
    const entry = { rows, reply, state: '' };
    shown.set(ref, entry);
    return entry;
  }

  return {
    element: el(
      'section',
      { className: 'questions coding', ariaLabel: 'Coding sessions' },
      el(
        'details',
        {},
        el('summary', {}, 'Have Kelvo work on code'),
        lineTo('What should it do?', (request) => {
          // A fresh UUID opens a new session, whose first row is this "start". Without a ticket
          // key, the field is undefined and JSON leaves it out.
          return postCodingEvent(crypto.randomUUID(), 'start', {
            request,
            ticketKey: ticketKeyIn(request),
          });
        }),
      ),
      sessions,
    ),
    draw(all: readonly CodingAgentEvent[]): void {
      const events = all.filter(isKnown);
      // A Set keeps the order of first appearance, so new sessions are appended in the order of
      // their first events.
      for (const ref of new Set(events.map(({ sessionRef }) => sessionRef))) {
        const rows = events.filter(({ sessionRef }) => sessionRef === ref);
        const entry = shown.get(ref) ?? add(ref);
        // As long as nothing has changed, text that the user is typing and parts that they have opened
        // must stay.
        const state = JSON.stringify(rows);
        if (entry.state === state) continue;
        entry.state = state;
        // This must be measured before renew, which replaces the element in question.
        const wasInView = isInView(entry.rows.lastElementChild);
        renew(
          entry.rows,
          titleView(rows),
          ...rows.flatMap((row) => rowView(row, rows)),
          stopButton(ref, rows),
        );
        if (!isOpening) {
          // Its steps would be too much to listen to, and may not interrupt somebody who reads elsewhere.
          const isStep = rows.at(-1)?.type === 'progress';
          if (!isStep || wasInView) {
            entry.rows.lastElementChild?.scrollIntoView({ block: 'nearest' });
          }
          // Looks backwards for something with words, and so passes over a row of answer buttons,
          // which is a div of class "row".
          const last = [...entry.rows.children].findLast((each) => each.matches('p, .words'));
          if (!isStep) announce(last?.textContent ?? '');
        }
        // The reply field sits outside the rows, so it is shown or hidden rather than drawn again.
        // A single "handed-off" anywhere in the session hides it, whatever follows.
        entry.reply.hidden = !isStarted(rows) || rows.some(({ type }) => type === 'handed-off');
      }
      isOpening = false;
    },
  };
}

/** People type them in upper or lower case. */
function ticketKeyIn(request: string): string | undefined {
  // In "fix utf-8 for abc-12", both "utf-8" and "abc-12" fit the pattern. isTicketPrefix then
  // judges "utf" and "abc", and the first match that it accepts is returned as it was typed, not
  // in upper case.
  const keys = [...request.matchAll(/\b([A-Z][A-Z0-9_]+)-\d+\b/gi)];
  return keys.find(([, prefix = '']) => isTicketPrefix(prefix))?.[0];
}

/** A text field with its button. */
function lineTo(label: string, send: (text: string) => Promise<void>): HTMLElement {
  const input = el('textarea', { className: 'field', ariaLabel: label, placeholder: label });
  sendOnEnter(input);
  const button = el('button', { className: 'button' }, 'Send');
  const form = el('form', { className: 'row' }, input, button);
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    const text = input.value.trim();
    if (text === '') return;
    void runTask(button, async () => {
      // The field is emptied before sending, so the user can already type the next text while this
      // one is on its way.
      input.value = '';
      try {
        await send(text);
      } catch (error) {
        // Puts the text back only if the field is still empty, so anything typed in the meantime
        // wins. The error is thrown on for runTask.
        input.value ||= text;
        throw error;
      }
    });
  });
  return form;
}

/** Only a session that was requested here has anything before its start, which may fail. */
function isStarted(rows: readonly CodingRow[]): boolean {
  // The newest plan decides. With only "start" and an unanswered "confirm", the result is false;
  // answering with "start" makes it true. A session that has any other row, such as "progress",
  // counts as started without a plan.
  const plan = rows.findLast(({ type }) => type === 'confirm');
  return (
    textField(plan?.response, 'action') === 'start' ||
    rows.some(({ type }) => !['start', 'confirm'].includes(type))
  );
}

/** What was requested here is shown as its own row. */
function titleView(rows: readonly CodingRow[]): Child {
  // Takes the first row that has a title, which need not be the first row. The key "ABC-12" and
  // the title "Fix login" become "ABC-12 · Fix login"; without a key, the title stands alone.
  const titled = rows.find(({ data }) => textField(data, 'title'));
  if (!titled || rows[0]?.type === 'start') return undefined;
  const label = [textField(titled.data, 'ticketKey'), textField(titled.data, 'title')];
  return el('p', {}, el('strong', {}, label.filter(Boolean).join(' · ')));
}

function stopButton(ref: string, rows: readonly CodingRow[]): Child {
  // HAS_RUN has three outcomes: true and false say whether the session has a run after such a row,
  // and undefined says nothing about it. Rows of the last kind are skipped, so they neither show
  // nor remove the button.
  const last = rows.findLast(({ type }) => HAS_RUN[type] !== undefined);
  return (
    last !== undefined &&
    HAS_RUN[last.type] &&
    taskButton('Stop', () => postCodingEvent(ref, 'interrupt', {}))
  );
}

/**
 * Returns the parts of one row; a part that doesn't apply is false or undefined instead of an
 * element. The comparisons with "all" are by identity, so the row must be an element of that same
 * array.
 */
function rowView(row: CodingRow, all: readonly CodingRow[]): Child[] {
  const { id, type, data, response } = row;
  const text = (name: string): string => textField(data, name) ?? '';
  const respond = (words: object) => () => respondToCoding(id, words);
  switch (type) {
    case 'start':
      return [
        el('p', {}, el('strong', {}, text('request'))),
        row === all.at(-1) &&
          quiet('waiting for your desktop, where the coding agent must be turned on'),
      ];
    case 'reply':
      return [el('p', {}, el('strong', {}, text('text')))];
    case 'confirm': {
      // A plan with a problem can't be started, so the problem replaces both the brief and the
      // buttons.
      if (text('problem')) return [el('p', { className: 'problem' }, text('problem'))];
      const buttons = answers(
        ['Start', respond({ action: 'start' })],
        ['Cancel', respond({ action: 'cancel' })],
      );
      // The buttons need two things: no response yet, and no later row. Anything that follows the
      // plan closes it, even if nobody answered.
      return [
        el('p', {}, text('brief')),
        !response && row === all.at(-1) && buttons,
        textField(response, 'action') === 'cancel' && quiet('Cancelled'),
      ];
    }
    case 'progress':
      return (recordsOf(data['steps']) as unknown as CodingProgressStep[]).map(stepView);
    case 'question': {
      // Choosing an option posts a new "reply" row instead of a response to this one. The question
      // then isn't the last row any more, which removes its options; a typed reply has the same
      // effect.
      const options = textsOf(data['options']).map((option): Answer => [
        option,
        () => postCodingEvent(row.sessionRef, 'reply', { text: option }),
      ]);
      const isOpen = row === all.at(-1);
      return [el('p', {}, text('text')), isOpen && answers(...options)];
    }
    // Unlike a plan or a question, a permission stays open when more rows follow. It closes when
    // it has a response, when a later row names its id, or when a row says that the run is over.
    case 'permission': {
      // A program that was killed can't say that nobody is waiting for the answer any more.
      const isOver = all
        .slice(all.indexOf(row))
        .some(
          ({ type, data: { permissionEventId } }) =>
            permissionEventId === id || HAS_RUN[type] === false,
        );
      const buttons = answers(
        ['Approve', respond({ allow: true })],
        ['Deny', respond({ allow: false })],
      );
      return [
        el(
          'p',
          {},
          'Kelvo wants to run ',
          el('code', {}, commandText(text('command'))),
          `: ${text('reason')}.`,
        ),
        !response && !isOver && buttons,
      ];
    }
    case 'done': {
      // The last thing that it said is usually its summary.
      const before = all.slice(0, all.indexOf(row));
      const lastText = before.flatMap(({ data: { steps } }) => recordsOf(steps)).at(-1)?.['text'];
      // Steps carry text of limited length, so the message is shortened in the same way before the
      // two are compared. If the last step has no text or a different one, the whole message is
      // shown.
      const isSaid = lastText === shortenText(text('message'), CODING_TEXT_CHARS);
      const message = !isSaid && saidView(text('message'));
      return [message, quiet(`Ready for review on ${text('branch')}`)];
    }
    case 'interrupted':
      // A missing detail leaves a space at the end, which trim removes.
      return [quiet(`${endOf(text('reason'))} ${text('detail')}`.trim())];
    case 'handed-off':
      return [quiet('Closed on the desktop')];
    // These rows show nothing but still count elsewhere: as the last row, they close an open plan
    // or question, and they make isStarted true.
    case 'interrupt':
    case 'permission-cleared':
      return [];
  }
}

/**
 * The reason is an unchecked string from the event. A Map finds only the listed reasons, where a
 * plain object would also find inherited names such as "constructor".
 */
const endOf = (reason: string): string =>
  new Map(Object.entries(ENDS)).get(reason) ?? 'Interrupted.';

type Answer = readonly [label: string, send: () => Promise<void>];

/** A button for each answer. Only the first click counts, and removes all of them. */
function answers(...choices: readonly Answer[]): HTMLElement {
  const row = el('div', { className: 'row' });
  const choose = (send: Answer[1]) => async (): Promise<void> => {
    // The buttons go only after the answer was sent. If sending fails, they stay for another
    // attempt.
    await send();
    row.remove();
  };
  row.append(...choices.map(([label, send]) => taskButton(label, choose(send))));
  return row;
}

const saidView = (text: string): HTMLElement =>
  el('div', { className: 'words' }, ...markdown(text));

function stepView(step: CodingProgressStep): Child {
  switch (step.kind) {
    case 'message':
      return saidView(step.text);
    case 'input':
      return el('p', {}, step.text);
    case 'lookup':
      // A tool without a known source is shown by its own name.
      return quiet(`Looked in ${sourceName(step.tool) ?? step.tool}`);
    case 'command':
      // "npm test" with exit code 0 reads "npm test ✓", and with exit code 2 "npm test (exit 2)".
      return quiet(`${step.cmd} ${step.exitCode === 0 ? '✓' : `(exit ${step.exitCode})`}`);
    case 'approval':
      return quiet(`${step.command}: ${step.approved ? 'approved' : 'denied'}`);
    case 'commit':
      return quiet(`Committed: ${step.message}`);
    case 'diff':
      return quiet(`Changed ${step.file}`);
    default:
      // The compiler reports a kind of step that has no case above. At run time, the data may
      // still hold an unknown kind, which then shows nothing.
      step satisfies never;
      return undefined;
  }
}
