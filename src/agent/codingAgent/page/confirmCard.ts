/*
 * Fills the plan card with a prepared session's details and allows the start only if the plan has
 * no problem.
 */
import type { CodingConfirmView } from '../sessions/views.ts';
import { part } from './part.ts';

export function showConfirm(card: CodingConfirmView): void {
  const { ticketKey, ticketSummary, request, brief, problem } = card;
  const texts = {
    'confirm-title': ticketKey ? [ticketKey, ticketSummary].filter(Boolean).join(' · ') : request,
    'confirm-where': placeOf(card),
    'confirm-problem': problem ?? '',
    'confirm-brief': brief,
  };
  for (const [id, text] of Object.entries(texts)) {
    part(id).textContent = text;
    part(id).hidden = text === '';
  }
  // An earlier start may have left the buttons hidden.
  part('choice').hidden = false;
  part<HTMLButtonElement>('start').disabled = problem !== null;
}

function placeOf({ targetName, target, baseBranch, worktree }: CodingConfirmView): string {
  if (targetName === null) return '';
  if (target === 'scratch') return `New project ${targetName}`;
  // Without a base branch, the part with `@` is left out: `shop → worktree fix-it`.
  return `${targetName}${baseBranch ? ` @ ${baseBranch}` : ''} → worktree ${worktree}`;
}
