import { existsSync } from 'node:fs';
import { link, readFile, rename, rm, symlink, truncate, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import * as z from 'zod';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { type KelvoTool, resultText, shortToolName } from '../../../core/tools/toolTypes.ts';
import type { UnknownRecord } from '../../../shared/input.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import {
  newTestRepository,
  testRepositories,
  type TestRepository,
} from '../../../shared/testRepository.ts';
import type { CodingStep } from '../record/codingStep.ts';
import { renderSteps } from '../record/stepText.ts';
import { testOutcome } from '../record/testOutcome.ts';
import { type CodingTools, createCodingTools } from './codingTools.ts';
import type { CodingToolOptions } from './workbench.ts';

const newRepository = testRepositories(async ({ git, commit }) => {
  await git('config', 'user.name', 'Åse Berg');
  await git('config', 'user.email', 'aase@example.com');
  await commit('first', { 'src/a.ts': 'one\ntwo\ntwo\n' });
});

let repository: TestRepository;
let codingTools: CodingTools;

/** Commands run unguarded here, because the sandbox has its own tests. */
async function start(options: Partial<CodingToolOptions> = {}): Promise<void> {
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  codingTools = await createCodingTools({ worktree: repository.folder, sandboxExec, ...options });
  const { dispose } = codingTools;
  onTestFinished(dispose);
}

beforeEach(async () => {
  repository = await newRepository();
});

async function call(name: string, args: UnknownRecord = {}): Promise<string> {
  const tool = codingTools.tools.find((each) => shortToolName(each.name) === name)!;
  const result = await tool.execute(args);
  return (result.isError ? 'refused: ' : '') + resultText(result);
}
const bash = (command: string) => call('bash', { command });

/** Returns the steps without the fields that differ from run to run. */
const steps = () => codingTools.events.map(({ seq: _seq, at: _at, ...step }) => step as CodingStep);

test('a run’s work is recorded step by step, each change with the tool that made it', async () => {
  await start({ startSeq: 57, answer: ({ options }) => Promise.resolve(options?.[0] ?? '') });
  expect(await call('read_file', { path: 'src/a.ts' })).toBe('one\ntwo\ntwo\n');
  await call('edit_file', { path: 'src/a.ts', old_string: 'one', new_string: '$& blåbær' });
  await call('write_file', { path: 'docs/new/x.md', content: 'x\n'.repeat(45) });
  expect(await bash('echo 3 >> src/a.ts; echo "{}" > package-lock.json; echo done; exit 3')).toBe(
    'exit 3\ndone\n',
  );
  await call('write_file', { path: 'src/a.ts', content: 'whole\n' });
  await codingTools.settled();
  await call('ask_zarn', { question: 'Which?', options: ['', 'The first'], recommendation: '' });
  expect(await call('commit', { message: 'Work' })).toMatch(/^Committed [0-9a-f]+: Work\n/);
  expect(await call('commit', { message: 'More' })).toContain('Nothing to commit');
  await codingTools.settled();

  const sha = (await repository.git('rev-parse', '--short', 'HEAD')).trim();
  const file = 'src/a.ts';
  const patch = expect.any(String) as string;
  expect(steps()).toEqual([
    { type: 'diff_block', file, source: 'edit', oldString: 'one', newString: '$& blåbær' },
    {
      type: 'diff_block',
      file: 'docs/new/x.md',
      source: 'write',
      created: true,
      newString: Array(40).fill('x').join('\n'),
      truncatedLines: 5,
    },
    { type: 'command', cmd: expect.any(String) as string, exitCode: 3, outputHead: 'done\n' },
    {
      type: 'diff_block',
      file: 'package-lock.json',
      source: 'bash',
      summary: 'package-lock.json +1 −0',
    },
    {
      type: 'diff_block',
      file,
      source: 'bash',
      patch: '@@ -2,2 +2,3 @@ $& blåbær\n two\n two\n+3',
    },
    { type: 'diff_block', file, source: 'write', patch },
    { type: 'question', question: 'Which?', answer: 'The first' },
    { type: 'commit', message: 'Work', sha, files: 3 },
  ]);
  expect(codingTools.events.map(({ seq }) => seq)).toEqual([58, 59, 60, 61, 62, 63, 64, 65]);
  expect(renderSteps(codingTools.events)).toContain(
    `📝 src/a.ts\n   - one\n   + $& blåbær\n📝 docs/new/x.md (new)\n   + x\n`,
  );
});

