import { randomBytes, randomUUID } from 'node:crypto';

import { asRecord, isRecord, textField, type UnknownRecord } from '../../../src/shared/input.ts';
import { customTokenFor } from '../../services/databaseSignIn.ts';
import { type Account, SAMPLE_ACCOUNTS } from '../accounts.ts';
import { type ApiReply, type ApiRequest, badRequest, NO_SUCH_ROUTE } from '../api.ts';
import { type CodingRows, createCodingRows } from './codingRows.ts';
import { createMailbox, type Mailbox, type MailboxRow } from './mailbox.ts';
import type { PhoneRecords } from './phoneRecords.ts';
import { createRealtimeDatabase, type RealtimeDatabase } from './realtimeDatabase.ts';

/** What the back end does for paired phones, and for the programs with which they are paired. */
export interface PhoneSide {
  readonly mailbox: Mailbox;
  readonly coding: CodingRows;
  readonly database: RealtimeDatabase;
  /** If false, nothing rings when a phone sends something, as if the ring were lost. */
  rings: boolean;
  /** Returns the bundle that the phone shows, which is the newest. */
  bundleOf(userId: string): UnknownRecord | undefined;
  newPairingCode(account: Account): string;
  /** Returns whether a phone was paired with the code. */
  isCodeUsed(account: Account, code: string): boolean;
  /** Handles the routes of a signed-in program. Returns undefined for any other. */
  answerProgram(account: Account, route: string, body: unknown): ApiReply | undefined;
  /** Handles the routes of the phone's page, below `/api/phone/`. */
  answerPhone(request: ApiRequest): ApiReply;
}

/** A question as the phone's page shows it. */
export interface ShownQuestion {
  readonly id: string;
  readonly question: string;
  /** ISO 8601. */
  readonly at: string;
  readonly state: MailboxRow['state'];
  readonly statusNote: string;
  /** Empty until the answer arrives. */
  readonly answerMarkdown: string;
  readonly freshnessNote: string;
  /** ISO 8601. Empty if there is no answer. */
  readonly answeredAt: string;
}

/** Without letters and digits that people confuse. */
const CODE_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const CODE_LIFETIME_MS = 10 * 60_000;
/** After this long without a report, the program is asleep, has ended, or serves another account. */
const SILENCE_MS = 20_000;

export function createPhoneSide(records: PhoneRecords, getDatabaseUrl: () => string): PhoneSide {
  const { phones, bundles } = records;
  const codes = new Map<string, { account: Account; until: number; isUsed: boolean }>();
  const database = createRealtimeDatabase();
  const ring = (userId: string): void => {
    if (side.rings) database.ring(userId);
  };
  const mailbox = createMailbox(records.mailbox, ring);
  const coding = createCodingRows(records.coding, ring);

  /** Ends the browser's earlier pairing. */
  const pair = (body: unknown, earlier = ''): ApiReply => {
    const code =
      textField(body, 'pairingCode')
        ?.toUpperCase()
        .replace(/[^A-Z0-9]/g, '') ?? '';
    const known = codes.get(code);
    if (!known || known.isUsed || known.until < Date.now()) {
      return { status: 404, json: { error: 'This code is wrong or has expired.' } };
    }
    known.isUsed = true;
    const token = `phone-${randomUUID()}`;
    phones.delete(earlier);
    phones.set(token, known.account.id);
    return { status: 200, json: { token } };
  };

  const publish = ({ id }: Account, body: unknown): ApiReply => {
    const { assemblyUserId, briefDate, payload } = asRecord(body);
    if (assemblyUserId !== undefined && assemblyUserId !== id) {
      return { status: 403, json: { error: "Another user's bundle" } };
    }
    if (typeof briefDate !== 'string' || !isRecord(payload)) return badRequest('No bundle');
    const newest = textField(bundles.get(id), 'briefDate') ?? '';
    if (briefDate >= newest) bundles.set(id, payload);
    return { status: 200, json: { ok: true } };
  };

  const ask = ({ id }: Account, body: unknown): ApiReply => {
    if (!isRecord(body) || !textField(body, 'id') || !textField(body, 'question')) {
      return badRequest('No question');
    }
    mailbox.put(id, 'question', body);
    return { status: 200, json: {} };
  };

  const side: PhoneSide = {
    mailbox,
    coding,
    database,
    rings: true,
    bundleOf: (userId) => bundles.get(userId),
    newPairingCode(account) {
      const code = Array.from(
        randomBytes(10),
        (byte) => CODE_ALPHABET[byte % CODE_ALPHABET.length],
      ).join('');
      codes.set(code, { account, until: Date.now() + CODE_LIFETIME_MS, isUsed: false });
      return code;
    },
    isCodeUsed(account, code) {
      const known = codes.get(code);
      return known?.account === account && known.isUsed;
    },
    answerProgram(account, route, body) {
      if (route === 'POST /api/mobile/bundles') return publish(account, body);
      if (route !== 'POST /api/mobile/rtdb/token') {
        const { id } = account;
        return mailbox.answer(id, route, body) ?? coding.answerProgram(id, route, body);
      }
      const grant = {
        customToken: customTokenFor(account.id),
        uid: account.id,
        databaseUrl: getDatabaseUrl(),
        refreshAfterSeconds: 1800,
      };
      return { status: 200, json: grant };
    },
    answerPhone({ method, path, token, body }) {
      const route = `${method} ${path}`;
      if (route === 'POST /api/phone/pair') return pair(body, token);
      const userId = phones.get(token ?? '');
      const account = SAMPLE_ACCOUNTS.find(({ id }) => id === userId);
      if (!account) return { status: 401, json: { error: 'Pair the phone first' } };
      switch (route) {
        case 'POST /api/phone/unpair':
          phones.delete(token ?? '');
          return { status: 200, json: {} };
        case 'GET /api/phone/bundle':
          return {
            status: 200,
            json: { name: account.name, bundle: bundles.get(account.id) ?? null },
          };
        case 'GET /api/phone/questions':
          return { status: 200, json: { questions: shownQuestions(mailbox.rowsOf(account.id)) } };
        case 'POST /api/phone/questions':
          return ask(account, body);
        default:
          return coding.answerPhone(account.id, route, body) ?? NO_SUCH_ROUTE;
      }
    },
  };
  return side;
}

/**
 * While the program answers one of the questions, it reports every few seconds. If it has gone silent,
 * all of them are waiting for it again.
 */
function shownQuestions(rows: readonly MailboxRow[]): ShownQuestion[] {
  const isSilent = rows.every(({ heardAt = 0 }) => Date.now() - heardAt > SILENCE_MS);
  return rows.flatMap(({ kind, payload, state, statusNote = '', answer }) => {
    if (kind !== 'question') return [];
    return [
      {
        id: textField(payload, 'id') ?? '',
        question: textField(payload, 'question') ?? '',
        at: textField(payload, 'at') ?? '',
        state: state === 'running' && isSilent ? 'queued' : state,
        statusNote,
        answerMarkdown: textField(answer, 'answerMarkdown') ?? '',
        freshnessNote: textField(answer, 'freshnessNote') ?? '',
        answeredAt: textField(answer, 'answeredAt') ?? '',
      },
    ];
  });
}
