/**
 * The terms under which this build was released. Nothing in the program reads this: what a person has
 * accepted comes from their account.
 */
export const ALPHA_TOS_VERSION = '2026-07-23';
