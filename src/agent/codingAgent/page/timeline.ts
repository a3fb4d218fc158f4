import { el } from '../../../ui/elements.ts';
import { followEnd } from '../../../ui/followEnd.ts';
import type { CodingStepEvent, LookupStep } from '../record/codingStep.ts';
import { part } from './part.ts';
import { showLookups, showStep } from './steps.ts';

/** Steps are grouped into sheets, so that a new step only moves the last sheet. */
const SHEET_STEPS = 50;

/** The steps of the session on the screen. Each is drawn only once, however many there are. */
export function createTimeline() {
  const steps = part('steps');
  const nothing = part('no-steps');
  const end = followEnd(part('timeline'), steps);
  let lastSeq = 0;
  /** The lookups at the end, which another one would join. */
  let lookups: LookupStep[] = [];

  function append(shown: HTMLElement): void {
    let sheet = steps.lastElementChild;
    if (!sheet || sheet.childElementCount >= SHEET_STEPS) {
      sheet = el('ol');
      steps.append(sheet);
    }
    sheet.append(shown);
  }

  function draw(step: CodingStepEvent): void {
    lastSeq = step.seq;
    if (step.type !== 'lookup') {
      lookups = [];
      const shown = showStep(step);
      if (shown) append(shown);
      return;
    }
    lookups.push(step);
    const shown = showLookups(lookups);
    if (lookups.length === 1) {
      append(shown);
      return;
    }
    const last = steps.lastElementChild?.lastElementChild;
    const open = last?.querySelector('details')?.open ?? false;
    last?.replaceWith(shown);
    if (open) shown.querySelector('details')!.open = true;
  }

  return {
    clear(): void {
      lastSeq = 0;
      lookups = [];
      steps.replaceChildren();
      nothing.hidden = false;
      end.goToEnd();
    },
    /** Draws the steps that aren't there yet. */
    add(steps: readonly CodingStepEvent[]): void {
      const newSteps = steps.filter(({ seq }) => seq > lastSeq);
      newSteps.forEach(draw);
      if (newSteps.length > 0) nothing.hidden = true;
    },
  };
}
