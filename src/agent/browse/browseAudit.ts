import { appendFile, mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import type { BrowseStep } from './loop/browseRun.ts';

const MAX_RUNS = 20;
const MAX_AGE_MS = 7 * 86_400_000;
/** Screenshots show the sites that the engineer is signed in to. */
const OWNER_ONLY = { mode: 0o600 };

/**
 * A local record of what one run saw and did. If it can't be written, the run continues all the same.
 */
interface BrowseAudit {
  addStep(step: BrowseStep): Promise<void>;
  finish(summary: object): Promise<void>;
}

const ignoringErrors = async (work: () => Promise<unknown>): Promise<void> => {
  await work().catch(() => undefined);
};

export async function startBrowseAudit(dir: string, runId: string): Promise<BrowseAudit> {
  const folder = join(dir, runId);
  await ignoringErrors(() => mkdir(folder, { recursive: true, mode: 0o700 }));
  return {
    addStep: ({ png, ...record }) =>
      ignoringErrors(async () => {
        const number = String(record.step).padStart(2, '0');
        await writeFile(join(folder, `step-${number}.png`), png, OWNER_ONLY);
        if (record.step === 0) return;
        await appendFile(join(folder, 'steps.jsonl'), `${JSON.stringify(record)}\n`, OWNER_ONLY);
      }),
    async finish(summary) {
      const text = JSON.stringify(summary, null, 2);
      await ignoringErrors(() => writeFile(join(folder, 'run.json'), text, OWNER_ONLY));
      // Runs even if writing failed, since a full disk needs it most.
      await pruneBrowseAudit(dir, Date.now());
    },
  };
}

/** Deletes records that are too old, and the oldest ones if there are too many. Never fails. */
export const pruneBrowseAudit = (dir: string, nowMs: number): Promise<void> =>
  ignoringErrors(() => prune(dir, nowMs));

async function prune(dir: string, nowMs: number): Promise<void> {
  const entries = await readdir(dir, { withFileTypes: true });
  const runs = await Promise.all(
    entries
      .filter((entry) => entry.isDirectory())
      .map(async ({ name }) => {
        const path = join(dir, name);
        return { path, changedAt: (await stat(path)).mtimeMs };
      }),
  );
  const old = runs
    .toSorted((a, b) => b.changedAt - a.changedAt)
    .filter(({ changedAt }, index) => index >= MAX_RUNS || nowMs - changedAt > MAX_AGE_MS);
  await Promise.all(old.map(({ path }) => rm(path, { recursive: true, force: true })));
}
