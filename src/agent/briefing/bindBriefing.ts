import { connectedServices } from '../../core/connectors/credentials.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { connectorsOf } from '../../core/context/runSources.ts';
import { resolveEngine } from '../../core/run/engine.ts';
import { resolveSystemPrompt } from '../../data/config/builtInBundle.ts';
import type { UserMemory } from '../../data/memory/memoryManager.ts';
import {
  formatProjectMemoryForPrompt,
  readProjectMemory,
} from '../../data/memory/projectMemory.ts';
import type { GenerateBriefing } from './makeBriefing.ts';
import { type BriefingRunDeps, runBriefing } from './runBriefing.ts';

/**
 * Makes briefings for the page and the phone, from a user's memory and the current settings, which all
 * briefings of one day share. Bind it again for each day.
 */
export function bindBriefingGenerate(
  context: AgentContext,
  { userId, db, store }: Pick<UserMemory, 'userId' | 'db' | 'store'>,
): GenerateBriefing {
  const deps: Omit<BriefingRunDeps, 'projectMemoryMarkdown'> = {
    engine: resolveEngine('briefing', context),
    systemPrompt: resolveSystemPrompt(context.getBundle(), 'briefing'),
    sources: {
      calendar: context.calendar,
      repoServices: context.repoServices,
      meetings: { db, store, userId },
      connectors: connectorsOf(context),
    },
    telemetry: context.telemetry,
  };
  /** Only read if a briefing is missing. */
  let projectMemory: Promise<string> | undefined;
  const generate: GenerateBriefing = async (event, priorInstance) => {
    projectMemory ??= readProjectMemory(db).then(formatProjectMemoryForPrompt);
    const projectMemoryMarkdown = await projectMemory;
    return await runBriefing(event, priorInstance, { ...deps, projectMemoryMarkdown });
  };
  return Object.assign(generate, { workTools: connectedServices(context.keyStore) });
}
