import type { ProviderId } from '../../src/models/providerIds.ts';
import { keyProblem, type Problem } from './problems.ts';
import type { Session } from './session.ts';
import { reasonOf } from './ui.ts';

const checks = new Map<ProviderId, Promise<Problem | undefined>>();

/**
 * Returns what is wrong with the stored key, or undefined if the vendor has accepted it since this page
 * was loaded. Each key costs one small request, however many places ask.
 */
export function knownKeyProblem(
  session: Pick<Session, 'bridge'>,
  provider: ProviderId,
): Promise<Problem | undefined> {
  const known = checks.get(provider);
  if (known) return known;
  const check = keyProblem(session, provider)
    .catch((error: unknown) => ({ text: reasonOf(error), isInSettings: false }))
    .then((problem) => {
      // It may have been the network.
      if (problem && checks.get(provider) === check) checks.delete(provider);
      return problem;
    });
  checks.set(provider, check);
  return check;
}

/** The engineer has replaced or removed the key. */
export function forgetKey(provider: ProviderId): void {
  checks.delete(provider);
}
