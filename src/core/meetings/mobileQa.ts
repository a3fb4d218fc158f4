/**
 * The prefix of the ids under which earlier phone answers are stored, one for each day. They aren't
 * meetings: an answer based on them would be based on an earlier answer.
 */
export const MOBILE_QA_PREFIX = 'mobile-qa:';
