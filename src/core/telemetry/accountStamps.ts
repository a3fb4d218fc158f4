/**
 * Two facts about the signed-in account that every telemetry line carries. They describe the
 * account, not a capture, so one slot each serves the whole process.
 */

export const UNVERIFIED_TOS = 'unverified';

/** The same list as the back end's, which drops a role that it does not know. */
export const USER_ROLES = [
  'engineer',
  'delivery_lead',
  'ba',
  'pm',
  'designer',
  'em',
  'other',
] as const;

export type UserRole = (typeof USER_ROLES)[number];

export const UNSET_USER_ROLE = 'unset';

let acceptedTosVersion: string | undefined;
let userRole: UserRole | undefined;

/** The terms version that the account accepted, or "unverified". */
export function getTosStamp(): string {
  return acceptedTosVersion ?? UNVERIFIED_TOS;
}

/** Anything but a text that says something clears the stamp. */
export function setAcceptedTosVersion(version: unknown): void {
  acceptedTosVersion = typeof version === 'string' && version.trim() !== '' ? version : undefined;
}

/** The account's role, or "unset": never a guessed one. */
export function getUserRoleStamp(): UserRole | typeof UNSET_USER_ROLE {
  return userRole ?? UNSET_USER_ROLE;
}

/** Anything off the list clears the stamp: a job title could name the employer. */
export function setUserRole(value: unknown): void {
  userRole = USER_ROLES.find((role) => role === value);
}
