/**
 * The kinds of operation that the bridge lends a page. A member names its channel and says how the
 * page's arguments travel on it.
 */

/** The arguments of one call on the channel, made from those that the page passed. */
type Pack = (...args: never[]) => unknown[];

export interface RequestMember<Channel extends string = string> {
  readonly kind: 'request';
  readonly channel: Channel;
  readonly pack: Pack;
}

/** A request that goes out on one of two channels, as its first argument is given or not. */
export interface ChoiceMember<With extends string = string, Without extends string = string> {
  readonly kind: 'choice';
  /** Used with the argument alone when it is a non-empty text. */
  readonly withArgument: With;
  readonly withoutArgument: Without;
}

/** A message without a reply. */
export interface MessageMember<Channel extends string = string> {
  readonly kind: 'message';
  readonly channel: Channel;
  readonly pack: Pack;
}

/** Takes a callback for what is pushed on the channel; gives the function that ends it. */
export interface SubscriptionMember<Channel extends string = string> {
  readonly kind: 'subscription';
  readonly channel: Channel;
}

export type BridgeMember = RequestMember | ChoiceMember | MessageMember | SubscriptionMember;

/** Members by name; a group is a record of members one level down. */
export type BridgeTable = Readonly<
  Record<string, BridgeMember | Readonly<Record<string, BridgeMember>>>
>;

/** No argument travels. */
export const nothing: Pack = () => [];

/** The first argument travels as it is. */
export const theArgument: Pack = (argument: unknown) => [argument];

/** Every argument travels as it is, in order. */
export const allArguments: Pack = (...args: unknown[]) => args;

/** One record: each argument under its name. */
export function fields(...names: readonly string[]): Pack {
  return (...args: unknown[]) => [recordOf(names, args)];
}

/** One record: the named arguments, then the fields of the argument after them, which win. */
export function fieldsAndRest(...names: readonly string[]): Pack {
  return (...args: unknown[]) => [
    { ...recordOf(names, args), ...(args[names.length] as Record<string, unknown> | undefined) },
  ];
}

function recordOf(names: readonly string[], args: readonly unknown[]): Record<string, unknown> {
  const record: Record<string, unknown> = {};
  names.forEach((name, index) => {
    if (args[index] !== undefined) record[name] = args[index];
  });
  return record;
}

export function request<const Channel extends string>(
  channel: Channel,
  pack: Pack = nothing,
): RequestMember<Channel> {
  return { kind: 'request', channel, pack };
}

export function choice<const With extends string, const Without extends string>(
  withArgument: With,
  withoutArgument: Without,
): ChoiceMember<With, Without> {
  return { kind: 'choice', withArgument, withoutArgument };
}

export function message<const Channel extends string>(
  channel: Channel,
  pack: Pack = theArgument,
): MessageMember<Channel> {
  return { kind: 'message', channel, pack };
}

export function subscription<const Channel extends string>(
  channel: Channel,
): SubscriptionMember<Channel> {
  return { kind: 'subscription', channel };
}
