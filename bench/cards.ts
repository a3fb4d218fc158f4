import { benchHead } from './cards/head.ts';
import { benchRun } from './cards/run.ts';
import type { Report } from './report.ts';

/**
 * What the program adds to the time of a card's model and tools, and whether its prompts stay
 * cacheable.
 */
export default async function benchCards(report: Report): Promise<void> {
  await benchRun(report);
  await benchHead(report);
}
