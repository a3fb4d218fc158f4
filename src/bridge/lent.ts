import type { ChoiceMember, MessageMember, RequestMember, SubscriptionMember } from './members.ts';
import type { ChannelReplies, PushedPayloads } from './replies.ts';

/** What a page gets of a table: a function for each member, which gives the channel's reply. */
export type Lent<Member> =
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
