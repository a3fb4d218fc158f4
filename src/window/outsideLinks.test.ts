import { expect, test, vi } from 'vitest';

import { openOrOfferAddress } from './outsideLinks.ts';

test('the address of a link that nothing opens can be copied, however long it is', async () => {
  const url = `https://meet.example/${'a'.repeat(5000)}`;
  const copyText = vi.fn(async () => undefined);
  let answer = (_answer: { response: number }): void => undefined;
  const showMessageBox = vi.fn(
    () => new Promise<{ response: number }>((resolve) => (answer = resolve)),
  );
  const open = openOrOfferAddress(
    {
      openExternal: () => Promise.reject(new Error('no browser')),
      copyText,
      dialog: { showMessageBox, showErrorBox: vi.fn(), showOpenDialog: vi.fn() },
    },
    () => undefined,
  );
  // Nobody has answered yet.
  await expect(open(url)).rejects.toThrow('no browser');
  expect(showMessageBox).toHaveBeenCalledWith(
    undefined,
    expect.objectContaining({ detail: expect.stringContaining(url.slice(0, 500)) }),
  );
  answer({ response: 0 });
  await vi.waitFor(() => expect(copyText).toHaveBeenCalledWith(url));
});
