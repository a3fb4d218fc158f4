import type { LiveAsrWindowReply, LiveAsrWindowRequest } from './windowRequest.ts';

type Answer = () => Promise<LiveAsrWindowReply>;

/** A few hours of a meeting: a user may sign out and come back after somebody else's meeting. */
const MAX_WINDOWS = 1000;

/** Returns whether the model has heard the window, even if nobody spoke in it. */
export function isAnswered(reply: LiveAsrWindowReply): boolean {
  return reply.ok && reply.modelFailure === undefined;
}

/**
 * Remembers the answers to windows. After a reload, the page asks again for all answers that it hadn't
 * received yet, and nothing must be transcribed twice because of that.
 */
export function createAnsweredWindows(): (
  request: LiveAsrWindowRequest,
  answer: Answer,
) => Promise<LiveAsrWindowReply> {
  const answers = new Map<string, Promise<LiveAsrWindowReply>>();
  return async ({ userId, meetingId, windowStartMs, isAskedAgain }, answer) => {
    const key = JSON.stringify([userId, meetingId, windowStartMs]);
    const known = isAskedAgain ? answers.get(key) : undefined;
    if (known) return await known;
    const reply = answer();
    answers.set(key, reply);
    const [oldest] = answers.keys();
    if (answers.size > MAX_WINDOWS && oldest !== undefined) answers.delete(oldest);
    const isKept = await reply.then(isAnswered, () => false);
    if (!isKept && answers.get(key) === reply) answers.delete(key);
    return await reply;
  };
}
