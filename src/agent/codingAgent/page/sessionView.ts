import { commandText } from '../../../shared/text.ts';
import { announce } from '../../../ui/messages.ts';
import { holdBriefly, taskButton } from '../../../ui/tasks.ts';
import type { CodingSessionView } from '../sessions/views.ts';
import { isClosed, labelOf, metaOf, showState } from './labels.ts';
import { part } from './part.ts';

/** Sends the engineer's words. If they answer a question, `question` is its id. */
type Say = (words: string, question?: string) => Promise<unknown>;

/** Shows everything about a session except its steps. */
export function createSessionView(say: Say) {
  let question: string | undefined;
  let approval: string | undefined;

  return {
    show(view: CodingSessionView): void {
      const { record, running, stopping, permission } = view;
      const closed = isClosed(record);
      part('session-title').textContent = labelOf(record);
      part('session-title').title = record.request;
      showState(part('session-state'), record.state);
      showButton('stop', running && !stopping);
      showButton('resume', !running && !closed);
      part('hand-off').hidden = closed;
      part('say').hidden = closed;
      part('meta').replaceChildren(...metaOf(view));
      part('meta').title = record.worktreePath;
      // If its buttons were drawn again, they would lose the keyboard's focus.
      if (view.question?.id !== question) showQuestion(view.question, say);
      question = view.question?.id;

      part('permission').hidden = !permission;
      const command = commandText(permission?.command ?? '');
      if (permission && permission.id !== approval) {
        holdBriefly(part('approve'), part('deny'));
        announce(`Kelvo wants to run ${command}: ${permission.reason}`);
      }
      approval = permission?.id;
      part('permission-command').textContent = command;
      part('permission-reason').textContent = permission?.reason ?? '';
    },
    /** These return the ids of what the engineer has seen and is now deciding on. */
    shownQuestion: (): string | undefined => question,
    shownApproval: (): string | undefined => approval,
  };
}

function showButton(id: string, isShown: boolean): void {
  const button = part<HTMLButtonElement>(id);
  if (button.hidden && isShown) holdBriefly(button);
  button.hidden = !isShown;
}

function showQuestion(question: CodingSessionView['question'], say: Say): void {
  part('question').hidden = !question;
  part('question-text').textContent = question?.text ?? '';
  const { recommendation, options = [] } = question ?? {};
  part('question-advice').hidden = !recommendation;
  part('question-advice').textContent = `Kelvo suggests: ${recommendation}`;
  const buttons = options.map((option) => taskButton(option, () => say(option, question?.id)));
  // What is being typed may be meant for something else.
  if (question) {
    holdBriefly(part('send'), ...buttons);
    announce(question.text);
  }
  part('question-options').replaceChildren(...buttons);
}
