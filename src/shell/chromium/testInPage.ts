import { inject, onTestFailed } from 'vitest';

import type { ShellPage } from '../types.ts';

/** Runs code in a page. If the test fails, it prints the errors that the page reported. */
export function testInPage(page: ShellPage) {
  const errors = new Set<string>();
  page.on('console-message', ({ level, message, sourceId, lineNumber }) => {
    if (level === 'error') errors.add(`${message} (${sourceId}:${lineNumber})`);
  });
  onTestFailed(() => {
    if (errors.size > 0) console.error(`The page reported:\n${[...errors].join('\n')}`);
  });
  return runInPage(page, inject('patienceMs'));
}

/** Runs code in a page, also outside of a test. */
export function runInPage(page: ShellPage, patienceMs: number) {
  const evaluate = (code: string) => page.executeJavaScript(code, true);
  return {
    evaluate,
    /** Waits until the expression is true in the page. */
    until: (condition: string) =>
      evaluate(`new Promise((done, fail) => {
        const isOver = AbortSignal.timeout(${patienceMs});
        const look = () => {
          if (${condition}) done();
          else if (isOver.aborted) fail(new Error('It never came true: ' + ${JSON.stringify(condition)}));
          else setTimeout(look, 10);
        };
        look();
      })`),
  };
}
