/*
 * Lays out a finished meeting analysis as a lead paragraph followed by titled groups of points.
 * The caller builds the cards and the remembered items and passes them in, while the other groups
 * are derived here from the analysis.
 */
import type { MeetingAction, MeetingAnalysis } from '../../../src/data/memory/meetingAnalysis.ts';
import { type Child, el } from '../../../src/ui/elements.ts';
import { facts } from '../facts.ts';

/** Returns the result of a meeting: its summary, then decisions, actions and what was left open. */
export function analysisView(
  analysis: MeetingAnalysis,
  cards: readonly HTMLElement[],
  /** What the project memory has learnt from it. */
  remembered: readonly Child[],
): HTMLElement[] {
  const { summary, decisions, actions, topics, openQuestions, nextSteps } = analysis;
  return [
    el('p', { className: 'lead' }, summary),
    facts([
      {
        title: 'Decisions',
        points: decisions.map(({ decision, context }) => point(decision, context)),
      },
      { title: 'Action items', points: actions.map(actionLine) },
      { title: 'Open questions', points: openQuestions.map(({ text }) => text) },
      { title: 'Next steps', points: nextSteps.map(({ text }) => text) },
      { title: 'Topics', points: topics.map(({ name, summary: about }) => point(name, about)) },
      { title: 'Cards', points: cards },
      { title: 'Remembered', points: remembered },
    ]),
  ];
}

/**
 * Keeps a fixed order: who, what, by when. Only an explicit `true` puts "You" in place of the
 * owner, so a missing flag still shows the owner.
 */
function actionLine({ action, owner, deadline, affectsUser }: MeetingAction): HTMLElement {
  return el(
    'div',
    { className: 'action' },
    affectsUser === true ? el('span', { className: 'you' }, 'You') : el('span', {}, owner),
    el('span', {}, action),
    el('span', { className: 'time' }, deadline),
  );
}

/**
 * A missing text or detail counts as empty, and an empty detail adds no paragraph.
 */
function point(text = '', detail = ''): HTMLElement {
  return el('div', {}, text, detail !== '' && el('p', { className: 'quiet small' }, detail));
}
