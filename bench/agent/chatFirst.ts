import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { registerChatIpc } from '../../src/agent/chat/channels.ts';
import { createTestRouter } from '../../src/bridge/testRouter.ts';
import { createConnectorClients } from '../../src/core/connectors/connectors.ts';
import { newTestContext } from '../../src/core/context/testContext.ts';
import { percentile } from '../../src/shared/figures.ts';
import { TestPage } from '../../src/shell/testPage.ts';
import { type ModelStandins, startModelStandins } from '../../standins/models/modelStandins.ts';
import { SAMPLE_KEYS } from '../../standins/services/sampleKeys.ts';
import type { Report } from '../report.ts';

const QUESTIONS = 40;

/**
 * From a question in the chat to the model's first request, with every tool on offer and none that
 * responds.
 */
export async function benchChatFirst(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-chat-'));
  let askedAt = 0;
  const models = await startModelStandins({
    prepared: [
      () => {
        askedAt = performance.now();
        return { text: 'Fine.' };
      },
    ],
  });
  process.env['GOOGLE_GEMINI_BASE_URL'] = models.google.url;
  try {
    // The function given here returns a promise that never settles, so a first request that waited
    // for a connector would hang instead of looking fast.
    const hanging = createConnectorClients(() => new Promise(() => undefined));
    const { context } = newTestContext(
      folder,
      'google',
      { ...SAMPLE_KEYS, google: 'a-key' },
      { connectorClients: hanging },
    );
    const router = createTestRouter(new TestPage().shellPage);
    registerChatIpc(router, context);
    const ask = async (): Promise<number> => {
      const start = performance.now();
      await router.request('agent:run', { requestId: 'r', prompt: 'Is there a ticket?' });
      return askedAt - start;
    };
    // This answer isn't counted, because a first question can include work that happens only once,
    // such as loading modules.
    await ask();
    const warm: number[] = [];
    for (let n = 0; n < QUESTIONS; n += 1) warm.push(await ask());
    report('chat.first', percentile(warm, 0.95), 'ms');
    report('tools.bytes', declaredBytes(models), 'B');
  } finally {
    await models.close();
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Measures the tools as JSON in UTF-8 bytes rather than in characters: an “é” counts as 2.
 */
function declaredBytes({ google }: ModelStandins): number {
  return Buffer.byteLength(JSON.stringify(google.requests.at(-1)?.json.tools));
}
