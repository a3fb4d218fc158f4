/*
 * Builds the settings page for the models: the providers' keys first, then where the models run.
 * The second group shows itself only if local models are enabled, and then asks about the local
 * server's health on each draw.
 */
import type { InferenceMode } from '../../../src/data/secureStore/inferenceModes.ts';
import { quiet } from '../../../src/ui/elements.ts';
import { note } from '../../../src/ui/messages.ts';
import { call } from '../bridge.ts';
import type { PlaceContext } from '../place.ts';
import { choices, group, type Group } from '../ui.ts';
import { modelKeys } from './modelKeys.ts';
import type { SettingsPage } from './settingsPage.ts';

export const modelsPage: SettingsPage = {
  id: 'models',
  name: 'Models',
  groups: (context) => [modelKeys(context), inferenceMode(context)],
};

function inferenceMode({ bridge, recorder }: PlaceContext): Group {
  // The callback touches this constant only after an await, so it is assigned even if drawing
  // starts at once.
  const where = group('Where models run', '', async () => {
    const { mode, localEnabled } = await call(bridge.inferenceMode.get());
    // If there is no other choice, there is nothing to say.
    where.element.hidden = !localEnabled;
    if (!localEnabled) return [];
    // An unreachable server is a valid answer here, not a failure.
    const healthy = await call(bridge.inferenceMode.health()).then(
      () => true,
      () => false,
    );
    return [
      choices<InferenceMode>(
        'Where models run',
        [
          { value: 'cloud', label: 'Cloud', hint: 'everything with your key' },
          { value: 'hybrid', label: 'Both', hint: 'speech here, thinking in the cloud' },
          { value: 'local', label: 'This computer', hint: 'speech and thinking here' },
        ],
        mode ?? 'cloud',
        async (value) => {
          // The mode has to be stored before the recorder goes on. Only a failure to store it
          // fails the choice; the recorder's goes to note.
          await call(bridge.inferenceMode.set(value));
          recorder.writeRest().catch(note);
        },
      ),
      quiet(
        healthy ? 'The local model server is running.' : 'The local model server isn’t responding.',
      ),
    ];
  });
  return where;
}