test('how tests ended is known although the model only reads the end of their output', async () => {
  await start();
  await writeFile(join(repository.folder, 'jest'), 'echo 1 failed >&2; exit 3\n', { mode: 0o755 });
  expect(await bash('cd src && ../jest 2>&1 | tail -5')).toBe('exit 0\n1 failed\n');
  expect(steps()[0]).toMatchObject({ exitCode: 0, pipeStatus: [3, 0] });
  expect(testOutcome(codingTools.events).testSummary).toBe('tests fail (exit 3)');
  expect(renderSteps(codingTools.events)).toContain('| tail -5  (exit 3)');
});

test('each call of a turn finds what the previous ones left', async () => {
  await start();
  const path = 'src/a.ts';
  await Promise.all([
    bash('sleep 0.2; echo made > made.txt'),
    call('edit_file', { path, old_string: 'one', new_string: '1' }),
    call('edit_file', { path, old_string: '1\ntwo', new_string: '1\n2' }),
    call('commit', { message: 'All of it' }),
  ]);
  await codingTools.settled();
  expect(await repository.git('show', 'HEAD:src/a.ts')).toBe('1\n2\ntwo\n');
  expect(await repository.git('show', 'HEAD:made.txt')).toBe('made\n');
});

test('files outside the worktree can’t be reached, and git’s own can’t be written', async () => {
  await start();
  const outside = newTestFolder();
  await symlink(outside, join(repository.folder, 'link'));
  await symlink(join(outside, 'missing'), join(repository.folder, 'dangling'));
  const content = 'x';
  for (const path of ['../x', join(outside, 'x'), 'link/x', 'dangling', 'a/../../x']) {
    expect(await call('write_file', { path, content })).toMatch(/^refused: .*outside the worktree/);
    expect(await call('read_file', { path })).toMatch(/^refused: .*outside the worktree/);
  }
  expect(existsSync(join(outside, 'missing'))).toBe(false);
  await writeFile(join(outside, 'shared'), 'theirs');
  // As package managers do with their caches.
  await link(join(outside, 'shared'), join(repository.folder, 'shared'));
  await call('edit_file', { path: 'shared', old_string: 'theirs', new_string: 'ours' });
  expect(await readFile(join(outside, 'shared'), 'utf8')).toBe('theirs');
  expect(await call('read_file', { path: 'shared' })).toBe('ours');
  for (const path of ['.GIT/config', 'sub/.git/hooks/pre-commit', 'a\\.git\\b']) {
    expect(await call('write_file', { path, content })).toMatch(/^refused: .*inside \.git/);
  }
  expect(await call('read_file', { path: '.git/HEAD' })).toContain('refs/heads');
  expect(steps()).toMatchObject([{ file: 'shared' }]);
});

test('an edit replaces one place and leaves all other bytes unchanged', async () => {
  await repository.write({
    'latin1.txt': Buffer.from('bl\xe5b\xe6r one', 'latin1'),
    '.gitignore': 'sparse\n',
  });
  await start();
  const edit = (old_string: string) =>
    call('edit_file', { path: 'latin1.txt', old_string, new_string: 'two' });
  expect(await edit('')).toBe('refused: old_string not found in latin1.txt.');
  expect(await edit('one')).toBe('Edited latin1.txt.');
  const content = await readFile(join(repository.folder, 'latin1.txt'));
  expect(content.toString('latin1')).toBe('blåbær two');
  const twice = { path: 'src/a.ts', old_string: 'two', new_string: '' };
  expect(await call('edit_file', twice)).toContain('has 2 matches in src/a.ts; make it unique.');
  expect(await call('edit_file', { path: 'none' })).toBe('refused: No such file: none');
  // Ignored, because git would need half a minute to store it.
  const sparse = join(repository.folder, 'sparse');
  await writeFile(sparse, 'two');
  await truncate(sparse, 5 * 1024 ** 3);
  const large = { path: 'sparse', old_string: 'two', new_string: '' };
  expect(await call('edit_file', large)).toMatch(/^refused: sparse has 5120 MB/);
  await rm(sparse);
});

