/*
 * Opens the coding page in a launched browser with 5,000 steps already listed, then pushes 50 more
 * one at a time and reports the mean task time that each of them cost. The session is first placed
 * in the program's views and announced with a `sessions` push, and the later steps arrive as
 * `session` pushes. The browser and the folder are released even when a wait fails.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { openCodingPage } from '../../src/agent/codingAgent/page/testCodingPage.ts';
import type { CodingStepEvent } from '../../src/agent/codingAgent/record/codingStep.ts';
import { codingSession } from '../../src/agent/codingAgent/sessions/testSessions.ts';
import { launchBrowser } from '../../src/shell/chromium/browser.ts';
import { runInPage } from '../../src/shell/chromium/testInPage.ts';
import type { Report } from '../report.ts';

const SHOWN = 5000;
const MORE = 50;

/** What one more step costs on a page that already shows thousands: script, layout and painting. */
export async function benchPage(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-'));
  const page = await openCodingPage(
    folder,
    '?ref=s1',
    (shown) => runInPage(shown, 60_000),
    launchBrowser,
  );
  try {
    page.program.views.push({
      record: codingSession({ ref: 's1', state: 'running' }),
      running: true,
      stopping: false,
      question: null,
      permission: null,
      queued: [],
      events: Array.from({ length: SHOWN }, (_, index) => stepAt(index + 1)),
    });
    page.push({ type: 'sessions' });
    const isShown = (count: number) =>
      page.until(`document.querySelectorAll('#steps > ol > li').length === ${count}`);
    await isShown(SHOWN);
    await page.browser.send('Performance.enable');
    // `TaskDuration` is a running total in seconds, so only the difference between two readings
    // means anything. A missing metric becomes NaN, which spoils the result visibly instead of
    // passing for zero.
    const worked = async () => {
      const { metrics } = await page.browser.send('Performance.getMetrics');
      return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN;
    };
    // A frame's callback runs before that frame is painted, so only the second one shows that the
    // step has been rendered. Without this wait, several steps could share one layout.
    const frames = `new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))`;
    await page.evaluate(frames);
    const before = await worked();
    for (let count = SHOWN + 1; count <= SHOWN + MORE; count += 1) {
      page.push({ type: 'session', ref: 's1', event: stepAt(count) });
      await page.evaluate(frames);
    }
    await isShown(SHOWN + MORE);
    report('page.5000', (((await worked()) - before) * 1000) / MORE, 'ms');
  } finally {
    await page.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/**
 * For example, step 5,001 is a message, 5,002 a command and 5,003 a diff.
 */
function stepAt(seq: number): CodingStepEvent {
  const at = '2026-05-04T08:00:00.000Z';
  switch (seq % 3) {
    case 0:
      return { type: 'message', text: `Now file ${seq}. `.repeat(20), seq, at };
    case 1:
      return { type: 'command', cmd: `npm test ${seq}`, exitCode: 0, outputHead: 'ok', seq, at };
    default: {
      const patch = '@@ -1,2 +1,2 @@\n-const a = 1;\n+const a = 2;\n const b = 3;';
      return { type: 'diff_block', file: `src/file${seq}.ts`, source: 'edit', patch, seq, at };
    }
  }
}
