/**
 * Two facts about the signed-in account that every telemetry line contains. They describe the account,
 * not a capture, so there is one value of each for the whole process.
 */

export const UNVERIFIED_TOS = 'unverified';

/** The same list as in the back end, which drops a role that it doesn't know. */
export const USER_ROLES = [
  'engineer',
  'delivery_lead',
  'ba',
  'pm',
  'designer',
  'em',
  'other',
] as const;

type UserRole = (typeof USER_ROLES)[number];

export const UNSET_USER_ROLE = 'unset';

let acceptedTosVersion: string | undefined;
let userRole: UserRole | undefined;

/** Returns the version of the terms that the account accepted, or "unverified". */
export function getTosStamp(): string {
  return acceptedTosVersion ?? UNVERIFIED_TOS;
}

/** Anything other than a non-empty string clears the stamp. */
export function setAcceptedTosVersion(version: unknown): void {
  acceptedTosVersion = typeof version === 'string' && version.trim() !== '' ? version : undefined;
}

/** Returns the account's role, or "unset", but never a guess. */
export function getUserRoleStamp(): UserRole | typeof UNSET_USER_ROLE {
  return userRole ?? UNSET_USER_ROLE;
}

/** Anything that isn't on the list clears the stamp, because a job title could reveal the employer. */
export function setUserRole(value: unknown): void {
  userRole = USER_ROLES.find((role) => role === value);
}
