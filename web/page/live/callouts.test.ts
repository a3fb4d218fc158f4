import { expect, onTestFinished, test, vi } from 'vitest';

import { SAMPLE_ACCOUNTS } from '../../../standins/backEnd/accounts.ts';
import type { DesktopBridge } from '../bridge.ts';
import { askForCallouts } from './callouts.ts';

test('a failed probe is followed by the next one, until nobody may listen', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const unheard = { ok: false, calledOut: false };
  const calloutProbe = vi
    .fn()
    .mockRejectedValueOnce(new Error('No handler registered'))
    .mockResolvedValueOnce(unheard)
    .mockResolvedValueOnce({ ok: true, calledOut: true })
    .mockResolvedValue({ ...unheard, mayListen: false });
  const cut = vi.fn();
  askForCallouts(
    {
      bridge: { liveAsr: { calloutProbe } } as unknown as DesktopBridge,
      account: SAMPLE_ACCOUNTS[0]!,
    },
    { cut, recent: () => new Int16Array(2) },
    { id: 'm', startedAt: 0, parts: [] },
    new AbortController().signal,
  );
  for (let probe = 0; probe < 9; probe += 1) await vi.advanceTimersByTimeAsync(8000);
  expect(calloutProbe).toHaveBeenCalledTimes(4);
  expect(cut).toHaveBeenCalledTimes(1);
});
