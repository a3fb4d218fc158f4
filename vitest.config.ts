import { defineConfig } from 'vitest/config';

const tests = ['src/**/*.test.ts', 'standins/**/*.test.ts', 'scripts/**/*.test.ts'];
const ownModuleTests = ['**/*.own.test.ts'];
// A test that starts Chromium takes a second or two, and many times that on a busy machine.
const common = { environment: 'node', testTimeout: 60_000, hookTimeout: 60_000 } as const;

export default defineConfig({
  test: {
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
