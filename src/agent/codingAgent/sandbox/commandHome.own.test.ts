/** Commands in the kinds of home folder that engineers have. */
import { chmod, mkdir, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import {
  HAS_SANDBOX,
  newTestHome,
  TEST_SANDBOX,
} from '../../../../standins/sandbox/testSandbox.ts';
import { resultText } from '../../../core/tools/toolTypes.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { createCodingTools } from '../tools/codingTools.ts';
import { searchedFiles } from './commandHome.ts';

const homeBefore = process.env['HOME'];
afterEach(() => {
  process.env['HOME'] = homeBefore;
});

const WORKTREE = 'Kelvo/coding/worktrees/shop/x';
let home: string;
let inSource: (...args: string[]) => Promise<string>;
const write = async (files: Readonly<Record<string, string>>) => {
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(home, name)), { recursive: true });
    await writeFile(join(home, name), content);
  }
};

beforeEach(async () => {
  home = newTestHome();
  const { folder, git, commit } = await newTestRepository();
  await commit('first', { 'a.txt': 'a\n' });
  const source = join(home, 'work/shop');
  await git('clone', '-q', folder, source);
  inSource = (...args) => git('-C', source, ...args);
  await inSource('remote', 'set-url', 'origin', 'https://git.example/shop.git');
  await inSource('config', 'commit.gpgSign', 'true');
  await inSource('worktree', 'add', '-q', '-b', 'kelvo/x', join(home, WORKTREE));
  process.env['HOME'] = home;
  await write({
    '.gitconfig': `
[user]
  name = Åse \\"Å\\" Berg
  email = aase@example.com
  password = SECRET
[includeIf "gitdir:~/work/"]
  path = ~/.gitconfig-work
[includeIf "hasconfig:remote.*.url:https://git.example/**"]
  path = ~/dotfiles/company
[core]
  excludesFile = ~/.ignored
[commit]
  gpgSign = true
[tag]
  gpgSign = true
[gpg]
  program = /no/such/program
[credential]
  helper = "!echo password=SECRET"
[url "https://SECRET@git.example/"]
  insteadOf = https://git.example/
[http "https://git.example/"]
  extraHeader = Authorization: SECRET
  proxy = me:SECRET@proxy.example:8080
[filter "own"]
  clean = openssl enc -aes-256-cbc -a -k SECRET
[tracker]
  token = SECRET
`,
    '.gitconfig-work': '[user]\nemail = aase@work.example\n',
    'dotfiles/company': '[i18n]\ncommitEncoding = UTF-8\n[diff "a.b"]\nbinary\n',
    'dotfiles/ignored': '*.mine\n',
    '.netrc': 'SECRET',
    '.npmrc': 'SECRET',
    '.m2/mvnd/registry/1.0/registry.bin': 'SECRET',
    '.m2/settings.xml': '<settings/>',
    '.yarnrc': 'SECRET',
    '.yarnrc.yml': 'SECRET',
    'package.json': '{ "name": "stray", "config": "SECRET" }',
  });
  for (const folder of ['.config', 'Library/Application Support']) {
    await write({
      [`${folder}/go/env`]:
        'GOROOT=/missing\nGOPRIVATE=git.example\nGOPROXY=https://SECRET@go.example',
    });
  }
  await symlink('dotfiles/ignored', join(home, '.ignored'));
});

async function startRun(shellPath?: string) {
  const { tools, dispose } = await createCodingTools({
    worktree: join(home, WORKTREE),
    sandboxExec: TEST_SANDBOX,
    shellPath,
  });
  const use = async (name: string, args: object) =>
    resultText(await tools.find((tool) => tool.name.endsWith(name))!.execute({ ...args }));
  return { bash: (command: string) => use('bash', { command }), use, dispose };
}

