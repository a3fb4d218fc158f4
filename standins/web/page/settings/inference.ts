/*
 * Builds two cards that offer a fixed set of choices, mark the current one as read through the
 * bridge, and store another as soon as it is picked. The card for where models run first looks at
 * whether local models are enabled at all, and then at whether their server answers.
 */
import type { CostMode } from '../../../../src/agent/surfacing/costModes.ts';
import type { InferenceMode } from '../../../../src/secureStore/inferenceModes.ts';
import { call } from '../bridge.ts';
import type { PanelContext } from '../panel.ts';
import { type Card, card, choices, quiet } from '../ui.ts';

/** Where the models run. */
export function inferenceModeCard({ bridge }: PanelContext): Card {
  return card('Where models run', '', async () => {
    const { mode, localEnabled } = await call(bridge.inferenceMode.get());
    // Leaving here spares the health call, and without local models there is nothing to choose
    // between.
    if (!localEnabled) return [quiet('In the cloud, with your key.')];
    // An unreachable server is an answer here, not a failure.
    const healthy = await call(bridge.inferenceMode.health()).then(
      () => true,
      () => false,
    );
    // A mode that was never set shows as cloud, and nothing is stored until the engineer picks.
    // The health result only decides the sentence below: the local choices stay on offer while the
    // server is down.
    return [
      choices<InferenceMode>(
        'Where models run',
        [
          { value: 'cloud', label: 'Cloud', hint: 'everything with your key' },
          { value: 'hybrid', label: 'Both', hint: 'speech here, thinking in the cloud' },
          { value: 'local', label: 'This computer', hint: 'nothing leaves it' },
        ],
        mode ?? 'cloud',
        async (value) => {
          await call(bridge.inferenceMode.set(value));
        },
      ),
      quiet(healthy ? 'The local model server answers.' : 'The local model server doesn’t answer.'),
    ];
  });
}

/** How much work goes into what Kelvo finds for a meeting. */
export function costModeCard({ bridge }: PanelContext): Card {
  return card('Depth', 'How far Kelvo looks into a topic while you talk.', async () => {
    const { mode } = await call(bridge.costMode.get());
    return [
      choices<CostMode>(
        'Depth',
        [
          { value: 'light', label: 'Light', hint: 'quick and cheap' },
          { value: 'workhorse', label: 'Normal', hint: 'for most meetings' },
          { value: 'ultra', label: 'Thorough', hint: 'takes its time' },
        ],
        mode,
        async (value) => {
          await call(bridge.costMode.set(value));
        },
      ),
    ];
  });
}
