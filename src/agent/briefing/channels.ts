/*
 * Answers a page's request for the day's briefings: it opens the memory of the given user, builds
 * what the feed needs from it, and pushes each step of the feed to the page. The reply itself
 * comes only when the feed has ended.
 */
import { callingPage } from '../../bridge/callingPage.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import { errorText } from '../../shared/errors.ts';
import { asRecord, textField, userIdOf } from '../../shared/input.ts';
import { bindBriefingGenerate } from './bindBriefing.ts';
import { createSQLiteBriefingCache } from './briefingCache.ts';
import { runTodayBriefing } from './feed.ts';
import { briefingAttempts } from './makeBriefing.ts';
import { localPriorInstanceProvider } from './priorInstance.ts';

/** Serves the day's briefings. They continue if the page closes, and are stored for the next one. */
export function registerBriefingIpc(
  router: MessageRouter,
  context: AgentContext,
  manager: Pick<MemoryManager, 'forUser'>,
): void {
  router.handle('briefing:run', async (event, input) => {
    const page = callingPage(event);
    // Goes back with each pushed step, so that a page with several runs can tell them apart.
    const requestId = textField(input, 'requestId') ?? '';
    const userId = userIdOf(input);
    if (!userId) return { ok: false, error: 'userId required' };
    try {
      const memory = await manager.forUser(userId);
      await runTodayBriefing(
        {
          calendar: context.calendar,
          generate: bindBriefingGenerate(context, memory),
          cache: createSQLiteBriefingCache(memory),
          attempts: briefingAttempts(memory.db),
          priorInstanceProvider: localPriorInstanceProvider(memory.store),
          exceptFailed: asRecord(input)['exceptFailed'] === true,
        },
        (step) => page.push('briefing:event', { requestId, event: step }),
      );
      // This is also the reply if the calendar couldn't be read or a briefing failed, since the
      // feed reports those as steps. An unknown user or a failing cache ends in the catch instead.
      return { ok: true };
    } catch (error) {
      return { ok: false, error: errorText(error) };
    }
  });
}
