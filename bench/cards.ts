import { benchHead } from './cards/head.ts';
import { benchRun } from './cards/run.ts';
import type { Report } from './report.ts';

/** What the program adds to a card's model and tools, and what lets a vendor's cache hold its prompts. */
export default async function benchCards(report: Report): Promise<void> {
  await benchRun(report);
  await benchHead(report);
}
