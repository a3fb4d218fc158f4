import { EventEmitter } from 'node:events';

import jsqr from 'jsqr';
import sharp from 'sharp';
import { describe, expect, test, vi } from 'vitest';

import { createTestRouter } from '../bridge/testRouter.ts';
import { createSecureKeyStore } from '../data/secureStore/keyStore.ts';
import { createProviderSettings } from '../data/secureStore/providerSettings.ts';
import type { ShellWindow } from '../shell/types.ts';
import { registerMobilePairingIpc } from './pairingChannels.ts';
import { renderPairingQrSvg } from './pairingQrPage.ts';
import { createPairingQrWindowController } from './pairingQrWindow.ts';

/** A window without a screen. Its page loads when the test says so. */
class FakeWindow extends EventEmitter {
  readonly webContents = Object.assign(new EventEmitter(), {
    getURL: () => 'https://app.test/settings?tab=phone',
    setWindowOpenHandler: () => undefined,
  });
  url = '';
  finishLoad: (error?: Error) => void = () => undefined;
  state: 'hidden' | 'shown' | 'closed' = 'hidden';
  isProtected = false;

  loadURL(url: string): Promise<void> {
    this.url = url;
    return new Promise((resolve, reject) => {
      this.finishLoad = (error) => (error ? reject(error) : resolve());
    });
  }
  show(): void {
    this.state = 'shown';
  }
  close(): void {
    this.state = 'closed';
    this.emit('closed');
  }
  isDestroyed(): boolean {
    return this.state === 'closed';
  }
  setContentProtection(enable: boolean): void {
    this.isProtected = enable;
  }
}

const CODE = 'ABCDEFGH23';

/** The parts of the program that pairing needs, and the requests of its page. */
async function startPairing(
  options: {
    keys?: Record<string, string>;
    env?: Record<string, string>;
    relayUrl?: string;
    ttlMs?: number;
  } = {},
) {
  const { keys = { google: ' AIza-secret ' }, env = {}, relayUrl = 'https://app.test//' } = options;
  const plainText = {
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text),
    decryptString: (bytes: Buffer) => bytes.toString(),
  };
  const sealed = Object.entries(keys).map(([slot, key]) => [slot, btoa(key)]);
  const keyStore = await createSecureKeyStore(plainText, {
    load: async () => Object.fromEntries(sealed),
    save: async () => undefined,
  });
  const providerSettings = await createProviderSettings({
    load: async () => null,
    save: async () => undefined,
  });
  const main = new FakeWindow();
  const opened: FakeWindow[] = [];
  const presenter = createPairingQrWindowController(
    () => {
      opened.push(new FakeWindow());
      return opened.at(-1) as unknown as ShellWindow;
    },
    () => main as unknown as ShellWindow,
    options.ttlMs,
  );
  const router = createTestRouter();
  const onShown = vi.fn();
  const display = { relayUrl, renderQrSvg: renderPairingQrSvg, presenter, onShown };
  registerMobilePairingIpc(router, env, providerSettings, keyStore, display);

  const showQr = (input: unknown = { pairingCode: CODE }) =>
    router.request('mobile-pairing:show-qr', input);
  return {
    router,
    presenter,
    main,
    opened,
    showQr,
    onShown,
    /** Requests a code, and returns its window once the page is loading. */
    async beginQr(input?: unknown) {
      const before = opened.length;
      const reply = showQr(input);
      await vi.waitFor(() => expect(opened).toHaveLength(before + 1), { interval: 1 });
      return { reply, window: opened.at(-1) as FakeWindow };
    },
  };
}

/** Returns what a phone reads from the page in the size in which it is shown. */
async function scan(pageUrl: string): Promise<unknown> {
  const html = Buffer.from(pageUrl.split(',')[1] ?? '', 'base64').toString();
  const svg = /src="data:image\/svg\+xml;base64,([^"]+)"/.exec(html)?.[1] ?? '';
  const { data, info } = await sharp(Buffer.from(svg, 'base64'))
    .resize(256, 256)
    .extend({ top: 40, bottom: 40, left: 42, right: 42, background: 'white' })
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const code = jsqr.default(new Uint8ClampedArray(data), info.width, info.height);
  return JSON.parse(Buffer.from(code?.binaryData ?? []).toString());
}

describe('what the phone reads', () => {
  test('the relay, the code and the key, while the page learns only the provider', async () => {
    const { router, beginQr, onShown } = await startPairing();
    expect(await router.request('mobile-pairing:info')).toEqual({
      ok: true,
      provider: 'google',
      displayName: null,
    });
    const { reply, window } = await beginQr();
    expect(window).toMatchObject({ state: 'hidden', isProtected: true });
    window.finishLoad();
    expect(onShown).not.toHaveBeenCalled();
    expect(await reply).toEqual({ ok: true, provider: 'google' });
    expect(onShown).toHaveBeenCalledOnce();
    expect(window.state).toBe('shown');
    expect(JSON.stringify(await scan(window.url))).toBe(
      `{"v":1,"relayUrl":"https://app.test","pairingCode":"${CODE}","byokKey":"AIza-secret","provider":"google","displayName":"KELVO user"}`,
    );
  });

  test('the longest name with the longest kind of key', async () => {
    const byokKey = `sk-ant-api03-${'aB3_'.repeat(24)}`;
    const env = { KELVO_PROVIDER: 'anthropic' };
    const { beginQr } = await startPairing({ keys: { claude: byokKey }, env });
    const displayName = `Zoë ${'n'.repeat(195)}`;
    const { window } = await beginQr({ pairingCode: CODE, displayName: `${displayName} ` });
    expect(await scan(window.url)).toMatchObject({ byokKey, provider: 'anthropic', displayName });
  });
});

