import { type Child, el, quiet } from '../../../src/ui/elements.ts';

/** A row's name, with what is known about it below. */
export const nameWith = (name: string, ...about: Child[]): HTMLElement =>
  el('div', { className: 'wide' }, el('strong', {}, name), quiet(...about));
