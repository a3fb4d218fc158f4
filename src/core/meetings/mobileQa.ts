/**
 * Begins the ids under which earlier phone answers are kept, one for each day. They aren't meetings:
 * an answer that rested on them would rest on an earlier answer.
 */
export const MOBILE_QA_PREFIX = 'mobile-qa:';
