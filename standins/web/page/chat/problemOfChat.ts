import { classifyLlmError } from '../../../../src/shared/llmErrors.ts';
import { isUnreachable, type Problem, problemOf } from '../problems.ts';
import type { Session } from '../session.ts';

/** The program gives the reason of a failed chat as its vendor put it; what is known is said plainly. */
export async function problemOfChat(session: Session, reason: string): Promise<Problem> {
  if (/^No \w+ API key available/.test(reason)) return await problemOf(session, 'NO_KEY');
  const code = classifyLlmError(reason);
  if (code !== 'ERROR') return await problemOf(session, code);
  if (isUnreachable(reason)) return await problemOf(session, 'NETWORK');
  return { text: reason, isInSettings: false };
}
