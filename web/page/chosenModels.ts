import type { InferenceMode } from '../../src/data/secureStore/inferenceModes.ts';
import type { ProviderId } from '../../src/models/providerIds.ts';
import { call } from './bridge.ts';
import type { Session } from './session.ts';

/**
 * Returns whose models answer, and where speech is transcribed, according to the engineer's settings.
 */
export async function chosenModels({
  bridge,
}: Pick<Session, 'bridge'>): Promise<{ provider: ProviderId; mode: InferenceMode }> {
  const [{ provider }, { mode, localEnabled }] = await Promise.all([
    call(bridge.provider.get()).catch(() => ({ provider: null })),
    call(bridge.inferenceMode.get()).catch(() => ({ mode: null, localEnabled: false })),
  ]);
  // An old choice may no longer apply.
  const honoured = localEnabled && mode ? mode : 'cloud';
  return { provider: honoured === 'local' ? 'local' : (provider ?? 'google'), mode: honoured };
}
