import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { asRecord, isRecord, recordsOf } from '../../shared/input.ts';

export interface ToolCallQuestion {
  readonly id: string;
  readonly question: string;
  readonly maxTurns?: number;
  /** Short names. */
  readonly mustCall: readonly string[];
  readonly mustContain: readonly string[];
  /** Strings that show that a source was used wrongly. */
  readonly mustNotContain?: readonly string[];
  /** Whether the sources disagree, so that the answer has to say so. */
  readonly mustFlagContradiction?: boolean;
  /** Whether no source has the answer. */
  readonly negative?: boolean;
  /** A pattern that matches invented references. */
  readonly forbidPattern?: string;
  readonly forbidNames?: readonly string[];
  /** Words with which an answer admits that it found nothing. */
  readonly honestNullWords?: readonly string[];
}

const FIXTURES = join(import.meta.dirname, '__fixtures__');

const readFixture = (name: string): unknown =>
  JSON.parse(readFileSync(join(FIXTURES, name), 'utf8'));

/** Returns all questions, or the one with this id. Throws if there is none. */
export function readQuestions(only: string | undefined): ToolCallQuestion[] {
  const all = recordsOf(
    asRecord(readFixture('questions.json'))['questions'],
  ) as unknown as ToolCallQuestion[];
  const selected = all.filter(({ id }) => only === undefined || id === only);
  if (selected.length === 0) {
    const ids = all.map(({ id }) => id).join(', ');
    throw new Error(`--only "${only}" matched no question; have: ${ids}`);
  }
  return selected;
}

interface ModelProfile {
  readonly overrides: object;
  readonly sampler: object;
  readonly known: boolean;
}

/**
 * Returns how the server was set up for this model. This is only recorded with the results, and not
 * sent anywhere.
 */
export function loadProfile(model: string, profile: string): ModelProfile {
  const models = asRecord(asRecord(readFixture('modelProfiles.json'))['models']);
  const entry = Object.hasOwn(models, model) ? models[model] : undefined;
  if (!isRecord(entry)) {
    console.error(
      `⚠️  no profile for model "${model}" in modelProfiles.json — running with NO overrides.\n   Add it (read the vendor docs first) before trusting a cross-model comparison.`,
    );
    return { overrides: {}, sampler: {}, known: false };
  }
  const profiles = asRecord(entry['profiles']);
  const overrides = Object.hasOwn(profiles, profile) ? profiles[profile] : undefined;
  if (!isRecord(overrides)) throw new Error(`model "${model}" has no profile "${profile}"`);
  return { overrides, sampler: asRecord(entry['sampler']), known: true };
}
