import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { gitOutput } from '../../src/shared/git.ts';
import { makeUnguardedSandbox } from '../../standins/sandbox/unguardedSandbox.ts';

interface BenchRepository {
  readonly folder: string;
  /** Runs commands without a sandbox, because the sandbox's own time would count as theirs. */
  readonly sandboxExec: string;
  dispose(): Promise<void>;
}

/** Creates a repository with this many files, all committed. */
export async function makeBenchRepository(files: number): Promise<BenchRepository> {
  const parent = await realpath(await mkdtemp(join(tmpdir(), 'kelvo-bench-coding-')));
  const folder = join(parent, 'repository');
  // Commands have their own home folder there.
  const { HOME } = process.env;
  process.env['HOME'] = parent;
  await mkdir(folder);
  await writeSources(join(folder, 'src'), files);
  await gitOutput(folder, ['init', '-q']);
  await gitOutput(folder, ['add', '-A'], { timeoutMs: 300_000 });
  // Otherwise git would clean up this repository in the background, while it is being deleted.
  const identity = [
    '-c',
    'user.name=Bench',
    '-c',
    'user.email=bench@example.com',
    '-c',
    'gc.auto=0',
  ];
  await gitOutput(folder, [...identity, 'commit', '-qm', 'first'], { timeoutMs: 300_000 });
  const sandboxExec = await makeUnguardedSandbox(parent);
  return {
    folder,
    sandboxExec,
    async dispose() {
      process.env['HOME'] = HOME;
      await rm(parent, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

const FILES_IN_FOLDER = 100;

/** Writes files of a hundred lines each, no two alike. */
export async function writeSources(folder: string, files: number): Promise<void> {
  for (let start = 0; start < files; start += FILES_IN_FOLDER) {
    const inside = join(folder, `part${start}`);
    await mkdir(inside, { recursive: true });
    const names = Array.from({ length: Math.min(FILES_IN_FOLDER, files - start) }, (_, n) => n);
    await Promise.all(
      names.map((n) =>
        writeFile(join(inside, `file${n}.ts`), `export const v${start + n} = f(x);\n`.repeat(100)),
      ),
    );
  }
}
