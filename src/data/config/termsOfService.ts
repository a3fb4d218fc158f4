/**
 * The terms under which this build was released. What a person has accepted comes from their account.
 */
export const ALPHA_TOS_VERSION = '2026-07-23';
