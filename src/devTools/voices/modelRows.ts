import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

import * as z from 'zod';

import type { AsrUtterance } from '../../agent/asr/types.ts';
import { parseJsonAs, readJsonFile } from './jsonFile.ts';
import type { Span } from './spans.ts';

const PLAN_FILE = 'roster_plan2.json';
const ROWS_FILE = /^ring_frame_r\d+\.jsonl$/;

/** The length of a line if the next one doesn't start later. */
const DEGENERATE_MS = 2000;

const Plan = z.array(z.object({ k: z.number(), s: z.number(), e: z.number() }));

/** Model output is read as on the live path: anything but text counts as empty. */
const text = z.string().catch('');
const names = z.array(z.string()).default([]);

const Row = z.object({
  arm: z.string().optional(),
  frameMode: z.string().optional(),
  k: z.number(),
  rep: z.number().default(1),
  selfName: text,
  utterances: z.array(
    z.object({
      speaker: text,
      text,
      isZarn: z.boolean().catch(false),
      tsMs: z.number(),
      speakerRejected: text,
    }),
  ),
  tileNames: names,
  roster: names,
  rosterSize: z.number().optional(),
});

/** What the model once made of one window of a recording. */
export interface ModelRow {
  /** The window's number. */
  readonly k: number;
  /** Counts how often this window has been given to the model. */
  readonly rep: number;
  /** The engineer's name as it was given to the model, or empty. */
  readonly selfName: string;
  readonly utterances: readonly AsrUtterance[];
  /** The span of each utterance. */
  readonly spans: readonly Span[];
  /** The names read off the video tiles in this window. */
  readonly tileNames: readonly string[];
  /** The names that the model was given. */
  readonly roster: readonly string[];
  readonly rosterSize: number;
}

/**
 * Returns the model output for the reference recording, but only what was made in the same way as on
 * the live path.
 */
export async function readReferenceRows(run: string, startMs: number): Promise<ModelRow[]> {
  const files = (await readdir(run)).filter((name) => ROWS_FILE.test(name)).toSorted();
  const rows: ModelRow[] = [];
  for (const file of files) {
    const kept = await readRows(join(run, PLAN_FILE), join(run, file), startMs, true);
    rows.push(...kept);
  }
  if (rows.length === 0) throw new Error(`${run} has no model output`);
  return rows;
}

/** Returns the model output for another recording. */
export function readCorpusRows(run: string, bundle: string, startMs: number): Promise<ModelRow[]> {
  const folder = join(run, 'corpus');
  const [plan, file] = [`plan_${bundle}.json`, `${bundle}.jsonl`].map((name) => join(folder, name));
  return readRows(plan ?? '', file ?? '', startMs, false);
}

async function readRows(
  planFile: string,
  file: string,
  startMs: number,
  isMixed: boolean,
): Promise<ModelRow[]> {
  const cells = new Map((await readJsonFile(planFile, Plan)).map((cell) => [cell.k, cell]));
  const rows: ModelRow[] = [];
  for (const [index, line] of (await readFile(file, 'utf8')).split('\n').entries()) {
    if (line.trim() === '') continue;
    const { arm, frameMode, utterances, rosterSize, ...row } = parseJsonAs(
      line,
      Row,
      `${file}, line ${index + 1},`,
    );
    if (isMixed && (arm !== 'A_asRun' || frameMode !== 'frame')) continue;
    const cell = cells.get(row.k);
    if (!cell) throw new Error(`${planFile}: no plan cell for k=${row.k}`);
    const lines = utterances.map(({ speakerRejected, ...line }) =>
      speakerRejected ? { ...line, speakerRejected } : line,
    );
    rows.push({
      ...row,
      rosterSize: rosterSize ?? row.roster.length,
      utterances: lines,
      spans: spansWithin({ a: cell.s, b: cell.e }, lines, startMs),
    });
  }
  return rows;
}

/**
 * Returns the span of each line. It lasts until the next line starts, however much silence there is in
 * between, and stays within the window.
 */
export function spansWithin(
  window: Span,
  utterances: readonly Pick<AsrUtterance, 'tsMs'>[],
  startMs: number,
): Span[] {
  const starts = utterances.map(({ tsMs }) =>
    Math.min(window.b, Math.max(window.a, tsMs - startMs)),
  );
  return starts.map((a, index) => {
    const next = starts[index + 1] ?? window.b;
    return { a, b: next > a ? next : Math.min(window.b, a + DEGENERATE_MS) };
  });
}
