import { benchChatFirst } from './agent/chatFirst.ts';
import { benchDumpBlock } from './agent/dumpBlock.ts';
import { benchSdkFirst } from './agent/sdkFirst.ts';
import { benchWarmBlock } from './agent/warmBlock.ts';
import type { Report } from './report.ts';

/** How much time and how many bytes the program itself adds to models that work with tools. */
export default async function benchAgent(report: Report): Promise<void> {
  await benchChatFirst(report);
  await benchSdkFirst(report);
  await benchDumpBlock(report);
  await benchWarmBlock(report);
}
