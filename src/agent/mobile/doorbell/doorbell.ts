import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { clampTimerMs } from '../../../shared/env.ts';
import { asRecord, textField } from '../../../shared/input.ts';
import type { TelemetrySink } from '../../../shared/telemetry.ts';
import { QUESTION_CONSUMER_INTERVAL_MS } from '../questions/questionConsumer.ts';
import type { RelayClient } from '../relay/relayClient.ts';
import type { RtdbAccess, RtdbConnector, RtdbSession } from './rtdbConnector.ts';

export interface DoorbellDeps {
  readonly relay: RelayClient;
  readonly account: Pick<SignedInAccount, 'current'>;
  /** Of the web configuration. */
  readonly apiKey: string;
  readonly connector: RtdbConnector;
  /** Something may be waiting at the relay. Called too often rather than too seldom. */
  readonly onDoorbell: () => void;
  readonly telemetry?: TelemetrySink | undefined;
  /** From 0 to below 1. */
  readonly random?: () => number;
}

export type ConnectOutcome =
  | { readonly ok: true }
  | { readonly ok: false; readonly errorCode: string };

/**
 * Hears at once when the phone has put something into the mailbox. A ring says nothing more, so rings
 * that come twice, late or never do no harm: a slow poll stands behind them.
 */
export interface Doorbell {
  /** Takes the place of the session that is open, if there is one. From here on it reconnects itself. */
  connectNow(): Promise<ConnectOutcome>;
  /** After sleep a dead connection can look alive for minutes. */
  forceReconnect(): Promise<void>;
  stop(): void;
}

const RTDB_TOKEN_PATH = '/api/mobile/rtdb/token';
const RTDB_BACKOFF_BASE_MS = 1000;
/** The poll stands in for a doorbell that is away, so it comes at least as often as this tries again. */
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
  /** Moves on at each attempt and each end: only the newest attempt may hold a session. */
  let generation = 0;

  const ring = (): void => {
    try {
      deps.onDoorbell();
    } catch {
      // What is done at a ring sees to its own failures.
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
    // The jitter keeps all desktops from coming back in one moment after an outage.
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
    // Whoever isn't signed in makes no traffic: the next sign-in connects. After that, a late grant for
    // the last account would put its bell in the place of the new one's.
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
    // For what was put in while nobody listened: the session's first value is no ring.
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

/** What the relay grants, or the code of what is wrong with it. */
function readGrant(reply: unknown): Grant | string {
  const customToken = textField(reply, 'customToken');
  const uid = textField(reply, 'uid');
  const databaseUrl = textField(reply, 'databaseUrl');
  // Anything but a single key would name another node of the database.
  if (!customToken || !uid || /[/.#$[\]]/.test(uid)) return 'BAD_TOKEN_BODY';
  if (!databaseUrl) return 'NO_DATABASE_URL';
  const { refreshAfterSeconds: after } = asRecord(reply);
  const refreshAfterSeconds =
    typeof after === 'number' && after > 0 ? after : USUAL_REFRESH_SECONDS;
  return { customToken, uid, databaseUrl, refreshAfterSeconds };
}
