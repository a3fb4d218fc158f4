import { readdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';

import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

import { PLAIN_WASM } from './scripts/nodeSwitches.ts';

const tests = ['src', 'web', 'standins', 'scripts'].map((folder) => `${folder}/**/*.test.ts`);
const ownModuleTests = ['**/*.own.test.ts'];
const PROXIES = [
  'http_proxy',
  'https_proxy',
  'all_proxy',
  'npm_config_proxy',
  'npm_config_https_proxy',
];
const common = {
  environment: 'node',
  setupFiles: ['scripts/patientTests.ts', 'scripts/tidyTests.ts'],
  // A process with fewer threads starts others faster.
  execArgv: ['--v8-pool-size=1', PLAIN_WASM],
  env: {
    // Tests read what programs print, whatever language the machine speaks.
    LC_ALL: process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8',
    LANGUAGE: 'en',
    // No proxy knows the tests' servers.
    ...Object.fromEntries(
      PROXIES.flatMap((name) => [name, name.toUpperCase()]).map((name) => [name, '']),
    ),
    // Google's client warns if there is a key under both of its names.
    GEMINI_API_KEY: '',
  },
};

const testsIn = (folder: string) =>
  readdirSync(join(import.meta.dirname, folder)).filter((name) => name.endsWith('.test.ts'));

const filesIn = (...folders: string[]) =>
  folders.flatMap((folder) =>
    testsIn(folder).map((name) => join(import.meta.dirname, folder, name)),
  );

/** Tests that start git hundreds of times. */
const gitTests = [
  ...filesIn(
    ...['', '/git', '/run', '/sandbox', '/sessions', '/tools'].map(
      (folder) => `src/agent/codingAgent${folder}`,
    ),
    'standins/sandbox',
  ),
  join(import.meta.dirname, 'src/devTools/commands/runCodingAgentEval.test.ts'),
];

/** Tests that start browsers and whole programs, which take many processes each. */
const journeys = filesIn(
  'src/agent/codingAgent/page',
  'src/devTools/commands',
  'src/shell/chromium',
  'src/startup',
  'standins/browser',
  'standins/services',
  'web',
);

/**
 * Puts the tests of git first, because a worker grows with each file, and the larger a process is, the
 * longer its starts take. Deals the journeys out evenly among the rest, so that few of them run at a time.
 */
class SpreadStarts extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // Many tests keep the machine busy, and mustn't fail because of that. A few find a mistake sooner.
    const isBusy = files.length > availableParallelism() || Boolean(process.env['CI']);
    this.ctx.provide('patienceMs', isBusy ? 120_000 : 8_000);
    const sorted = await super.sort(files);
    // A worker keeps its modules until the next file belongs to another project.
    const projects = new Set(sorted.map(({ project }) => project));
    return [...projects].flatMap((project) => {
      const all = sorted.filter((file) => file.project === project);
      const first = all.filter(({ moduleId }) => gitTests.includes(moduleId));
      const later = all.filter((file) => !first.includes(file));
      const long = later.filter(({ moduleId }) => journeys.includes(moduleId));
      const others = later.filter((file) => !long.includes(file));
      if (long.length === 0) return [...first, ...others];
      const isDealtTo = (pile: number) => (_: unknown, index: number) =>
        index % long.length === pile;
      const rest = long.flatMap((file, pile) => [file, ...others.filter(isDealtTo(pile))]);
      return [...first, ...rest];
    });
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: SpreadStarts },
    globalSetup: 'scripts/testBuilds.ts',
    // Most tests start other programs, which need the other cores.
    maxWorkers: '60%',
    // Tests bundle the window's page themselves, so no import shows that they depend on it.
    watchTriggerPatterns: [
      {
        pattern: /\/(?:web\/page|src\/ui)\/.+(?<!\.test\.ts)$/,
        testsToRun: () => testsIn('web').map((name) => `web/${name}`),
      },
      {
        pattern: /\/src\/(?:agent\/codingAgent\/page|ui)\/.+(?<!\.test\.ts)$/,
        testsToRun: () => ['src/agent/codingAgent/page/codingPage.test.ts'],
      },
    ],
    projects: [
      // One module graph for all files of a worker: several times faster than a fresh one each.
      {
        test: {
          ...common,
          name: 'shared',
          include: tests,
          exclude: [...ownModuleTests, 'node_modules/**'],
          isolate: false,
        },
      },
      // Files that change the working folder, the time zone, a module or what it remembers.
      { test: { ...common, name: 'own', include: ownModuleTests, exclude: ['node_modules/**'] } },
    ],
  },
});
