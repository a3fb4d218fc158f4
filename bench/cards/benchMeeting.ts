import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { registerSurfacingIpc } from '../../src/agent/surfacing/channels.ts';
import type {
  SurfacingEnvelope,
  SurfacingEvent,
} from '../../src/agent/surfacing/surfacingEvents.ts';
import { createTestRouter } from '../../src/bridge/testRouter.ts';
import { createConnectorClients } from '../../src/core/connectors/connectors.ts';
import { newTestContext } from '../../src/core/context/testContext.ts';
import { newTestArchive } from '../../src/core/meetings/testArchive.ts';
import type { MemoryManager } from '../../src/data/memory/memoryManager.ts';
import { TestPage } from '../../src/shell/testPage.ts';
import type { ModelAnswer } from '../../standins/models/answers.ts';
import { geminiAnswer } from '../../standins/models/gemini.ts';
import { type SeenRequest, startScriptedServer } from '../../standins/models/scriptedServer.ts';
import { fetchFrom } from '../../standins/services/sampleConnectors.ts';
import { SAMPLE_KEYS } from '../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../standins/services/serviceStandins.ts';

/** How long each call to the model or a work tool takes. */
export const CALL_MS = 20;

/** Opens a page in a meeting whose model answers with `answer`. */
export async function openBenchMeeting(answer: (request: SeenRequest) => ModelAnswer) {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-cards-'));
  const services = await startServiceStandins();
  const model = await startScriptedServer({
    usually: (request) => ({ ...geminiAnswer(answer(request)), delayMs: CALL_MS }),
  });
  // Applies to the whole process, so meetings that are open side by side would share the address
  // that was set last.
  process.env['GOOGLE_GEMINI_BASE_URL'] = model.url;
  const { deps: memory } = newTestArchive();
  const forUser = () => Promise.resolve(memory);
  const { context, events } = newTestContext(
    folder,
    'google',
    { ...SAMPLE_KEYS, google: 'a-key' },
    {
      connectorClients: createConnectorClients(async (url, request) => {
        // Waits before every request, so a tool that makes two requests takes at least twice as
        // long. That is why the time of tools is read from the recorded events.
        await new Promise((resolve) => setTimeout(resolve, CALL_MS));
        return await fetchFrom(services.url)(url, request);
      }),
      // Every user gets the same memory. The cast hides that only `forUser` exists here, so code
      // that needs more of the manager would fail.
      getMemory: () => ({ forUser }) as unknown as MemoryManager,
    },
  );
  const page = new TestPage();
  const router = createTestRouter(page.shellPage);
  registerSurfacingIpc(router, context);
  // The page is subscribed to once, and each run swaps in its own listener. Otherwise listeners of
  // earlier runs would pile up and be called too.
  let onEvent = (_event: SurfacingEvent): void => undefined;
  page.on('pushed', (_channel, { event }: SurfacingEnvelope) => onEvent(event));
  return {
    context,
    model,
    /** How long the tools of the last run took. */
    toolMs: () =>
      events.reduce((sum, event) => sum + (event.kind === 'tool_call' ? event.durationMs! : 0), 0),
    /** Runs to the end, and calls `listen` with each event. */
    async run(detect: object, listen: typeof onEvent = () => undefined): Promise<void> {
      onEvent = listen;
      // Emptied in place, because `toolMs` reads this same array. It then counts the last run
      // only: tool calls of 21 and 24 ms give 45.
      events.length = 0;
      await router.request('live-surface:run', {
        requestId: 'r',
        userId: 'mira',
        meetingId: 'm',
        transcriptWindow: 'Ana: Should we cache the keys?',
        detect,
      });
    },
    async close(): Promise<void> {
      await Promise.all([model.close(), services.close()]);
      await rm(folder, { recursive: true, force: true });
    },
  };
}
