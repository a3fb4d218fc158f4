import type { CodingStepEvent, LookupStep } from '../codingStep.ts';
import { showLookups, showStep } from './steps.ts';
import { el, part } from './ui.ts';

/** Nobody scrolls exactly to the last pixel. */
const NEAR_PX = 40;
/** Steps are grouped into sheets, so that a new step only moves the last sheet. */
const SHEET_STEPS = 50;

/** The steps of the session on the screen. Each is drawn only once, however many there are. */
export function createTimeline() {
  const scroller = part('timeline');
  const steps = part('steps');
  const nothing = part('no-steps');
  let lastSeq = 0;
  /** The lookups at the end, which another one would join. */
  let lookups: LookupStep[] = [];

  // If the engineer is reading the end, it stays in view, even if something else takes up its space.
  let isAtEnd = true;
  let top = 0;
  scroller.addEventListener('scroll', () => {
    const isNear = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight <= NEAR_PX;
    // Steps may have arrived since the view went to the end. Only scrolling back means leaving it.
    if (isNear || scroller.scrollTop < top) isAtEnd = isNear;
    top = scroller.scrollTop;
  });
  const growth = new ResizeObserver(() => {
    if (!isAtEnd) return;
    scroller.scrollTop = scroller.scrollHeight;
    top = scroller.scrollTop;
  });
  growth.observe(scroller);
  growth.observe(steps);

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
      isAtEnd = true;
      steps.replaceChildren();
      nothing.hidden = false;
    },
    /** Draws the steps that aren't there yet. */
    add(steps: readonly CodingStepEvent[]): void {
      const newSteps = steps.filter(({ seq }) => seq > lastSeq);
      newSteps.forEach(draw);
      if (newSteps.length > 0) nothing.hidden = true;
    },
  };
}
