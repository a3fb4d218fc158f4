import { resolve } from 'node:path';

import { asRecord } from '../../../shared/input.ts';
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import type { CodingRunOutcome } from '../record/codingRun.ts';
import type { CodingOrigin, ConversationRef } from '../record/codingSession.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { isGlobalInstall } from '../sandbox/commandOutcome.ts';

/** What is known about a run by the code that started it. */
export interface CodingRunFacts {
  readonly runId: string;
  readonly sessionRef: string;
  readonly worktree: string;
  readonly origin: CodingOrigin;
  readonly trigger: 'start' | 'resume';
  readonly startedAt: number;
  /** How long a resumed session had been idle. */
  readonly resumedSessionAgeMs?: number | undefined;
  readonly headAtStart?: string | undefined;
  readonly conversation?: ConversationRef | undefined;
  readonly questionsAsked: number;
  readonly firstQuestionAt?: number | undefined;
}

/**
 * Returns the event for a run that has ended. It contains only counts and codes, but no words, commands
 * or source code.
 */
export function codingRunEvent(
  facts: CodingRunFacts,
  outcome: CodingRunOutcome,
  { isQuestionOpen, now, newCommits }: { isQuestionOpen: boolean; now: number; newCommits: number },
): TelemetryEvent<'coding_run'> {
  const { startedAt, firstQuestionAt, conversation, worktree } = facts;
  const how = outcomeOf(outcome.status, isQuestionOpen);
  const noKey = outcome.detail?.startsWith('No Google AI key');
  return {
    kind: 'coding_run',
    runId: facts.runId,
    sessionRef: facts.sessionRef,
    conversationId: conversation?.id,
    origin: facts.origin,
    trigger: facts.trigger,
    ok: how === 'done',
    outcome: how,
    durationMs: Math.max(0, now - startedAt),
    costUsd: outcome.costUsd,
    modelTurns: outcome.modelTurns,
    ...summarizeRunEvents(outcome.events, worktree),
    questionsAsked: facts.questionsAsked,
    timeToFirstQuestionMs: firstQuestionAt === undefined ? undefined : firstQuestionAt - startedAt,
    newCommits,
    conversationTurnsAvailable: conversation?.turns,
    // Runs don't receive the conversation.
    conversationTurnsPassed: 0,
    resumedSessionAgeMs: facts.resumedSessionAgeMs,
    errorCode: outcome.status === 'failed' ? (noKey ? 'NO_KEY' : 'RUN_FAILED') : undefined,
  };
}

function outcomeOf(status: CodingRunOutcome['status'], isQuestionOpen: boolean) {
  if (status === 'finished') return 'done';
  if (isQuestionOpen) return 'question';
  if (status === 'cost-cap') return 'cost_cap';
  return status === 'failed' ? 'failed' : 'interrupted';
}

export function summarizeRunEvents(events: readonly CodingStepEvent[], worktree: string) {
  const lookups = events.filter((event) => event.type === 'lookup');
  const steps = events.filter((event) => event.type === 'command');
  const count = (test: (command: string) => boolean) => steps.filter(({ cmd }) => test(cmd)).length;
  return {
    lookups: lookups.length,
    emptyLookups: lookups.filter(({ ok, empty }) => ok && empty).length,
    failedLookups: lookups.filter(({ ok }) => !ok).length,
    commands: steps.length,
    commandsOutsideWorkspace: count((command) => commandReachesOutside(command, worktree)),
    envCommands: count(invokesEnv),
    globalInstalls: count(isGlobalInstall),
    sandboxDenials: steps.filter(({ sandboxDenied }) => sandboxDenied).length,
  };
}

/**
 * Judges by the command's text alone. This is only counted, and no command is refused because of it.
 */
export function commandReachesOutside(command: string, worktree: string): boolean {
  if (/\$HOME|\$\{HOME/.test(command)) return true;
  const isInside = (path: string) => path === worktree || path.startsWith(`${worktree}/`);
  const words = command
    .split(/\$\(|[\s;|&()`]+/)
    .map((word) =>
      word
        .replace(/^\d*[<>]+&?/, '')
        .replace(/^["']/, '')
        .replace(/["']$/, ''),
    )
    .filter(Boolean);
  return words.some((word, at) => {
    const token = word.startsWith('/') ? word : word.replace(/^[^=]*=/, '');
    if (token === '~' || token.startsWith('~/')) return true;
    if (token.startsWith('/') && !token.startsWith('/dev/') && !isInside(token)) return true;
    const next = words[at + 1];
    if ((word !== 'cd' && word !== '-C') || next === undefined || /^[/~]/.test(next)) return false;
    return !isInside(resolve(worktree, next));
  });
}

export function invokesEnv(command: string): boolean {
  return command.split(/;|&&|\|\|?|\$\(|[`()\n]/).some((part) => {
    const isAssignment = (word: string) => /^[A-Za-z_]\w*=/.test(word);
    const program = part
      .trim()
      .split(/\s+/)
      .find((word) => !isAssignment(word));
    return program === 'env' || program === 'printenv';
  });
}

/**
 * Reads a reference to a conversation. Its id goes into telemetry, so anything but a short token is
 * rejected.
 */
export function conversationRefOf(raw: unknown): ConversationRef | undefined {
  const { id, turns } = asRecord(raw);
  if (typeof id !== 'string' || id === '' || id.length > 64) return undefined;
  if (typeof turns !== 'number' || !Number.isInteger(turns)) return undefined;
  return turns >= 0 && turns <= 1000 ? { id, turns } : undefined;
}
