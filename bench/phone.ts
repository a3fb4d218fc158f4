import { benchConsult } from './phone/consult.ts';
import { benchPrompt } from './phone/prompt.ts';
import { benchRingClaim } from './phone/ringClaim.ts';
import type { Report } from './report.ts';

/** What the paired phone waits for, and what it keeps others waiting for. */
export default async function benchPhone(report: Report): Promise<void> {
  await benchRingClaim(report);
  await benchConsult(report);
  await benchPrompt(report);
}
