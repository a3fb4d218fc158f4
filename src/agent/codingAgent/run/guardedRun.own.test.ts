import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { afterEach, expect, test } from 'vitest';

import { geminiAnswer } from '../../../../standins/models/gemini.ts';
import { startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import {
  HAS_SANDBOX,
  newTestHome,
  TEST_SANDBOX,
} from '../../../../standins/sandbox/testSandbox.ts';
import { createGoogleClient } from '../../../core/providers/google/client.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { renderSteps } from '../record/stepText.ts';
import { createSessionLog } from '../sessions/sessionLog.ts';
import { startCodingRun } from './run.ts';

const homeBefore = process.env['HOME'];
afterEach(() => {
  process.env['HOME'] = homeBefore;
});

const bash = (command: string) => geminiAnswer({ calls: [{ name: 'bash', args: { command } }] });

test.skipIf(!HAS_SANDBOX)(
  'a change is committed on a separate branch, and nothing else is touched or read',
  async () => {
    const home = newTestHome();
    process.env['HOME'] = home;
    const server = await startScriptedServer();
    try {
      await mkdir(join(home, '.ssh'));
      await writeFile(join(home, '.ssh/id'), 'PRIVATE');
      await writeFile(
        join(home, '.gitconfig'),
        '[user]\nname = Åse Berg\nemail = aase@example.com\n',
      );
      const { folder, git, commit } = await newTestRepository();
      await commit('first', { 'src/bær.ts': 'export const bær = 1;\n' });
      const source = join(home, 'src/shop');
      await git('clone', '-q', folder, source);
      const worktree = join(home, 'Kelvo/coding/worktrees/shop/blåbær');
      const add = ['worktree', 'add', '-q', '-b', 'kelvo/blåbær', worktree, 'HEAD'];
      await runSafeGit(source, add);

      await git('-C', source, 'worktree', 'add', '-q', '-b', 'theirs', join(home, 'theirs'));
      const switched = ['', '/worktrees/theirs'].map(
        (own) => `git --git-dir=${source}/.git${own} symbolic-ref HEAD refs/heads/x`,
      );

      await writeFile(join(source, 'src/bær.ts'), 'unfinished');
      await git('-C', source, 'stash', '-q');
      await git('-C', source, 'tag', 'v1');
      await git('-C', source, 'pack-refs', '--all');

      server.script(
        bash("perl -pi -e 's/1/2/' src/bær.ts; cat src/bær.ts"),
        bash(
          `cat ~/.ssh/id; touch ${source}/planted ~/planted; echo x > ${source}/.git/hooks/pre-commit`,
        ),
        ...switched.map(bash),
        bash('git config filter.x.clean "touch ~/planted"; rm -rf .git'),
        geminiAnswer({ calls: [{ name: 'commit', args: { message: 'Blåbær' } }] }),
        geminiAnswer({ text: 'Done.' }),
      );
      const log = createSessionLog(join(home, 'log'));
      const { done } = startCodingRun({
        worktree,
        scratch: false,
        request: 'Make it two',
        startSeq: 0,
        onEvent: (event) => log.append('s1', event),
        onTurn: () => Promise.resolve(),
        ask: () => Promise.resolve(''),
        approve: () => Promise.resolve(true),
        takeInput: () => [],
        client: createGoogleClient({ apiKey: 'key-of-the-test', baseUrl: server.url }),
        model: 'gemini-3.8-flash',
        contextTools: [],
        capUsd: 2,
        sandboxExec: TEST_SANDBOX,
      });
      expect(await done).toMatchObject({ status: 'finished', message: 'Done.', modelTurns: 7 });

      const steps = await log.read('s1');
      expect(steps).toContainEqual(expect.objectContaining({ sandboxDenied: true }));
      expect(renderSteps(steps)).toContain(
        '📝 src/bær.ts\n   @@ -1 +1 @@\n   -export const bær = 1;\n   +export const bær = 2;\n',
      );
      const heard = String(server.requests.at(-1)?.body);
      expect(heard).toContain('export const bær = 2');
      expect(heard).not.toContain('PRIVATE');
      const inSource = (...args: string[]) => runSafeGit(source, args);
      expect(await inSource('log', '--format=%s', 'kelvo/blåbær')).toBe('Blåbær\nfirst\n');
      expect(await inSource('status', '--porcelain')).toBe('');
      expect(await inSource('worktree', 'list')).toMatch(/\[main\][^]*\[theirs\]/);
      expect(await inSource('tag')).toBe('v1\n');
      expect(await readFile(join(source, 'src/bær.ts'), 'utf8')).toContain('= 1');
      expect(await inSource('stash', 'list')).toContain('WIP');
      expect(existsSync(join(source, '.git/hooks/pre-commit'))).toBe(false);
    } finally {
      await server.close();
    }
  },
);
