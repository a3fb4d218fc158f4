import { join } from 'node:path';

import type { StreamCConsentStore } from '../../core/telemetry/consentStore.ts';
import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import { interactionsDir } from '../../data/recording/corpusRoot.ts';
import type { FetchFn } from '../../shared/http.ts';
import { askedAt, createCollector } from './collector.ts';
import { createQuestionOwner } from './questionOwner.ts';
import { createSpool } from './spool.ts';
import { createUplinkTransport } from './transport.ts';
import { createUploader, type UploadTrace } from './uploader.ts';

/**
 * Deliberately not a setting: the environment of a released build may reduce what is sent, but never
 * turn it on.
 */
export const UPLINK_ENABLED: boolean = true;

export interface TelemetryUplink {
  drainNow(): Promise<UploadTrace>;
  /** Waiting events are sent after the next start. */
  stop(): void;
}

interface TelemetryUplinkOptions {
  readonly userDataDir: string;
  readonly webAppUrl: string;
  readonly account: SignedInAccount;
  readonly appVersion: string;
  readonly consent: Pick<StreamCConsentStore, 'allowed' | 'onAnswer'>;
  readonly refreshConsent: () => Promise<unknown>;
  readonly enabled?: boolean;
  readonly interactionsFolder?: string;
  readonly intervalMs?: number;
  readonly fetchFn?: FetchFn;
  readonly now?: () => number;
}

/** Regularly sends events to the back end. Sends questions only while the engineer allows it. */
export function startTelemetryUplink(options: TelemetryUplinkOptions): TelemetryUplink | undefined {
  if (!(options.enabled ?? UPLINK_ENABLED)) return undefined;
  const { userDataDir, webAppUrl, account, consent, refreshConsent, fetchFn, now } = options;
  const folder = join(userDataDir, 'telemetry');
  const spool = createSpool(join(folder, 'uplink'));
  const owner = createQuestionOwner({ spool, account, now });
  consent.onAnswer(owner.consentAnswered);
  const mayUploadQuestion = (askedAtMs: number) => consent.allowed() && owner.hasAsked(askedAtMs);
  const uploader = createUploader({
    spool,
    collector: createCollector({
      spool,
      eventFile: join(folder, 'events.ndjson'),
      interactionsFolder: options.interactionsFolder ?? interactionsDir(),
      appVersion: options.appVersion,
      mayUploadQuestion,
    }),
    transport: createUplinkTransport({ webAppUrl, getToken: account.getToken, fetchFn }),
    beforeDrain: refreshConsent,
    // Checks again, because the engineer may have changed their mind since it was collected.
    asAllowed: (event) =>
      'questionText' in event && !mayUploadQuestion(askedAt(event))
        ? { ...event, questionText: undefined }
        : event,
    now,
  });
  const end = uploader.start(options.intervalMs);
  return {
    drainNow: uploader.drain,
    stop() {
      end();
      spool.close();
    },
  };
}