test.each<[string, unknown[]]>([
  [
    'Invalid pairing request',
    [null, [CODE], CODE, { pairingCode: CODE, relayUrl: 'https://evil.test' }],
  ],
  [
    'Invalid pairing code',
    ['ABCDEFG', 'A'.repeat(33), ` ${CODE}`, `${CODE}\n`, 'ABCDEFGO', 'ABCDEFG1', 'abcdefgh'].map(
      (pairingCode) => ({ pairingCode }),
    ),
  ],
  [
    'Invalid display name',
    ['n'.repeat(201), 'a\u007f', 'a\tb', 7].map((displayName) => ({
      pairingCode: CODE,
      displayName,
    })),
  ],
  [
    'No API key is configured for the active provider (google) — add one in Settings first.',
    [{ pairingCode: 'A'.repeat(32) }, { pairingCode: CODE, displayName: null }],
  ],
])('is refused without a key: %s', async (error, inputs) => {
  const { showQr, opened } = await startPairing({ keys: {} });
  for (const input of inputs)
    expect(await showQr(input), String(input)).toEqual({ ok: false, error });
  expect(opened).toEqual([]);
});

test('a provider without a key has nothing to pair', async () => {
  const { router, showQr } = await startPairing({ env: { KELVO_PROVIDER: 'local' } });
  const error =
    'The active provider (local) is local-only and holds no API key to pair — switch to a BYOK provider in Settings first.';
  expect(await router.request('mobile-pairing:info')).toEqual({ ok: false, error });
  expect(await showQr()).toEqual({ ok: false, error });
});

describe('a code that can’t be shown', () => {
  const failure = { ok: false, error: 'Could not show the pairing QR code' };

  test('its hidden window does not stay behind with the key', async () => {
    const { beginQr, presenter, main } = await startPairing();
    const { reply, window } = await beginQr();
    window.finishLoad(new Error(`ERR_FAILED loading '${window.url}'`));
    expect(await reply).toEqual(failure);
    expect(window.state).toBe('closed');
    expect(presenter.isOpen()).toBe(false);
    expect(main.listenerCount('closed')).toBe(0);
  });

  test('the page learns that the disk is full', async () => {
    const { reply, window } = await (await startPairing()).beginQr();
    window.finishLoad(new Error('ENOSPC: no space left on device, write'));
    expect(await reply).toEqual({ ok: false, error: expect.stringContaining('disk is full') });
  });

  test('no main window, or no relay that a phone can reach', async () => {
    const { main, showQr } = await startPairing();
    main.close();
    expect(await showQr()).toEqual(failure);
    expect(await (await startPairing({ relayUrl: 'file:///relay' })).showQr()).toEqual(failure);
  });
});

test('a newer code replaces one that is still loading, which never appears', async () => {
  const { beginQr } = await startPairing();
  const first = await beginQr();
  const second = await beginQr();
  first.window.finishLoad();
  second.window.finishLoad();
  await Promise.all([first.reply, second.reply]);
  expect([first.window.state, second.window.state]).toEqual(['closed', 'shown']);
});

describe('a shown code', () => {
  const page = 'https://app.test/settings';
  type Program = Awaited<ReturnType<typeof startPairing>>;
  const navigate =
    (navigation: object) =>
    ({ main }: Program) =>
      main.webContents.emit('did-start-navigation', navigation);

  test.each<[string, 'closed' | 'shown', (program: Program) => unknown]>([
    ['a reload of the main window', 'closed', navigate({ url: page, isMainFrame: true })],
    [
      'a navigation within the page',
      'closed',
      navigate({ url: 'https://app.test/', isSameDocument: true }),
    ],
    ['another query', 'shown', navigate({ url: `${page}?tab=keys#top`, isSameDocument: true })],
    ['a load in a subframe', 'shown', navigate({ url: 'https://x.test/', isMainFrame: false })],
    ['the end of the main window', 'closed', ({ main }) => main.close()],
    [
      'a request from the page',
      'closed',
      ({ router }) => router.request('mobile-pairing:close-qr'),
    ],
    ['a click on its close button', 'closed', ({ opened }) => opened[0]?.close()],
  ])('after %s is %s', async (_name, state, act) => {
    const program = await startPairing();
    const { reply, window } = await program.beginQr();
    window.finishLoad();
    await reply;
    await act(program);
    expect(window.state).toBe(state);
    expect(program.presenter.isOpen()).toBe(state === 'shown');
    const listeners = program.main.webContents.listenerCount('did-start-navigation');
    expect(listeners).toBe(state === 'shown' ? 1 : 0);
  });

  test('closes when its time is over', async () => {
    const { beginQr } = await startPairing({ ttlMs: 20 });
    const { reply, window } = await beginQr();
    window.finishLoad();
    await reply;
    await vi.waitFor(() => expect(window.state).toBe('closed'));
  });
});
