import type { Refusal } from '../../src/bridge/answers.ts';
import { BRIDGE_NAME } from '../../src/bridge/names.ts';
import type { PageApi } from '../../src/bridge/pageApi.ts';
import type { DESKTOP_BRIDGE } from '../../src/bridge/table.ts';
import { isRecord, textField } from '../../src/shared/input.ts';
import { inPlainWords } from './plainWords.ts';

/** The reply without its refusals. */
export type Fulfilled<Reply> = Exclude<Reply, { readonly ok: false }>;

/** What the program exposes to this page. */
export type DesktopBridge = PageApi<typeof DESKTOP_BRIDGE> & {
  readonly isDesktop: true;
  readonly platform: string;
  readonly appVersion: string;
};

/** Returns undefined if the page was opened in a normal browser. */
export function findBridge(): DesktopBridge | undefined {
  const api = (globalThis as Record<string, unknown>)[BRIDGE_NAME];
  return isRecord(api) && api['isDesktop'] === true ? (api as unknown as DesktopBridge) : undefined;
}

/**
 * The program has no handler for the operation, because it is older than this page or failed to start.
 */
export class NotAvailable extends Error {
  override name = 'NotAvailable';
}

/** The program's refusal, in its own words. */
export class Refused extends Error {
  /** Why a model didn't answer, if that is the reason. */
  readonly failure: Pick<Refusal, 'errorClass' | 'provider'>;
  constructor(reason: string, failure: Refused['failure']) {
    super(reason);
    this.failure = failure;
  }
}

/** Returns the program's reply. Throws if the operation is missing, refused or fails. */
export async function call<Reply>(request: Promise<Reply>): Promise<Fulfilled<Reply>> {
  let reply: Reply;
  try {
    reply = await request;
  } catch (error) {
    const text = error instanceof Error ? error.message : String(error);
    if (/No handler registered/i.test(text)) throw new NotAvailable('Not available yet');
    const reason = text.replace(/^Error invoking remote method '[^']*': (Error: )?/, '');
    throw new Error(inPlainWords(reason), { cause: error });
  }
  if (isRecord(reply) && reply['ok'] === false) {
    const reason = textField(reply, 'error');
    if (reason?.endsWith('not available') === true) throw new NotAvailable('Not available yet');
    const { errorClass, provider } = reply as unknown as Refusal;
    throw new Refused(inPlainWords(reason ?? 'Kelvo couldn’t do that.'), { errorClass, provider });
  }
  return reply as Fulfilled<Reply>;
}
