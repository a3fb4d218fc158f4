/*
 * Builds the form in which the engineer decides about a file that the agent wants to write,
 * replace or change. The request determines the wording and which argument can be edited. The form
 * reports through the callback it is given: declining has its own button, while approving submits
 * the form and passes on the text if it was edited.
 */
import type {
  PermissionDecision,
  PermissionRequest,
} from '../../../src/agent/chat/permissionRequest.ts';
import { textField } from '../../../src/shared/input.ts';
import { el, quiet } from '../../../src/ui/elements.ts';
import { holdBriefly, runTask, taskButton } from '../../../src/ui/tasks.ts';
import { dayAndTime } from '../times.ts';

/** What the tools that write do, and which of their arguments contains the text. */
const WRITES = {
  write_handoff: {
    field: 'content',
    asks: 'Kelvo wants to write a file',
    yes: 'Write the file',
    no: 'Don’t write',
  },
  replace: {
    field: 'content',
    asks: 'Kelvo wants to replace a file',
    yes: 'Replace the file',
    no: 'Keep the old one',
  },
  update: {
    field: 'new_string',
    asks: 'Kelvo wants to change a file',
    yes: 'Change the file',
    no: 'Don’t change',
  },
} as const;

/** Shows what would be written and where. The run waits for the decision, however long it takes. */
export function approvalForm(
  { tool, input, oldFileChangedAt, isAskedAgain }: PermissionRequest,
  decide: (decision: PermissionDecision) => void,
): HTMLElement {
  const writes = oldFileChangedAt === undefined ? 'write_handoff' : 'replace';
  // A change is recognised by the end of the tool's name and takes precedence. For other tools, an
  // existing file decides between writing and replacing.
  const { field, asks, yes, no } = WRITES[tool.endsWith('update') ? 'update' : writes];
  const filename = textField(input, 'filename') ?? '';
  const proposed = textField(input, field) ?? '';
  // If the request has an old text, it is shown for comparison but can't be edited.
  const replaced = textField(input, 'old_string');
  const text = el('textarea', { className: 'field', ariaLabel: 'Text of the file' });
  text.value = proposed;
  // Without a type, a button in a form submits it, so the decision is made in the submit listener
  // below.
  const approve = el('button', { className: 'button main' }, yes);
  const decline = taskButton(no, async () => decide({ verdict: 'decline' }));
  holdBriefly(approve, decline);
  const form = el(
    'form',
    { className: 'approval', ariaLabel: asks },
    el(
      'div',
      {},
      el('h2', {}, asks),
      quiet('Documents/Kelvo/handoffs/', el('strong', {}, filename)),
      oldFileChangedAt !== undefined &&
        el(
          'p',
          {},
          isAskedAgain
            ? 'The file has changed since you were asked. Its new text would be lost.'
            : `There is already a file with this name, last changed on ${dayAndTime(oldFileChangedAt)}. Its text would be lost.`,
        ),
    ),
    replaced !== undefined && el('div', {}, quiet('Replaces'), el('pre', {}, replaced)),
    text,
    el(
      'div',
      { className: 'row' },
      approve,
      decline,
      el('span', { className: 'quiet small push' }, 'You can edit the text first.'),
    ),
  );
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    // A proposed "a\r\nb" reads back from the field as "a\nb". Compared directly, it would count
    // as edited although nobody touched it. After a real edit, the other arguments, such as the
    // file name, go back as they came.
    void runTask(approve, async () =>
      decide(
        // A form field normalises line breaks.
        text.value === proposed.replaceAll(/\r\n?/g, '\n')
          ? { verdict: 'approve' }
          : { verdict: 'edit', updatedInput: { ...input, [field]: text.value } },
      ),
    );
  });
  return form;
}
