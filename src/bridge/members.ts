import type { MessageChannel, Messages, RequestChannel, Requests } from './contract.ts';

/**
 * The kinds of operation that the bridge offers a page. Each member names its channel and defines how
 * the page's arguments are sent.
 */

/** Turns the arguments that the page passes into what the channel sends. */
type Pack<Args extends unknown[], Sent = unknown[]> = (...args: Args) => Sent;

export interface RequestMember<Channel extends string = string, Args extends unknown[] = never[]> {
  readonly kind: 'request';
  readonly channel: Channel;
  readonly pack: Pack<Args>;
}

/** A request that uses one of two channels, depending on whether it has its first argument. */
export interface ChoiceMember<With extends string = string, Without extends string = string> {
  readonly kind: 'choice';
  /** Used, with only that argument, if it is a non-empty string. */
  readonly withArgument: With;
  readonly withoutArgument: Without;
}

/** A message without a reply. */
export interface MessageMember<Channel extends string = string, Args extends unknown[] = never[]> {
  readonly kind: 'message';
  readonly channel: Channel;
  readonly pack: Pack<Args>;
}

/**
 * Takes a callback for what is pushed on the channel, and returns a function that ends the
 * subscription.
 */
export interface SubscriptionMember<Channel extends string = string> {
  readonly kind: 'subscription';
  readonly channel: Channel;
}

export type BridgeMember = RequestMember | ChoiceMember | MessageMember | SubscriptionMember;

/** Members by name. A group is a record of members one level down. */
export type BridgeTable = Readonly<
  Record<string, BridgeMember | Readonly<Record<string, BridgeMember>>>
>;

/** Sends the first argument unchanged. */
export function firstArgument<Argument>(): Pack<[argument: Argument], [Argument]> {
  return (argument) => [argument];
}

/** Sends every argument unchanged, in order. */
export function allArguments<Args extends unknown[]>(): Pack<Args, Args> {
  return (...args) => args;
}

/** Sends one record with each argument under its name. */
export function fields<Sent extends object, const Names extends readonly (keyof Sent)[]>(
  ...names: Names & Complete<Sent, Names>
): Pack<Named<Sent, Names>, [Sent]> {
  return (...args) => [recordOf(names, args) as Sent];
}

/**
 * Sends one record with the named arguments, followed by the fields of the next argument, which take
 * priority.
 */
export function fieldsAndRest<Sent extends object, const Names extends readonly (keyof Sent)[]>(
  ...names: Names
): Pack<[...Named<Sent, Names>, rest: Omit<Sent, Names[number]>], [Sent]> {
  return (...args) => [{ ...recordOf(names, args), ...(args[names.length] as object) } as Sent];
}

/** The types of the named fields, in order. Optional ones at the end can be left out. */
type Named<Sent, Names extends readonly unknown[]> = Names extends readonly [
  infer Name extends keyof Sent,
  ...infer Others,
]
  ? [[], undefined] extends [Named<Sent, Others>, Sent[Name]]
    ? [Sent[Name]?, ...Named<Sent, Others>]
    : [Sent[Name], ...Named<Sent, Others>]
  : [];

/** Makes a table with a missing field a compile error. */
type Complete<Sent, Names extends readonly unknown[]> = [
  Exclude<keyof Sent, Names[number]>,
] extends [never]
  ? unknown
  : { readonly forgotten: Exclude<keyof Sent, Names[number]> };

function recordOf(
  names: readonly PropertyKey[],
  args: readonly unknown[],
): Record<PropertyKey, unknown> {
  const record: Record<PropertyKey, unknown> = {};
  names.forEach((name, index) => {
    if (args[index] !== undefined) record[name] = args[index];
  });
  return record;
}

/** Channels without arguments. */
type BareChannel = {
  [Channel in RequestChannel]: Parameters<Requests[Channel]> extends [] ? Channel : never;
}[RequestChannel];

export function request<const Channel extends BareChannel>(
  channel: Channel,
): RequestMember<Channel, []>;
export function request<const Channel extends RequestChannel, Args extends unknown[]>(
  channel: Channel,
  pack: Pack<Args, Parameters<Requests[Channel]>>,
): RequestMember<Channel, Args>;
export function request(channel: string, pack: Pack<never[]> = () => []): RequestMember {
  return { kind: 'request', channel, pack };
}

export function choice<const With extends RequestChannel, const Without extends BareChannel>(
  withArgument: With,
  withoutArgument: Without,
): ChoiceMember<With, Without> {
  return { kind: 'choice', withArgument, withoutArgument };
}

export function message<const Channel extends MessageChannel, Args extends unknown[]>(
  channel: Channel,
  pack: Pack<Args, Parameters<Messages[Channel]>>,
): MessageMember<Channel, Args> {
  return { kind: 'message', channel, pack };
}

export function subscription<const Channel extends string>(
  channel: Channel,
): SubscriptionMember<Channel> {
  return { kind: 'subscription', channel };
}
