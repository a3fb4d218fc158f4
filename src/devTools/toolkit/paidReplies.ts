import { createHash } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { dirname } from 'node:path';

import type { OnUsage } from '../../core/providers/contracts.ts';
import { sumOfUsage, type ToolLoopUsage } from '../../models/pricing.ts';
import { asRecord, isRecord, parseJson } from '../../shared/input.ts';
import { appendJsonLine } from '../../shared/jsonFile.ts';
import { assertWritableFolder } from './outputFolder.ts';

interface PaidReply {
  readonly text: string;
  readonly usage?: ToolLoopUsage | undefined;
}

/**
 * The replies of a long run, saved to disk as they arrive. A run that is cut off and started again
 * continues where it was, and pays for nothing twice.
 */
export interface PaidReplies {
  /** Returns the saved reply to the same request, or else pays for a new one. Failures aren't saved. */
  take(request: unknown, pay: () => Promise<PaidReply>): Promise<PaidReply>;
  /** Called when the work is done, so that the next run asks everything again. */
  forget(): Promise<void>;
}

export async function openPaidReplies(file: string): Promise<PaidReplies> {
  assertWritableFolder(dirname(file));
  const kept = new Map<string, PaidReply>();
  for (const line of (await readFile(file, 'utf8').catch(() => '')).split('\n')) {
    const entry = parseJson(line);
    if (!isRecord(entry)) continue;
    const { key, text, usage } = entry;
    if (typeof key === 'string' && typeof text === 'string')
      kept.set(key, { text, usage: usage as ToolLoopUsage | undefined });
  }
  if (kept.size > 0) {
    console.log(
      `(reusing ${kept.size} replies from an earlier run; delete ${file} to get new ones)`,
    );
  }
  return {
    async take(request, pay) {
      const key = createHash('sha256').update(JSON.stringify(request)).digest('hex');
      const known = kept.get(key);
      if (known) return known;
      const reply = await pay();
      // All of these calls expect an object. If a reply without one were saved, the next run would fail
      // too.
      if (Object.keys(asRecord(parseJson(reply.text))).length === 0) return reply;
      await appendJsonLine(file, { key, ...reply });
      kept.set(key, reply);
      return reply;
    },
    async forget() {
      kept.clear();
      await rm(file, { force: true });
    },
  };
}

/** Returns a function that calls the model, or returns the saved reply if there is one. */
export function resumableCalls<Call>(
  paid: PaidReplies,
  model: string,
  makeAsk: (onUsage: OnUsage) => (call: Call) => Promise<string | undefined>,
  onUsage?: OnUsage,
): (call: Call) => Promise<string> {
  let usage: ToolLoopUsage | undefined;
  const ask = makeAsk((callUsage) => {
    usage = sumOfUsage(usage, callUsage);
    onUsage?.(callUsage);
  });
  return async (call) => {
    let isKept = true;
    const reply = await paid.take([model, call], async () => {
      isKept = false;
      usage = undefined;
      return { text: (await ask(call)) ?? '', usage };
    });
    if (isKept && reply.usage) onUsage?.(reply.usage);
    return reply.text;
  };
}
