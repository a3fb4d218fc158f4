import { readdirSync } from 'node:fs';

import { defineConfig } from 'vitest/config';

const tests = ['src/**/*.test.ts', 'standins/**/*.test.ts', 'scripts/**/*.test.ts'];
const ownModuleTests = ['**/*.own.test.ts'];
// A test that starts Chromium takes a second or two, and many times that on a busy machine.
const common = {
  environment: 'node',
  testTimeout: 60_000,
  hookTimeout: 60_000,
  setupFiles: ['scripts/patientTests.ts'],
};

const testsIn = (folder: string) => readdirSync(folder).filter((name) => name.endsWith('.test.ts'));

export default defineConfig({
  test: {
    // Tests bundle the window's page themselves, so no import tells that they need it.
    watchTriggerPatterns: [
      {
        pattern: /\/standins\/web\/page\/.+(?<!\.test\.ts)$/,
        testsToRun: () => testsIn('standins/web').map((name) => `standins/web/${name}`),
      },
      {
        pattern: /\/codingAgent\/page\/.+$/,
        testsToRun: () => ['standins/codingPage/codingPage.test.ts'],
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
      // Files that change the environment, the working folder or a module.
      { test: { ...common, name: 'own', include: ownModuleTests, exclude: ['node_modules/**'] } },
    ],
  },
});
