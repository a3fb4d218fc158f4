import { call } from '../bridge.ts';
import { chosenModels } from '../chosenModels.ts';
import { keyProblem, type Problem, serverProblem } from '../problems.ts';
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
 * Asks the vendor whether the stored key works, or this machine's model server whether it is there.
 * Without this, a fault would show only once the first words should be there.
 */
export async function listenerTrouble(session: Session): Promise<Problem | undefined> {
  const listener = await findListener(session);
  if (!listener) return serverProblem(session);
  const { services } = await call(session.bridge.keys.status());
  if (!services.includes(listener.id)) return undefined;
  return keyProblem(session, listener.id);
}