test.skipIf(!HAS_SANDBOX)(
  'commands commit as the engineer does there, without their keys',
  async () => {
    const { bash, use, dispose } = await startRun();
    const work = [
      'git switch -qc side; touch b.txt own.mine; git add -A; git commit -qm side',
      'git switch -q kelvo/x; git commit -q --allow-empty -m main; git merge -q --no-ff -m merged side',
      'git tag -am v1 v1; git rebase -q --no-ff HEAD~1',
      'git config i18n.commitEncoding; git config --type=bool diff.a.b.binary; git config commit.gpgSign',
    ];
    expect(await bash(work.join(' && '))).toBe('exit 0\nUTF-8\ntrue\nfalse\n');
    await write({ [`${WORKTREE}/c.txt`]: 'c\n' });
    expect(await use('commit', { message: 'c' })).toMatch(/^Committed/);
    await dispose();
    const log = await inSource('log', '--format=%an <%ae>', '--name-only', 'kelvo/x', '^main');
    expect(new Set(log.split('\n').filter(Boolean))).toEqual(
      new Set(['Åse "Å" Berg <aase@work.example>', 'c.txt', 'b.txt']),
    );
  },
);

test.skipIf(!HAS_SANDBOX)(
  'if git doesn’t know the engineer, commands commit as Kelvo',
  async () => {
    await write({ '.gitconfig': '[user]\nuseConfigOnly = true\n' });
    const { bash, dispose } = await startRun();
    const commit = 'git commit -q --allow-empty -m x; git log -1 --format=%an';
    expect(await bash(commit)).toBe('exit 0\nKelvo\n');
    await dispose();
  },
);

test.skipIf(!HAS_SANDBOX)('files with logins look as if they were not there', async () => {
  vi.stubEnv('JAVA_HOME', '/missing');
  const { bash, dispose } = await startRun();
  // As package managers do it. They fail at any other error.
  const lookUp = `
    const { dirname, join } = require('path'), { readFileSync } = require('fs');
    for (let folder = process.cwd(); folder !== '/'; folder = dirname(folder))
      for (const name of ['.netrc', '.npmrc', '.yarnrc', '.yarnrc.yml', 'package.json'])
        for (const path of [join(folder, name), join(require('os').homedir(), name)])
          try { console.log(path, String(readFileSync(path))) }
          catch (error) { if (error.code !== 'ENOENT') throw error }`;
  expect(await bash(`node -e "${lookUp}"`)).toBe('exit 0\n');
  expect(await bash(`git config --list; grep -r SECRET ~ ${home}`)).not.toContain('SECRET');
  expect(await bash('echo $JAVA_HOME $GOROOT $GOPRIVATE $GOPROXY')).toBe(
    'exit 0\ngit.example https://go.example\n',
  );
  // Java looks there, whatever `HOME` says.
  expect(await bash(`cat ${home}/.m2/settings.xml`)).toBe('exit 0\n<settings/>');
  await dispose();
});

test('no run starts while commands could read how the repository encrypts its files', async () => {
  await inSource('config', 'filter.crypt.clean', 'transcrypt clean %f');
  await inSource('config', 'filter.crypt.smudge', 'transcrypt smudge %f');
  await inSource('config', 'transcrypt.password', 'SECRET');
  await expect(startRun()).rejects.toThrow('the filter "crypt"');
});

test.skipIf(!HAS_SANDBOX)(
  'packages that the engineer adds or removes later are noticed',
  async () => {
    const packages = '.m2/repository/org';
    await write({ [`${packages}/old/1/a.jar`]: 'old', [`${packages}/kept/1/a.jar`]: 'kept' });
    await write({ [`${WORKTREE}/pom.xml`]: '<project/>' });
    const { bash, dispose } = await startRun();
    const list = 'cd ~/.m2/repository/org; cat */*/a.jar';
    expect(await bash(`${list}; mkdir own; echo own > own/a.jar`)).toBe('exit 0\nkeptold');
    await dispose();
    await rm(join(home, packages, 'old'), { recursive: true });
    await write({ [`${packages}/new/1/a.jar`]: 'new', [`${packages}/kept/2/a.jar`]: 'kept2' });
    const next = await startRun();
    const use = `${list} own/a.jar; echo x > old/1/a.jar`;
    expect(await next.bash(use)).toBe('exit 0\nkeptkept2newown\n');
    await next.dispose();
  },
);

test.skipIf(!HAS_SANDBOX)(
  'a tool that a version manager has chosen by a link is found',
  async () => {
    const installed = '.local/share/fnm/node-versions/v99/installation';
    await write({ [`${installed}/bin/node`]: '#!/bin/sh\necho v99' });
    await chmod(join(home, installed, 'bin/node'), 0o755);
    await symlink(join(home, installed), join(home, 'chosen'));
    const { bash, dispose } = await startRun(`${home}/chosen/bin:/usr/bin:/bin`);
    expect(await bash('node')).toBe('exit 0\nv99\n');
    await dispose();
  },
);

