import { asUserId, type UserId } from '../../shared/ids.ts';
import { textField, type UnknownRecord } from '../../shared/input.ts';

/** What the back end says about the owner of a token. */
interface Person {
  readonly name: string | undefined;
  readonly email: string | undefined;
}

export interface Owner extends Person {
  readonly userId: UserId;
  /**
   * Was signed in when the program ended. Somebody else may have come since, even without a sign-out.
   */
  readonly isOfLastRun?: boolean;
}

/** What is known about whose token it is. */
export interface OwnerClues {
  /** What the back end said about the token. Undefined until it has answered. */
  readonly reply: UnknownRecord | undefined;
  /** The users that the page has named with this token, in order. */
  readonly named: ReadonlySet<UserId>;
  /** The owner of the previous token, if it was replaced without a sign-out. */
  readonly former: Owner | null | undefined;
}

/**
 * Returns the owner of a token. Usually the back end says who that is. If its answer has no id, the owner
 * is the first user named with the token, unless the token may be a renewal. That one belongs to the same
 * person as before, and the next user's memory must not receive what the back end knows about them:
 *
 * | Is it the former owner? | replaced in this run | former owner from the last run |
 * |---|---|---|
 * | yes, by name and address | the former owner | the former owner |
 * | no | the first user named who is somebody else | the first user named |
 * | can't be told | the former owner, once the page names them | the first user named |
 */
export function ownerOf({ reply, named, former }: OwnerClues): UserId | undefined {
  if (!reply) return undefined;
  const userId = asUserId(textField(reply['user'], 'id'));
  if (userId) return userId;
  const [firstNamed] = named;
  if (!former) return firstNamed;
  const isRenewal = isSamePerson(former, personIn(reply));
  if (isRenewal) return former.userId;
  if (former.isOfLastRun) return firstNamed;
  if (isRenewal === undefined) return named.has(former.userId) ? former.userId : undefined;
  return [...named].find((each) => each !== former.userId);
}

export function personIn(reply: UnknownRecord | undefined): Person {
  const read = (name: string) => textField(reply?.['user'], name)?.trim() || undefined;
  return { name: read('name'), email: read('email') };
}

/** Returns undefined if too little is known about them. */
function isSamePerson(a: Person, b: Person): boolean | undefined {
  const haveAddresses = a.email !== undefined && b.email !== undefined;
  if (haveAddresses && a.email !== b.email) return false;
  if (!a.name || !b.name) return undefined;
  if (a.name === b.name) return true;
  // Either somebody with another name, or two people who share an address.
  return haveAddresses ? undefined : false;
}
