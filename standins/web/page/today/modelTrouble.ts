import { keyServiceForProvider } from '../../../../src/agent/providers/providerIds.ts';
import { call } from '../bridge.ts';
import type { Problem } from '../cards/meetingCard.ts';
import { problemOf } from '../cards/problems.ts';
import { chosenModels } from '../chosenModels.ts';
import type { Session } from '../session.ts';
import { reasonOf } from '../ui.ts';

/** What is wrong with the key of the model that prepares meetings; nothing as far as one can tell. */
export async function modelTrouble(session: Session): Promise<Problem | undefined> {
  const { bridge } = session;
  const [{ provider }, { services }] = await Promise.all([
    chosenModels(session),
    call(bridge.keys.status()),
  ]);
  const slot = keyServiceForProvider(provider);
  if (slot === undefined) return undefined;
  if (!services.some((service) => service === slot)) return await problemOf(session, 'NO_KEY');
  return await call(bridge.keys.validate(provider)).then(
    () => undefined,
    (error: unknown) => ({ text: reasonOf(error), isInSettings: true }),
  );
}
