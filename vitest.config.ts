import { defineConfig } from 'vitest/config';

const tests = ['src/**/*.test.ts', 'standins/**/*.test.ts', 'scripts/**/*.test.ts'];
const ownModuleTests = ['**/*.own.test.ts'];
const common = { environment: 'node', testTimeout: 20_000, hookTimeout: 30_000 } as const;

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
