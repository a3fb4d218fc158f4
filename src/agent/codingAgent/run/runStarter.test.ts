import { expect, test, vi } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import type { GoogleResponse } from '../../../core/providers/google/client.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { codingSession } from '../sessions/testSessions.ts';
import { createRunStarter } from './runStarter.ts';

test('a run that has waited for the engineer continues with the key that is set by then', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const repository = await newTestRepository();
  await repository.commit('first', { 'a.txt': 'a\n' });
  let key: string | undefined = 'old';
  const used: unknown[] = [];
  const question = { functionCalls: [{ name: 'ask_zarn', args: { question: 'Which?' } }] };
  const start = createRunStarter({
    client() {
      const own = key;
      const generateContent = async (): Promise<GoogleResponse> => {
        used.push(own);
        return question;
      };
      return own === undefined ? undefined : { models: { generateContent } };
    },
    model: () => 'gemini-3.8-flash',
    contextTools: async () => [],
    engineerName: () => undefined,
    sandboxExec: await makeUnguardedSandbox(newTestFolder()),
    hidden: [],
  });
  const nextKeys = ['new', undefined];
  const run = start(codingSession(), {
    worktree: repository.folder,
    scratch: false,
    request: 'Fix the footer',
    startSeq: 0,
    onEvent: () => undefined,
    onTurn: async () => undefined,
    async ask() {
      key = nextKeys.shift();
      return 'The first';
    },
    approve: async () => true,
    takeInput: () => [],
  });
  const { status, detail } = await run.done;
  expect(used).toEqual(['old', 'new']);
  expect([status, detail]).toEqual(['failed', expect.stringContaining('No Google AI key is set')]);
});
