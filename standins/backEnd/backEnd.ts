import { appendFile, mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import {
  asRecord,
  isRecord,
  parseJson,
  recordsOf,
  textField,
  type UnknownRecord,
} from '../../src/shared/input.ts';
import { type Account, SAMPLE_ACCOUNTS } from './accounts.ts';
import { type ApiReply, type ApiRequest, badRequest, NO_SUCH_ROUTE } from './api.ts';
import { loadPhoneRecords } from './phone/phoneRecords.ts';
import { createPhoneSide, type PhoneSide } from './phone/phoneSide.ts';
import { SAMPLE_CONFIG_BUNDLE } from './sampleConfigBundle.ts';
import { SAMPLE_PROJECT_MEMORY } from './sampleProjectMemory.ts';

interface AppPolicy {
  minSupportedVersion: string;
  downloadUrl: string;
}

/** A record as the program sent it, stored under the user of the token that came with it. */
interface ReceivedRecord {
  readonly userId: string;
  readonly record: UnknownRecord;
}

/** What the web app's back end knows. Tests and developers can read and change it. */
export interface BackEnd {
  readonly accounts: readonly Account[];
  /** Returns the records stored under a user, in the order in which they first arrived. */
  recordsOf(userId: string): readonly UnknownRecord[];
  /**
   * Returns the telemetry events stored under a user since the start, in the order in which they first
   * arrived.
   */
  telemetryOf(userId: string): readonly UnknownRecord[];
  /** Which users allow others to read their questions. */
  readonly questionConsents: Map<string, boolean>;
  /** Every request in order, by method and path. */
  readonly requests: readonly string[];
  policy: AppPolicy;
  /** The configuration bundle that is served, or undefined while the program's own is the newest. */
  bundle: UnknownRecord | undefined;
  /** The project memory of each user, as stored by the web app. */
  projectMemory: Map<string, unknown>;
  readonly phone: PhoneSide;
  /** Whether its answer about a token names the user. */
  namesUsers: boolean;
  /** Returns true for records and telemetry events that should be rejected. */
  refuses: (record: UnknownRecord) => boolean;
  answer(request: ApiRequest): Promise<ApiReply>;
}

const MAX_SYNC_RECORDS = 50;

/**
 * `recordsFile` keeps the received records across restarts, and a file next to it what phones have
 * stored. `getDatabaseUrl` returns the address of the realtime database.
 */
export async function createBackEnd(options: {
  recordsFile?: string | undefined;
  getDatabaseUrl: () => string;
}): Promise<BackEnd> {
  const records = new Map<string, Map<string, UnknownRecord>>();
  const telemetryEvents = new Map<string, Map<string, UnknownRecord>>();
  const requests: string[] = [];

  const file = (received: ReceivedRecord): boolean => {
    const id = textField(received.record, 'id');
    if (!id) return false;
    const ofUser = records.get(received.userId) ?? new Map<string, UnknownRecord>();
    records.set(received.userId, ofUser);
    if (ofUser.has(id)) return false;
    ofUser.set(id, received.record);
    return true;
  };

  if (options.recordsFile) {
    await mkdir(dirname(options.recordsFile), { recursive: true });
    for (const received of await readReceived(options.recordsFile)) file(received);
  }
  const phoneRecords = await loadPhoneRecords(
    options.recordsFile && join(dirname(options.recordsFile), 'phones.json'),
  );

  const sync = async (account: Account, body: unknown): Promise<ApiReply> => {
    const sent = asRecord(body)['records'];
    if (!Array.isArray(sent) || sent.length === 0 || sent.length > MAX_SYNC_RECORDS) {
      return badRequest(`1 to ${MAX_SYNC_RECORDS} records are expected`);
    }
    const accepted = sent
      .filter(isRecord)
      .filter((record) => textField(record, 'id') && !backEnd.refuses(record));
    const fresh = accepted
      .map((record) => ({ userId: account.id, record }))
      .filter((received) => file(received));
    if (options.recordsFile && fresh.length > 0) {
      // The line break comes first, so that a line cut short by a crash doesn't damage the next one.
      const lines = fresh.map((received) => `\n${JSON.stringify(received)}`).join('');
      await appendFile(options.recordsFile, lines, { mode: 0o600 });
    }
    return { status: 200, json: { acceptedIds: accepted.map((record) => record['id']) } };
  };

  const configBundle = (query: URLSearchParams): ApiReply => {
    const { bundle } = backEnd;
    if (!bundle || bundle['version'] === query.get('since')) return { status: 304 };
    return { status: 200, json: bundle };
  };

  const telemetry = (account: Account, body: unknown): ApiReply => {
    const events = recordsOf(asRecord(body)['events']);
    const accepted = events.filter(
      (event) => textField(event, 'eventId') && !backEnd.refuses(event),
    );
    const ofUser = telemetryEvents.get(account.id) ?? new Map<string, UnknownRecord>();
    telemetryEvents.set(account.id, ofUser);
    for (const event of accepted) {
      ofUser.set(JSON.stringify([event['deviceId'], event['eventId']]), event);
    }
    const acceptedIds = accepted.map((event) => event['eventId']);
    return { status: 200, json: { acceptedIds, rejected: events.length - accepted.length } };
  };

  const phone = createPhoneSide(phoneRecords, options.getDatabaseUrl);
  const keepPhones = async (method: string, reply: ApiReply): Promise<ApiReply> => {
    if (method !== 'GET') await phoneRecords.save();
    return reply;
  };

  const backEnd: BackEnd = {
    accounts: SAMPLE_ACCOUNTS,
    recordsOf: (userId) => [...(records.get(userId)?.values() ?? [])],
    telemetryOf: (userId) => [...(telemetryEvents.get(userId)?.values() ?? [])],
    // Nobody has agreed before they are asked.
    questionConsents: new Map(SAMPLE_ACCOUNTS.map(({ id }) => [id, false])),
    requests,
    policy: { minSupportedVersion: '0.0.0', downloadUrl: 'https://kelvo.example/download' },
    bundle: SAMPLE_CONFIG_BUNDLE,
    projectMemory: new Map(
      SAMPLE_ACCOUNTS.map((account) => [account.id, { sections: SAMPLE_PROJECT_MEMORY }]),
    ),
    phone,
    namesUsers: true,
    refuses: () => false,
    async answer(request) {
      const { method, path, query, token, body } = request;
      const route = `${method} ${path}`;
      requests.push(route);
      if (route === 'GET /api/desktop/app-policy') return { status: 200, json: backEnd.policy };

      if (path.startsWith('/api/phone/')) return keepPhones(method, phone.answerPhone(request));

      const account = SAMPLE_ACCOUNTS.find((each) => isTokenOf(each, token));
      if (!account) return { status: 401, json: { error: 'Sign in first' } };
      switch (route) {
        case 'GET /api/desktop/validate':
          return { status: 200, json: validation(account, backEnd) };
        case 'GET /api/desktop/config-bundle':
          return configBundle(query);
        case 'GET /api/desktop/project-memory':
          return { status: 200, json: backEnd.projectMemory.get(account.id) ?? { sections: {} } };
        case 'POST /api/desktop/memory/sync':
          return sync(account, body);
        case 'POST /api/desktop/telemetry':
          return telemetry(account, body);
        case 'GET /api/web/question-consent':
          return { status: 200, json: { optedIn: backEnd.questionConsents.get(account.id) } };
        case 'POST /api/web/question-consent':
          backEnd.questionConsents.set(account.id, asRecord(body)['optedIn'] === true);
          return { status: 200, json: {} };
        case 'POST /api/web/pairing-code':
          return { status: 200, json: { pairingCode: phone.newPairingCode(account) } };
        case 'POST /api/web/used-code': {
          const code = textField(body, 'pairingCode') ?? '';
          return { status: 200, json: { isUsed: phone.isCodeUsed(account, code) } };
        }
        default:
          return keepPhones(method, phone.answerProgram(account, route, body) ?? NO_SUCH_ROUTE);
      }
    },
  };
  return backEnd;
}

/** A renewed token is the account's own token with something appended. */
function isTokenOf({ token }: Account, bearer: string | undefined): boolean {
  return bearer === token || bearer?.startsWith(`${token}.`) === true;
}

function validation(
  { id, name, email, userRole, tosAcceptedVersion }: Account,
  { namesUsers, questionConsents }: BackEnd,
): unknown {
  return {
    valid: true,
    user: { ...(namesUsers ? { id } : {}), name, email },
    userRole,
    tosAcceptedVersion,
    telemetryQuestionsOptIn: questionConsents.get(id),
  };
}

async function readReceived(path: string): Promise<ReceivedRecord[]> {
  const text = await readFile(path, 'utf8').catch(() => '');
  return text.split('\n').flatMap((line) => {
    const received = parseJson(line);
    const userId = textField(received, 'userId');
    const record = asRecord(received)['record'];
    return userId && isRecord(record) ? [{ userId, record }] : [];
  });
}
