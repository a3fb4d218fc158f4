import { benchConsult } from './phone/consult.ts';
import { benchPrompt } from './phone/prompt.ts';
import { benchRingClaim } from './phone/ringClaim.ts';
import type { Report } from './report.ts';

/** How long the paired phone has to wait, and how long it makes others wait. */
export default async function benchPhone(report: Report): Promise<void> {
  await benchRingClaim(report);
  await benchConsult(report);
  await benchPrompt(report);
}
