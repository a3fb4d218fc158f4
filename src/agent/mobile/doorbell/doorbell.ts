import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { clampTimerMs } from '../../../shared/env.ts';
import { asRecord, textField } from '../../../shared/input.ts';
import type { TelemetrySink } from '../../../shared/telemetry.ts';
import { QUESTION_CONSUMER_INTERVAL_MS } from '../questions/questionConsumer.ts';
import type { RelayClient } from '../relay/relayClient.ts';
import type { RtdbAccess, RtdbConnector, RtdbSession } from './rtdbConnector.ts';

interface DoorbellDeps {
  readonly relay: RelayClient;
  readonly account: Pick<SignedInAccount, 'current'>;
  /** From the web configuration. */
  readonly apiKey: string;
  readonly connector: RtdbConnector;
  /** Something may be waiting at the relay. May be called when nothing is. */
  readonly onDoorbell: () => void;
  readonly telemetry?: TelemetrySink | undefined;
  /** At least 0 and less than 1. */
  readonly random?: () => number;
}

type ConnectOutcome = { readonly ok: true } | { readonly ok: false; readonly errorCode: string };

/**
 * Notices immediately when the phone has put something into the mailbox. A ring says nothing more than
 * that, so rings that arrive twice, late or never do no harm: a slow poll backs them up.
 */
export interface Doorbell {
  /** Replaces the current session, if there is one. From then on it reconnects automatically. */
  connectNow(): Promise<ConnectOutcome>;
  /** After sleep, a dead connection can look alive for minutes. */
  forceReconnect(): Promise<void>;
  stop(): void;
}

const RTDB_TOKEN_PATH = '/api/mobile/rtdb/token';
const RTDB_BACKOFF_BASE_MS = 1000;
/**
 * The poll replaces a doorbell that has no connection, so it must run at least as often as this
 * retries.
 */
const RTDB_BACKOFF_MAX_MS = QUESTION_CONSUMER_INTERVAL_MS;
const USUAL_REFRESH_SECONDS = 1800;

interface Grant extends Omit<RtdbAccess, 'apiKey'> {
  readonly refreshAfterSeconds: number;
}

export function createRtdbDoorbell(deps: DoorbellDeps): Doorbell {
  const { relay, account, apiKey, connector, telemetry, random = Math.random } = deps;
  let isRunning = false;
  let session: RtdbSession | undefined;
  let failures = 0;
  let reconnect: NodeJS.Timeout | undefined;
  let refresh: NodeJS.Timeout | undefined;
  /** Increases with each attempt and each end. Only the newest attempt may hold a session. */
  let generation = 0;

  const ring = (): void => {
    try {
      deps.onDoorbell();
    } catch {
      // Listeners handle their own failures.
    }
  };
  const report = (outcome: ConnectOutcome): ConnectOutcome => {
    void telemetry?.emit({ kind: 'mobile_rtdb_connect', ...outcome });
    return outcome;
  };

  function later(): void {
    failures += 1;
    if (!isRunning || reconnect) return;
    const delay = Math.min(RTDB_BACKOFF_BASE_MS * 2 ** (failures - 1), RTDB_BACKOFF_MAX_MS);
    // The jitter keeps all desktops from reconnecting at the same moment after an outage.
    const jitter = Math.floor(random() * RTDB_BACKOFF_BASE_MS);
    reconnect = setTimeout(() => {
      reconnect = undefined;
      void connect();
    }, delay + jitter).unref();
  }

  const failed = (errorCode: string): ConnectOutcome => {
    later();
    return report({ ok: false, errorCode });
  };

  async function connect(): Promise<ConnectOutcome> {
    const userId = account.current()?.userId;
    const reply = userId === undefined ? undefined : await relay.post(userId, RTDB_TOKEN_PATH);
    // Without a sign-in there is no traffic, and the next sign-in connects. A late grant for the
    // previous account must not replace the new one's doorbell.
    const isMoot = !reply || account.current()?.userId !== userId;
    if (isMoot || (!reply.ok && reply.errorCode === 'NO_TOKEN')) {
      return { ok: false, errorCode: 'NO_TOKEN' };
    }
    if (!reply.ok) return failed(reply.errorCode);
    const grant = readGrant(reply.json);
    if (typeof grant === 'string') return failed(grant);

    generation += 1;
    const attempt = generation;
    const opened = await connector.connect({ ...grant, apiKey }).catch(() => undefined);
    if (!isRunning || attempt !== generation) {
      void opened?.close();
      return { ok: false, errorCode: 'CONNECT_FAILED' };
    }
    if (!opened) return failed('CONNECT_FAILED');

    void session?.close();
    session = opened;
    failures = 0;
    opened.onDoorbell(ring);
    opened.onConnectionLost(() => {
      if (attempt !== generation) return;
      void opened.close();
      session = undefined;
      later();
    });
    // For anything sent while nobody was listening, because the session's first value doesn't count as
    // a ring.
    ring();
    clearTimeout(refresh);
    refresh = setTimeout(
      () => void forceReconnect(),
      clampTimerMs(grant.refreshAfterSeconds * 1000),
    ).unref();
    return report({ ok: true });
  }

  async function end(): Promise<void> {
    generation += 1;
    clearTimeout(reconnect);
    reconnect = undefined;
    const ended = session;
    session = undefined;
    await ended?.close();
  }

  async function forceReconnect(): Promise<void> {
    await end();
    if (!isRunning) return;
    failures = 0;
    await connect();
  }

  return {
    async connectNow() {
      isRunning = true;
      return await connect();
    },
    forceReconnect,
    stop() {
      isRunning = false;
      clearTimeout(refresh);
      void end();
    },
  };
}

/** Returns the relay's grant, or a code for what is wrong with it. */
function readGrant(reply: unknown): Grant | string {
  const customToken = textField(reply, 'customToken');
  const uid = textField(reply, 'uid');
  const databaseUrl = textField(reply, 'databaseUrl');
  // Anything other than a single key would name another node of the database.
  if (!customToken || !uid || /[/.#$[\]]/.test(uid)) return 'BAD_TOKEN_BODY';
  if (!databaseUrl) return 'NO_DATABASE_URL';
  const { refreshAfterSeconds: after } = asRecord(reply);
  const refreshAfterSeconds =
    typeof after === 'number' && after > 0 ? after : USUAL_REFRESH_SECONDS;
  return { customToken, uid, databaseUrl, refreshAfterSeconds };
}