test('a command ends with everything that it started, and its output stays within bounds', async () => {
  const folder = newTestFolder();
  const [held, mark] = [join(folder, 'held'), join(folder, 'written')];
  await start({ bashTimeoutMs: 600_000 });
  await bash(`mkfifo '${held}'`);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // The read ends once no process is left that could write.
  let survivor = readFile(held);
  const flood = `yes blåbær | head -n 5000; touch '${mark}'; yes blåbær`;
  const running = bash(`sleep 900 > '${held}' & ${flood}`);
  await vi.waitFor(() => expect(existsSync(mark)).toBe(true));
  await vi.advanceTimersByTimeAsync(600_000);
  const text = await running;
  expect(text).toMatch(
    /^exit 124\n(blåbær\n)+bl[^]*\n… \[\d+ more chars\]\n\[timed out after 600000ms\]$/,
  );
  expect(text.length).toBeLessThan(8_200);
  await survivor;
  vi.useRealTimers();

  survivor = readFile(held);
  await bash(`exec 3> '${held}'; sleep 900 > /dev/null & true`);
  await survivor;
});

test('the agent reads exactly what a command prints, and no step ends with half a login', async () => {
  await start();
  const printed = '{"site":"https://a.example","mail":"x@b.example"} https://me:a-token@b.example';
  expect(await bash(`printf '%s' '${printed}'`)).toBe(`exit 0\n${printed}`);
  await bash(`printf '%385s%s' '' 'https://me:a-token@git.example'`);
  expect(steps()).toMatchObject([
    { outputHead: printed },
    { outputHead: `${' '.repeat(385)}https://` },
  ]);
});

test('a stop ends the running command and lets no other one start', async () => {
  const stop = new AbortController();
  await start({ signal: stop.signal });
  const mark = join(newTestFolder(), 'running');
  const cmd = `echo started; touch '${mark}'; sleep 60`;
  const running = [bash(cmd), bash('echo never')];
  await vi.waitFor(() => expect(existsSync(mark)).toBe(true));
  // What the command has written so far is read in this turn of the event loop, or in the next.
  for (let turn = 0; turn < 3; turn += 1) await new Promise(setImmediate);
  stop.abort();
  const outcomes = await Promise.allSettled(running);
  expect(steps()).toEqual([
    {
      type: 'command',
      cmd,
      exitCode: 130,
      outputHead: 'started\n\n[stopped by the engineer]',
    },
  ]);
  expect(outcomes[1]).toMatchObject({ value: 'refused: The session was stopped; nothing ran.' });
});

test('commands that reach beyond the worktree wait for the engineer, and a push is never run', async () => {
  const asked: string[] = [];
  await start({
    approve: ({ command, reason }) => Promise.resolve(asked.push(reason) === 1 && command !== ''),
  });
  expect(await bash('echo rm ../x')).toBe('exit 0\nrm ../x\n');
  expect(await bash('rm ../x')).toBe(
    'refused: The engineer denied this command (deletes outside the worktree). Do not retry it.',
  );
  expect(await bash('git push')).toMatch(/^refused: Not run: Kelvo never pushes/);
  expect(asked).toHaveLength(2);
  expect(steps().map(({ type }) => type)).toEqual(['approval', 'command', 'approval', 'command']);

  await codingTools.dispose();
  await expect(start({ sandboxExec: '/no/such/sandbox' })).rejects.toThrow(/^Commands have worked/);
  repository = await newRepository();
  await start({ sandboxExec: '/no/such/sandbox' });
  expect(await bash('echo ran')).toMatch(/^refused: Not run: Kelvo's shell sandbox/);
  expect(steps()).toMatchObject([{ exitCode: 126, sandboxDenied: true }]);
});

test('what git ignored stays out of commits and steps under another name, too', async () => {
  const { commit, write, git } = repository;
  const ignored = '.gitignore';
  await commit('ignored', {
    [ignored]: 'server/.npmrc\nserver/config/local.json\n',
    'server/a': '',
  });
  const secrets = { 'server/.npmrc': 'hunter1\n', 'server/config/local.json': 'hunter2\n' };
  await write({ ...secrets, 'server/b': 'b\n' });
  await start();
  await bash('git mv server api');
  await bash('echo hunter3 >> api/config/local.json; echo c > api/config/c');
  expect(await call('commit', { message: 'Renamed' })).toMatch(
    /^Committed \w+: Renamed\nNew files in it: api\/a, api\/b, api\/config\/c\.\nNot in it, .*: api\/\.npmrc, api\/config\/local\.json\.$/,
  );
  await codingTools.settled();
  expect(await git('show')).not.toContain('hunter');
  expect(JSON.stringify(codingTools.events)).not.toMatch(/"patch":[^}]*hunter/);
  // The next run knows it, too.
  await start();
  expect(await call('commit', { message: 'Again' })).toMatch(
    /^Nothing to commit.*\n.*: api\/\.npmrc/,
  );
  await bash('git add api/config/local.json');
  expect(await call('commit', { message: 'Needed' })).toContain(
    'New files in it: api/config/local.json.',
  );
});

