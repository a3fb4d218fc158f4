import type { ChannelReplies, PushedPayloads, RequestChannel, Requests } from './contract.ts';
import type { ChoiceMember, MessageMember, RequestMember, SubscriptionMember } from './members.ts';

/**
 * The API that a page gets from a table: one function per member, which returns the channel's reply.
 */
export type PageApi<Member> =
  Member extends SubscriptionMember<infer Channel>
    ? (callback: (payload: PushedOn<Channel>) => void) => () => void
    : Member extends MessageMember<string, infer Args>
      ? (...args: Args) => void
      : Member extends RequestMember<infer Channel extends RequestChannel, infer Args>
        ? (...args: Args) => Promise<ChannelReplies[Channel]>
        : Member extends ChoiceMember<
              infer With extends RequestChannel,
              infer Without extends RequestChannel
            >
          ? (
              ...args: Partial<Parameters<Requests[With]>>
            ) => Promise<ChannelReplies[With | Without]>
          : { readonly [Name in keyof Member]: PageApi<Member[Name]> };

type PushedOn<Channel extends string> = Channel extends keyof PushedPayloads
  ? PushedPayloads[Channel]
  : unknown;
