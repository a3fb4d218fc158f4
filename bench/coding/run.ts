/*
 * Measures what a coding run adds around a model turn that executes one command. The scripted
 * client answers with a `bash` call and takes the time until the run's next request, and between
 * turns it executes the same command directly in the sandbox. The difference between the two
 * medians is reported, and a run that doesn't finish throws instead.
 */
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { startCodingRun } from '../../src/agent/codingAgent/run/run.ts';
import type { GoogleResponse } from '../../src/core/providers/google/client.ts';
import { percentile } from '../../src/shared/figures.ts';
import { runProgram } from '../../src/shared/runProgram.ts';
import type { Report } from '../report.ts';
import { makeBenchRepository } from './benchRepository.ts';

const FILES = 2_000;
const TURNS = 40;
/** Real models take longer. */
const MODEL_MS = 400;
const COMMAND = 'echo changed >> notes.txt';

/** A turn in which the model runs a command, compared with the command alone. */
export async function benchRun(report: Report): Promise<void> {
  const { folder, sandboxExec, dispose } = await makeBenchRepository(FILES);
  const bare: number[] = [];
  const turns: number[] = [];
  // Zero until the first answer, so that the first request, which follows no command, doesn't
  // count as a turn.
  let askedAt = 0;
  try {
    const call: GoogleResponse = { functionCalls: [{ name: 'bash', args: { command: COMMAND } }] };
    const { done } = startCodingRun({
      worktree: folder,
      scratch: false,
      request: 'Bench',
      startSeq: 0,
      onEvent: () => undefined,
      onTurn: () => Promise.resolve(),
      ask: () => Promise.resolve(''),
      approve: () => Promise.resolve(true),
      takeInput: () => [],
      model: 'gemini-3.8-flash',
      contextTools: [],
      capUsd: 2,
      sandboxExec,
      client: {
        models: {
          async generateContent() {
            // Taken before the wait and the bare command, so that neither is part of the turn.
            if (askedAt > 0) turns.push(performance.now() - askedAt);
            await sleep(MODEL_MS);
            // Alternating with the run, so that both have the same load. Elsewhere, so that it doesn't
            // look like the engineer's work.
            const startedAt = performance.now();
            await runProgram(sandboxExec, ['-p', '', '/bin/bash', '-c', COMMAND], {
              cwd: dirname(sandboxExec),
              timeoutMs: 60_000,
            });
            bare.push(performance.now() - startedAt);
            askedAt = performance.now();
            // The turn ends on the next request, so 40 turns take 41 requests: the first 40 are
            // answered with the command, the last with text that ends the run.
            return turns.length < TURNS ? call : { text: 'Done.' };
          },
        },
      },
    });
    const { status, detail } = await done;
    if (status !== 'finished') throw new Error(`The run ended with status ${status}: ${detail}`);
    report('run.overhead', percentile(turns, 0.5) - percentile(bare, 0.5), 'ms');
  } finally {
    await dispose();
  }
}
