import { expect, test } from 'vitest';

import type { ModelFailure } from '../../../src/agent/asr/window/outageLog.ts';
import { SAMPLE_ACCOUNTS } from '../accounts.ts';
import type { DesktopBridge } from './bridge.ts';
import type { UnwrittenWindows } from './capture/unwrittenWindows.ts';
import { createScribe } from './scribe.ts';
import type { Transcripts } from './transcripts.ts';

/** Three windows wait since an earlier run of the program; the model fails at the first one. */
async function tryRest(failure: ModelFailure | undefined) {
  const asked: number[] = [];
  const written: number[] = [];
  let waiting: [number, string] | undefined;
  const window = (_id: string, { windowStartMs }: { windowStartMs: number }) => {
    asked.push(windowStartMs);
    // Only the first window fails, so the later ones show whether the scribe went on. The reply is
    // still `ok`; the failure is told beside it.
    const modelFailure = windowStartMs === 1000 ? failure : undefined;
    return Promise.resolve({ ok: true, utterances: [], ...(modelFailure ? { modelFailure } : {}) });
  };
  const scribe = createScribe({
    session: {
      bridge: { liveAsr: { window } } as unknown as DesktopBridge,
      account: SAMPLE_ACCOUNTS[0]!,
    },
    transcripts: { get: () => undefined, save: () => undefined } as unknown as Transcripts,
    unwritten: {
      list: () => Promise.resolve(new Map([['meeting', [1000, 2000, 3000]]])),
      read: (_id: string, startMs: number) =>
        Promise.resolve({ startMs, samples: new Int16Array(2) }),
      // Runs the write at once and keeps no record, so the list of waiting windows is the scribe's
      // own affair.
      finish: (_id: string, _startMs: number, write: () => Promise<unknown>) => write(),
    } as unknown as UnwrittenWindows,
    surfacedTitles: () => [],
    // A try that brought no part isn't counted as written.
    onTried: (_meeting, startMs, part) => part && written.push(startMs),
    onKept: () => undefined,
    // Overwritten at each call: only the last count and reason are compared.
    onWaiting: (...told) => (waiting = told),
  });
  await scribe.writeRest();
  return { asked, written, waiting };
}

test('windows in which nobody spoke are written down', async () => {
  expect(await tryRest(undefined)).toMatchObject({ written: [1000, 2000, 3000], waiting: [0, ''] });
});

test('a window that the model refuses keeps no other waiting, an outage keeps them all', async () => {
  // After `ERROR` at 1000 the scribe goes on to 2000 and 3000, and one window waits.
  expect(await tryRest('ERROR')).toEqual({
    asked: [1000, 2000, 3000],
    written: [2000, 3000],
    waiting: [1, expect.stringContaining('no answer')],
  });
  // After `NETWORK` at 1000 it asks no further, and all three wait.
  expect(await tryRest('NETWORK')).toEqual({
    asked: [1000],
    written: [],
    waiting: [3, expect.stringContaining('reached')],
  });
});
