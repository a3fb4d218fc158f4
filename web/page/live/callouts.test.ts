/*
 * Checks when askForCallouts closes a window early, with fake probes and a fake clock. cutsOf runs
 * the probes and counts the cuts, while each test supplies the replies.
 */
import { expect, onTestFinished, test, vi } from 'vitest';

import { SAMPLE_ACCOUNTS } from '../../../standins/backEnd/accounts.ts';
import type { DesktopBridge } from '../bridge.ts';
import { askForCallouts } from './callouts.ts';

const CALLED = { ok: true, calledOut: true };
const UNHEARD = { ok: false, calledOut: false };

/** Probes a meeting nine times, and returns how often its window was closed early. */
async function cutsOf(calloutProbe: () => Promise<unknown>, recentSamples = () => 2) {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const cut = vi.fn();
  askForCallouts(
    {
      bridge: { liveAsr: { calloutProbe } } as unknown as DesktopBridge,
      account: SAMPLE_ACCOUNTS[0]!,
    },
    { cut, recent: () => new Int16Array(recentSamples()) },
    { id: 'm', startedAt: 0, parts: [] },
    new AbortController().signal,
  );
  // Each step is as long as the interval between probes, so it starts exactly one. The async
  // variant lets the reply be handled before the next step.
  for (let probe = 0; probe < 9; probe += 1) await vi.advanceTimersByTimeAsync(8000);
  return cut.mock.calls.length;
}

test('a failed probe is followed by the next one, which has no audio while nobody may listen', async () => {
  const calloutProbe = vi
    .fn()
    .mockRejectedValueOnce(new Error('No handler registered'))
    .mockResolvedValueOnce(UNHEARD)
    .mockResolvedValueOnce(CALLED)
    .mockResolvedValueOnce({ ...UNHEARD, mayListen: false })
    .mockResolvedValueOnce({ ...UNHEARD, mayListen: false })
    .mockResolvedValue(UNHEARD);
  expect(await cutsOf(calloutProbe)).toBe(1);
  const hasAudio = calloutProbe.mock.calls.map(([, audio]) => audio !== '');
  // The fourth reply forbids listening, so probes five and six carry no audio. The sixth reply
  // doesn't repeat that, so audio returns with the seventh.
  expect(hasAudio).toEqual([true, true, true, true, false, false, true, true, true]);
});

test('a late answer doesn’t cut the window after the one with the question', async () => {
  let samples = 20;
  // Each time, a window ends while the model listens.
  const calloutProbe = async () => {
    samples -= 1;
    return CALLED;
  };
  // The first probe starts with 20 samples and finds 19 afterwards. Fewer than before means a new
  // window, so its calledOut is ignored.
  expect(await cutsOf(calloutProbe, () => samples)).toBe(0);
});
