import type {
  ChoiceMember,
  MessageMember,
  RequestMember,
  SubscriptionMember,
} from '../../../src/bridge/members.ts';
import { BRIDGE_NAME } from '../../../src/bridge/names.ts';
import type { ChannelReplies, PushedPayloads } from '../../../src/bridge/replies.ts';
import type { DESKTOP_BRIDGE } from '../../../src/bridge/table.ts';
import { isRecord, textField } from '../../../src/shared/input.ts';

type Lent<Member> =
  Member extends SubscriptionMember<infer Channel>
    ? (callback: (payload: PushedOn<Channel>) => void) => () => void
    : Member extends MessageMember
      ? (...args: unknown[]) => void
      : Member extends RequestMember<infer Channel>
        ? (...args: unknown[]) => Promise<ReplyOn<Channel>>
        : Member extends ChoiceMember<infer With, infer Without>
          ? (...args: unknown[]) => Promise<ReplyOn<With | Without>>
          : { readonly [Name in keyof Member]: Lent<Member[Name]> };

type ReplyOn<Channel extends string> = Channel extends keyof ChannelReplies
  ? ChannelReplies[Channel]
  : unknown;

type PushedOn<Channel extends string> = Channel extends keyof PushedPayloads
  ? PushedPayloads[Channel]
  : unknown;

/** The reply without its refusals. */
export type Fulfilled<Reply> = Exclude<Reply, { readonly ok: false }>;

/** What the program lends this page. */
export type DesktopBridge = Lent<typeof DESKTOP_BRIDGE> & {
  readonly isDesktop: true;
  readonly platform: string;
  readonly appVersion: string;
};

/** None when the page was opened in an ordinary browser. */
export function findBridge(): DesktopBridge | undefined {
  const lent = (globalThis as Record<string, unknown>)[BRIDGE_NAME];
  return isRecord(lent) && lent['isDesktop'] === true
    ? (lent as unknown as DesktopBridge)
    : undefined;
}

/** The program has no handler for the operation: it is older than this page, or failed to start. */
export class NotAvailable extends Error {
  override name = 'NotAvailable';
}

/** The program's reply. An operation that it lacks, refuses or fails throws. */
export async function call<Reply>(request: Promise<Reply>): Promise<Fulfilled<Reply>> {
  let reply: Reply;
  try {
    reply = await request;
  } catch (error) {
    const text = error instanceof Error ? error.message : String(error);
    if (/No handler registered/i.test(text)) throw new NotAvailable('Not available yet');
    throw new Error(text.replace(/^Error invoking remote method '[^']*': (Error: )?/, ''), {
      cause: error,
    });
  }
  if (isRecord(reply) && reply['ok'] === false) {
    // Some reasons name the operation where a person would look for the program.
    const reason = textField(reply, 'error')?.replace(/^[a-z-]+:[a-z-]+(?= )/, 'Kelvo');
    if (reason?.endsWith('not available') === true) throw new NotAvailable('Not available yet');
    throw new Error(reason ?? 'Kelvo could not do that.');
  }
  return reply as Fulfilled<Reply>;
}
