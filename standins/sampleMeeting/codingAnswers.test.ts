/*
 * Builds coding prompts with the real prompt functions, passes them to `codingAnswers` as the
 * first turn of a run, and checks only whether an answer is prepared. Because the prompts aren't
 * typed in by hand, a change of their wording that `codingAnswers` no longer recognises fails
 * here.
 */
import { expect, test } from 'vitest';

import type { CodingRunRequest } from '../../src/agent/codingAgent/record/codingRun.ts';
import {
  codingSystemPrompt,
  codingUserPrompt,
} from '../../src/agent/codingAgent/run/codingPrompts.ts';
import { codingAnswers } from './codingAnswers.ts';

type Asked = Pick<CodingRunRequest, 'request' | 'ticketKey' | 'resume'>;

/**
 * Names the ticket only among the earlier steps. With no ticket key and a request about a footer,
 * that mention must not start the prepared work.
 */
const log = 'Looked into get_jira_ticket: ORD-423';

test.each<[isDone: boolean, why: string, asked: Asked]>([
  [true, 'the ticket alone', { request: 'Do ORD-423.', ticketKey: 'ORD-423' }],
  [true, 'the ticket with more words', { request: 'Do it, please', ticketKey: 'ORD-423' }],
  [true, 'the ticket in the words', { request: 'Can you do ord-423?', ticketKey: null }],
  [
    true,
    'the ticket again, after an interruption',
    { request: 'Do ORD-423.', ticketKey: 'ORD-423', resume: { log, diff: '' } },
  ],
  [false, 'a task of one’s own', { request: 'Make the footer dark', ticketKey: null }],
  [false, 'another ticket', { request: 'Do it like ORD-423', ticketKey: 'ORD-430' }],
  [
    false,
    'a task whose steps name the ticket',
    { request: 'Make the footer dark', ticketKey: null, resume: { log, diff: '' } },
  ],
  [
    false,
    'something else in the ticket’s session',
    { request: 'Do ORD-423.', ticketKey: 'ORD-423', resume: { log, diff: '', input: 'Thanks' } },
  ],
])('work is prepared (%s) for %s', (isDone, _why, asked) => {
  // The folder has to contain `/order-service/`, since `codingAnswers` looks for that in the
  // system prompt.
  const worktree = '/home/mira/Kelvo/coding/worktrees/order-service/ord-423';
  const answer = codingAnswers({
    model: 'm',
    system: codingSystemPrompt({ worktree, scratch: false }),
    userTexts: [codingUserPrompt(asked)],
    audio: [],
    tools: ['ask_zarn'],
    toolResults: [],
  });
  expect(answer !== undefined).toBe(isDone);
});
