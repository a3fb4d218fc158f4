import type { CodingSessionView } from '../sessions/views.ts';
import { isClosed, labelOf, metaOf, showState } from './labels.ts';
import { el, holdBriefly, part } from './ui.ts';

/** Shows everything about a session except its steps. */
export function createSessionView(say: (words: string) => unknown) {
  let command: string | undefined;

  return {
    show({ record, running, question, permission, queued }: CodingSessionView): void {
      const closed = isClosed(record);
      part('session-title').textContent = labelOf(record);
      part('session-title').title = record.request;
      showState(part('session-state'), record.state);
      part('stop').hidden = !running;
      part('resume').hidden = running || closed;
      part('hand-off').hidden = closed;
      part('say').hidden = closed;
      part('meta').replaceChildren(...metaOf(record, running, queued.length));
      part('meta').title = record.worktreePath;
      showQuestion(question, say);

      part('permission').hidden = !permission;
      if (permission && permission.command !== command) holdBriefly('approve');
      command = permission?.command;
      part('permission-command').textContent = permission?.command ?? '';
      part('permission-reason').textContent = permission?.reason ?? '';
    },
    /** Returns the command that the engineer has seen and is now deciding on. */
    shownCommand: (): string | undefined => command,
  };
}

let asked = '';

function showQuestion(
  question: CodingSessionView['question'],
  say: (words: string) => unknown,
): void {
  part('question').hidden = !question;
  // If its buttons were drawn again, they would lose the keyboard's focus.
  if (JSON.stringify(question) === asked) return;
  asked = JSON.stringify(question);
  part('question-text').textContent = question?.text ?? '';
  const { recommendation, options = [] } = question ?? {};
  part('question-advice').hidden = !recommendation;
  part('question-advice').textContent = `Kelvo suggests: ${recommendation}`;
  const buttons = options.map((option) => {
    const button = el('button', { type: 'button', className: 'button' }, option);
    button.addEventListener('click', () => say(option));
    return button;
  });
  part('question-options').replaceChildren(...buttons);
}
