import { el, quiet } from '../../../src/ui/elements.ts';
import type { ShownQuestion } from '../../../standins/backEnd/phone/phoneSide.ts';
import { markdown } from '../markdown.ts';

export function questionView(asked: ShownQuestion): HTMLElement {
  const { id, question, state, statusNote, answerMarkdown, freshnessNote } = asked;
  const view = el('div', {}, el('p', {}, el('strong', {}, question)));
  view.dataset['id'] = id;
  if (state === 'settled') {
    view.append(el('div', { className: 'words' }, ...markdown(answerMarkdown)));
    if (freshnessNote) view.append(el('p', { className: 'quiet small' }, freshnessNote));
  } else {
    const isTaken = state === 'running';
    const note = quiet(isTaken ? statusNote || 'thinking' : 'waiting for your desktop');
    note.classList.toggle('busy', isTaken);
    view.append(note);
  }
  return view;
}
