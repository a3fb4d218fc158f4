/*
 * Holds a native messaging port to the host program and carries out the requests that arrive on
 * it. `connect` opens the port and says hello, `answer` looks up the requested operation, and
 * `send` returns the outcome under the request's `id`. When the port closes, the open run ends too
 * and `connect` is scheduled again.
 */
import { errorText } from '../../../src/shared/errors.ts';
import { asRecord, textField, type UnknownRecord } from '../../../src/shared/input.ts';
import { chrome, type Port } from './chrome.ts';
import { askForSite } from './consent.ts';
import { createRunWindow, type RunRequest } from './runWindow.ts';

const HOST = 'com.kelvo.browse';
/** Doubles while the host ends immediately, which happens if Kelvo was moved or removed. */
const RETRY_MS = 2_000;
/**
 * The browser stops a worker that has done nothing for half a minute, and then nothing would try again.
 */
const MAX_RETRY_MS = 20_000;

let port: Port | undefined;
/**
 * Reads `port` at each call, so `runs` keeps working after a reconnect. Between two connections
 * the message is dropped, not queued.
 */
const send = (message: UnknownRecord): void => port?.postMessage(message);
const runs = createRunWindow(send);

const OPERATIONS: Readonly<Record<string, (request: UnknownRecord) => Promise<unknown>>> = {
  async listTabs() {
    const tabs = await chrome.tabs.query({});
    return {
      tabs: tabs
        .map((tab) => ({ url: tab.url ?? '', title: tab.title ?? '', kelvo: runs.isOfRuns(tab) }))
        .filter(({ url, kelvo }) => kelvo || url.startsWith('https:')),
    };
  },
  openRun: (request) => runs.openRun(request as unknown as RunRequest),
  cdp: (request) =>
    runs.relay(
      textField(request, 'runId') ?? '',
      textField(request, 'method') ?? '',
      asRecord(request['params']),
    ),
  async askSite(request) {
    const host = textField(request, 'host') ?? '';
    const decision = await askForSite(host);
    // Both 'once' and 'always' add the host to this run's list. If the run has ended meanwhile,
    // `allow` throws and the reply is an error instead of a decision.
    if (decision !== 'deny') runs.allow(textField(request, 'runId') ?? '', host);
    return { decision };
  },
  closeRun: (request) => runs.closeRun(textField(request, 'runId') ?? ''),
};

async function answer(message: unknown): Promise<void> {
  const request = asRecord(message);
  const { id, op } = request;
  // Comes before the check of `id` and `op`, because an event needs neither.
  if (request['event'] === 'desktopGone') await runs.closeRun();
  if (typeof id !== 'number' || typeof op !== 'string') return;
  try {
    // Without `hasOwn`, an `op` such as 'toString' would find a function inherited from
    // `Object.prototype`.
    const operation = Object.hasOwn(OPERATIONS, op) ? OPERATIONS[op] : undefined;
    if (!operation) throw new Error(`unknown operation ${op}`);
    send({ id, ok: true, result: await operation(request) });
  } catch (error) {
    send({ id, ok: false, error: errorText(error) });
  }
}

let retryMs = RETRY_MS;

function connect(): void {
  const startedAt = Date.now();
  port = chrome.runtime.connectNative(HOST);
  port.onMessage.addListener((message) => void answer(message));
  port.onDisconnect.addListener(() => {
    port = undefined;
    void runs.closeRun();
    // Repeated quick failures wait 2, 4, 8, 16 and then 20 seconds. A connection that lasted over
    // 20 seconds starts again at 2.
    if (Date.now() - startedAt > MAX_RETRY_MS) retryMs = RETRY_MS;
    setTimeout(connect, retryMs);
    retryMs = Math.min(retryMs * 2, MAX_RETRY_MS);
  });
  const { version } = chrome.runtime.getManifest();
  send({ event: 'hello', extensionId: chrome.runtime.id, version });
}
connect();
