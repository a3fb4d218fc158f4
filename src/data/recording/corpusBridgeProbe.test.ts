/*
 * Runs the probe against a fake page that gives a fixed answer, and checks the returned state and
 * the error output.
 */
import { expect, test, vi } from 'vitest';

import { probeCorpusBridge } from './corpusBridgeProbe.ts';

test.each([
  ['object', true, 'EXPOSED', undefined],
  ['undefined', false, 'ABSENT', undefined],
  ['undefined', true, 'ABSENT', 'DISAGREES with main: renderer ABSENT, main expects EXPOSED.'],
  ['object', false, 'EXPOSED', 'DISAGREES with main: renderer EXPOSED, main expects WITHHELD.'],
  [
    new Error('closed'),
    true,
    'UNKNOWN',
    'could not ask the renderer (main expects EXPOSED): closed',
  ],
])(
  'reports a page that answers %s if %s is expected',
  async (answer, expected, state, complaint) => {
    const error = vi.fn<(line: string) => void>();
    const page = {
      executeJavaScript: async () => {
        // Throwing inside the async function rejects its promise, which takes the probe into its
        // catch branch.
        if (answer instanceof Error) throw answer;
        return answer;
      },
    };
    expect(await probeCorpusBridge(page, { expected, log: () => undefined, error })).toBe(state);
    // Comparing the whole list proves that agreement reports no error, and that any other outcome
    // reports exactly one.
    expect(error.mock.calls.flat()).toEqual(
      complaint === undefined ? [] : [expect.stringContaining(complaint)],
    );
  },
);