test('no password gets into a commit or a step, also if its folder is renamed', async () => {
  const { commit, write, git } = repository;
  const files = { 'server/.env.test': 'PORT=1\n', 'server/.env.ci': 'PORT=2\n' };
  await commit('ignored', { '.gitignore': 'server/.env\n', '.env.example': 'KEY=\n', ...files });
  await write({ 'server/.env': 'hunter1\n' });
  await start();
  await bash('mv server api; echo CI=1 >> api/.env.ci; touch api/{1..25}');
  const edit = { path: 'api/.env', old_string: 'hunter1', new_string: 'hunter2' };
  expect(await call('edit_file', edit)).toBe('Edited api/.env.');
  expect(await call('write_file', { path: 'api/.envrc', content: 'hunter3' })).toMatch(/^Created/);
  await bash('git add api/.env.ci; cp .env.example .env');
  expect(await call('commit', { message: 'Renamed' })).toMatch(
    /^Committed \w+: Renamed\nNew files in it: api\/\.env\.ci, api\/\.env\.test, api\/1, .* and 7 more\.\nNot in it, because such files often hold passwords, .*: \.env, api\/\.env, api\/\.envrc\.$/,
  );
  await codingTools.settled();
  expect(await git('show')).not.toContain('hunter');
  expect(JSON.stringify(steps())).not.toContain('hunter');
  const names = steps().map((step) => (step.type === 'diff_block' ? step.file : step.type));
  expect(names.slice(0, 4)).toEqual(['command', 'api/.env.ci', 'api/.env.test', 'api/1']);
  // The others are only counted.
  expect(names.slice(20)).toEqual([
    'api/25',
    'and 9 more',
    'api/.env',
    'api/.envrc',
    'command',
    '.env',
    'commit',
  ]);
});

test('a merge counts as resolved only without its conflict markers', async () => {
  const { commit, git, write } = repository;
  await git('checkout', '-q', '-b', 'other');
  await commit('theirs', { 'src/a.ts': 'theirs\n' });
  await git('checkout', '-q', '-');
  await commit('ours', { 'src/a.ts': 'ours\n', 'guide.md': '<<<<<<< HEAD\n' });
  await start();
  await bash('git merge other');
  await expect(call('commit', { message: 'Merged' })).rejects.toThrow('markers: src/a.ts');
  await write({ 'src/a.ts': 'both\n', 'guide.md': '<<<<<<< HEAD\n=======\n' });
  expect(await call('commit', { message: 'Merged' })).toMatch(/^Committed \w+: Merged$/);
  // It may change no file.
  await bash('git merge --no-commit -s ours $(git commit-tree -p HEAD^ -m x HEAD^{tree})');
  expect(await call('commit', { message: 'Ours' })).toMatch(/^Committed \w+: Ours$/);
});

test('a commit on no branch says so, except during a rebase', async () => {
  const { git, write } = repository;
  await start();
  await git('checkout', '-q', '--detach');
  await write({ 'src/a.ts': 'one\n' });
  expect(await call('commit', { message: 'One' })).toMatch(/^Committed \w+ on no branch: One$/);
  await git('update-ref', 'REBASE_HEAD', 'HEAD');
  await write({ 'src/a.ts': 'two\n' });
  expect(await call('commit', { message: 'Two' })).toMatch(/^Committed \w+: Two$/);
});

test('a commit contains everything but the repositories inside, which it names', async () => {
  await start();
  await bash('git init -q app; echo y > app/y; git clone -q . "a copy"; echo z > z');
  expect(await call('commit', { message: 'z' })).toMatch(
    /^Committed \w+: z\nNew files in it: z\.\nNot in it.*: a copy, app\.$/,
  );
  expect(await repository.git('show', '--format=', '--name-only')).toBe('z\n');
});

test('a commit contains the newest text, also if somebody else uses git at that moment', async () => {
  const { folder, git } = repository;
  await start();
  // Within the same second, git can't tell these apart by their times.
  await writeFile(join(folder, 'x'), '1');
  await git('add', 'x');
  await writeFile(join(folder, 'x'), '2');
  await writeFile(join(folder, '.git/index.lock'), '');
  const committed = call('commit', { message: 'x' });
  await setTimeout(500);
  await rm(join(folder, '.git/index.lock'));
  expect(await committed).toMatch(/^Committed/);
  expect(await git('show', 'HEAD:x')).toBe('2');

  // Git's own advice would be to delete the lock.
  await writeFile(join(folder, 'x'), '3');
  await writeFile(join(folder, '.git/index.lock'), '');
  expect(await call('commit', { message: 'x' })).toMatch(/^refused: Not committed: the engineer /);
});

