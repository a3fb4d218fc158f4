import { keyServiceForProvider } from '../../../src/models/providerIds.ts';
import { call } from '../bridge.ts';
import { chosenModels } from '../chosenModels.ts';
import { keyProblem, knownKeyProblem, type Problem, serverProblem } from '../problems.ts';
import type { Session } from '../session.ts';

/** Who transcribes what is said. */
type Listener = { readonly id: 'google' | 'openai'; readonly name: 'Google' | 'OpenAI' };

/**
 * Returns who transcribes: Google, unless the engineer has chosen OpenAI. Undefined if speech stays on
 * this machine.
 */
export async function findListener(session: Session): Promise<Listener | undefined> {
  const { provider, mode } = await chosenModels(session);
  if (mode !== 'cloud') return undefined;
  return provider === 'openai'
    ? { id: 'openai', name: 'OpenAI' }
    : { id: 'google', name: 'Google' };
}

/**
 * Asks the vendor whether the stored key works, or checks whether this machine's model server is
 * running. Without this, a problem would only show when the first words are due.
 */
export async function listenerProblem(session: Session): Promise<Problem | undefined> {
  const listener = await findListener(session);
  if (!listener) return serverProblem(session);
  const { services } = await call(session.bridge.keys.status());
  if (!services.includes(listener.id)) return undefined;
  return keyProblem(session, listener.id);
}

/**
 * Returns what would keep the next meeting from being transcribed or from getting cards, as far as the
 * vendors of the stored keys and this machine's model server can say.
 */
export async function upcomingProblem(session: Session): Promise<Problem | undefined> {
  const [listener, { provider }] = await Promise.all([
    findListener(session),
    chosenModels(session),
  ]);
  const ofServer = listener ? undefined : await serverProblem(session);
  if (ofServer) return ofServer;
  // Without a key store there is no stored key that could be wrong.
  const { services } = await call(session.bridge.keys.status()).catch(() => ({ services: [] }));
  for (const id of new Set([listener?.id ?? provider, provider])) {
    const isStored = services.some((service) => service === keyServiceForProvider(id));
    const problem = isStored ? await knownKeyProblem(session, id) : undefined;
    if (problem) return problem;
  }
  return undefined;
}
