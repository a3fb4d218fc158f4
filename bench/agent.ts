import { benchChatFirst } from './agent/chatFirst.ts';
import { benchDumpBlock } from './agent/dumpBlock.ts';
import { benchSdkFirst } from './agent/sdkFirst.ts';
import { benchWarmBlock } from './agent/warmBlock.ts';
import type { Report } from './report.ts';

/** What the program itself adds to the work of models with tools. */
export default async function benchAgent(report: Report): Promise<void> {
  await benchChatFirst(report);
  await benchSdkFirst(report);
  await benchDumpBlock(report);
  await benchWarmBlock(report);
}
