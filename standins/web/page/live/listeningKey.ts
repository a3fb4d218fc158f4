import { call } from '../bridge.ts';
import { chosenModels } from '../chosenModels.ts';
import { keyProblem, type Problem } from '../problems.ts';
import type { Session } from '../session.ts';

/** Who writes down what is said. */
export type Listener = { readonly id: 'google' | 'openai'; readonly name: 'Google' | 'OpenAI' };

/** Speech goes to Google unless the engineer has chosen OpenAI; none when it stays on this machine. */
export async function findListener(session: Session): Promise<Listener | undefined> {
  const { provider, mode } = await chosenModels(session);
  if (mode !== 'cloud') return undefined;
  return provider === 'openai'
    ? { id: 'openai', name: 'OpenAI' }
    : { id: 'google', name: 'Google' };
}

/**
 * Asks the vendor whether the stored key works. A wrong one would show only once the first words
 * should be there.
 */
export async function keyTrouble(session: Session): Promise<Problem | undefined> {
  const listener = await findListener(session);
  if (!listener) return undefined;
  const { services } = await call(session.bridge.keys.status());
  if (!services.includes(listener.id)) return undefined;
  return keyProblem(session, listener.id);
}
