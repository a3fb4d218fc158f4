/** The terms that this build was released under. What a person accepted comes from the account. */
export const ALPHA_TOS_VERSION = '2026-07-23';