test.skipIf(!HAS_SANDBOX)(
  'the engineer’s tools are found wherever they are, and nothing next to them',
  async () => {
    await write({
      'conda/bin/python': '#!/bin/sh\ncd ${0%/*}/..; cat lib/version pyvenv.cfg ssl/cert.pem',
      'conda/lib/version': 'conda',
      'conda/pyvenv.cfg': ' home',
      'conda/ssl/cert.pem': ' authorities ',
      'conda/ssl/private/key.pem': 'SECRET',
      'conda/.condarc': 'SECRET',
      'sdk/bin/build': '#!/bin/sh\ncd ${0%/*}/..; cat boot/a.jar conf/security/policy src/fmt.go',
      'sdk/boot/a.jar': 'maven ',
      'sdk/conf/security/policy': 'java ',
      'sdk/conf/tomcat-users.xml': 'SECRET',
      'sdk/pkg/tool/compile': '',
      'sdk/src/fmt.go': 'go ',
      'java/8/jre/lib/rt.jar': 'java8 ',
      'go/bin/own': '',
      'go/pkg/tool/compile': '',
      'go/src/own/main.go': 'SECRET',
      'bin/own': '#!/bin/sh\necho own',
      'bin/.env': 'SECRET',
      'bin/corefx/cryptography/key.pfx': 'SECRET',
      'certificates/company.crt': 'company',
      'certificates/key': 'SECRET',
      'work/shop/notes': 'SECRET',
      'work/shop/lib/.env': 'SECRET',
      'work/shop/.venv/bin/pytest': '#!/bin/sh\ncat ${0%/*}/../lib/version',
      'work/shop/.venv/lib/version': 'pytest ',
      'work/shop/.venv/pyvenv.cfg': '',
    });
    for (const tool of [
      'conda/bin/python',
      'sdk/bin/build',
      'work/shop/.venv/bin/pytest',
      'bin/own',
    ]) {
      await chmod(join(home, tool), 0o755);
    }
    await symlink(home, join(home, 'here'));
    await symlink('java/8', join(home, 'chosen-java'));
    vi.stubEnv('JAVA_HOME', join(home, 'chosen-java'));
    const places = [
      'conda/bin',
      'sdk/bin',
      'go/bin',
      'bin',
      '',
      'here',
      '..',
      'work',
      'work/shop',
      'work/shop/bin',
      'work/shop/.venv/bin',
    ];
    const folders = places.map((path) => `${home}/${path}`);
    vi.stubEnv('SSL_CERT_FILE', join(home, 'certificates/company.crt'));
    const { bash, dispose } = await startRun([...folders, '/usr/bin', '/bin'].join(':'));
    const look = `python; build; pytest; cat $JAVA_HOME/jre/lib/rt.jar; own; cat $SSL_CERT_FILE; grep -rs SECRET ${home}; true`;
    expect(await bash(look)).toBe(
      'exit 0\nconda home authorities maven java go pytest java8 own\ncompany',
    );
    await dispose();
  },
);

test.skipIf(!HAS_SANDBOX)('Nx stores its files next to the packages that it builds', async () => {
  // Some versions take a relative path for one in another checkout.
  for (const [file, start] of [
    ['web/package.json', 'web'],
    ['nx.json', '/'],
  ] as const) {
    await write({ [`${WORKTREE}/${file}`]: '{}' });
    const { bash, dispose } = await startRun();
    const store = `(cd ${start}; mkdir -p "$NX_CACHE_DIRECTORY" "$NX_WORKSPACE_DATA_DIRECTORY")`;
    expect(await bash(`${store}; cd ${dirname(file)}; ls node_modules/.cache`)).toBe(
      'exit 0\nnx\nnx-data\n',
    );
    await dispose();
  }
});

test('on a Mac, files that tools open on their way up can be read if they hold no login', async () => {
  await write({
    '.yarnrc': 'lastUpdateCheck 1',
    '.yarnrc.yml': 'npmAuthToken: x',
    'package.json': '{}',
  });
  const names = async (platform: string) =>
    (await searchedFiles(home, platform)).map((path) => path.slice(home.length + 1)).toSorted();
  expect([await names('darwin'), await names('linux')]).toEqual([['.yarnrc', 'package.json'], []]);
});
