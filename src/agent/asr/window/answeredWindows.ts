import type { LiveAsrWindowReply, LiveAsrWindowRequest } from './windowRequest.ts';

type Answer = () => Promise<LiveAsrWindowReply>;

/** Some hours of a meeting: whoever signs out comes back after another one's. */
const MAX_WINDOWS = 1000;

/** The model has heard the window, whether or not anybody spoke. */
export function isAnswered(reply: LiveAsrWindowReply): boolean {
  return reply.ok && reply.modelFailure === undefined;
}

/**
 * Keeps what windows were answered. A page that is loaded anew asks again for what the page before it
 * didn't live to hear, and nothing may be written down twice for that.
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
