import { resolveSystemPrompt } from '../../config/builtInBundle.ts';
import type { UserMemory } from '../../memory/memoryManager.ts';
import { formatProjectMemoryForPrompt, getProjectMemory } from '../../memory/projectMemory.ts';
import type { HubContext } from '../hub/hubContext.ts';
import { connectorsOf } from '../hub/runSources.ts';
import { resolveEngine } from '../run/engine.ts';
import type { GenerateBriefing } from './makeBriefing.ts';
import { type BriefingRunDeps, runBriefing } from './runBriefing.ts';

/**
 * The one way to a briefing, for the page and the phone: bound to a user's memory and to the settings as
 * they are now, which all briefings of one day share. Bind it anew for each day that is prepared.
 */
export function bindBriefingGenerate(
  hub: HubContext,
  { userId, db, store }: Pick<UserMemory, 'userId' | 'db' | 'store'>,
): GenerateBriefing {
  const deps: BriefingRunDeps = {
    engine: resolveEngine('briefing', hub),
    systemPrompt: resolveSystemPrompt(hub.getBundle(), 'briefing'),
    projectMemoryMarkdown: formatProjectMemoryForPrompt(getProjectMemory(store)),
    sources: {
      calendar: hub.calendar,
      repoServices: hub.repoServices,
      meetings: { db, store, userId },
      connectors: connectorsOf(hub),
    },
    telemetry: hub.telemetry,
  };
  return (event, priorInstance) => runBriefing(event, priorInstance, deps);
}