test('a file that has changed since the last step is only overwritten by whoever knows that', async () => {
  await start();
  const path = 'src/a.ts';
  expect(await call('write_file', { path, content: 'mine' })).toBe('Wrote src/a.ts.');
  await codingTools.settled();
  // The system's clock for files is coarse.
  await setTimeout(20);
  await writeFile(join(repository.folder, path), 'the engineer’s');
  expect(await call('write_file', { path, content: 'mine' })).toMatch(/^refused: .*has changed/);
  expect(await call('read_file', { path })).toBe('the engineer’s');
  expect(await call('write_file', { path, content: 'both' })).toBe('Wrote src/a.ts.');

  await codingTools.settled();
  await setTimeout(20);
  // Neither file's own time says when it came here.
  const other = join(repository.folder, 'other');
  for (const time of [new Date(0), new Date(Date.now() + 3_600_000)]) {
    await writeFile(other, 'the engineer’s');
    await utimes(other, time, time);
    await rename(other, join(repository.folder, path));
    expect(await call('write_file', { path, content: 'mine' })).toMatch(/^refused: .*has changed/);
    expect(await call('write_file', { path, content: 'mine' })).toBe('Wrote src/a.ts.');
    await setTimeout(20);
  }
});

test('a file that the engineer hides from git can be edited', async () => {
  await repository.git('update-index', '--skip-worktree', 'src/a.ts');
  await start();
  const edit = { path: 'src/a.ts', old_string: 'one', new_string: 'local' };
  expect(await call('edit_file', edit)).toBe('Edited src/a.ts.');
});

test('a commit contains what is committed in a submodule, and names those with more', async () => {
  const library = await newTestRepository();
  await library.commit('first', { a: '1' });
  const add = ['submodule', 'add', '-q', library.folder, 'lib'];
  await repository.git('-c', 'protocol.file.allow=always', ...add);
  await repository.commit('with a submodule');
  await start();
  await bash('git -c protocol.file.allow=always submodule --quiet update --init');
  await bash('cd lib; echo 2 > a; git -c user.name=x -c user.email=x commit -qam second');
  expect(await call('commit', { message: 'Second' })).toMatch(/^Committed \w+: Second$/);
  await bash('echo 3 > lib/a');
  expect(await call('commit', { message: 'Third' })).toMatch(/^Nothing .*\nNot in it.*: lib\.$/);
});

test('lookups are recorded with what they looked for and whether they found it', async () => {
  await start();
  const results: Record<string, () => ReturnType<KelvoTool['execute']>> = {
    found: () => Promise.resolve({ content: [{ type: 'text', text: 'QPX-7' }] }),
    nothing: () => Promise.resolve({ content: [{ type: 'text', text: '' }], resultCount: 0 }),
    broken: () => Promise.reject(new Error('offline')),
  };
  const tools = codingTools.recordLookups(
    Object.entries(results).map(([name, execute]) => ({
      name: `mcp__kelvo__${name}`,
      description: '',
      inputSchema: z.object({}),
      gated: false,
      execute,
    })),
  );
  await tools[0]?.execute({ limit: 3, query: 'x'.repeat(90) });
  await tools[1]?.execute({ limit: 3 });
  await expect(tools[2]?.execute({})).rejects.toThrow('offline');
  const lookup = { type: 'lookup' };
  expect(steps()).toEqual([
    { ...lookup, tool: 'found', query: `${'x'.repeat(80)}…`, ok: true, resultChars: 5 },
    { ...lookup, tool: 'nothing', query: '{"limit":3}', ok: true, empty: true, resultChars: 0 },
    { ...lookup, tool: 'broken', query: '', ok: false, resultChars: 0 },
  ]);
});

test('every tool’s description fits into a request', async () => {
  await start();
  expect(codingTools.tools.filter(({ description }) => description.length > 700)).toEqual([]);
  await expect(createCodingTools({ worktree: join(repository.folder, 'gone') })).rejects.toThrow(
    'gone',
  );
  await expect(call('read_file', { path: 'src' })).rejects.toThrow('Not a file');
});
