import type { ProjectMemory } from '../../src/data/memory/projectMemory.ts';
import { call } from './bridge.ts';
import type { Session } from './session.ts';

/**
 * Returns a function that reads the project memory. After a year, that is thousands of facts, and each
 * meeting's page looks for its own among them. They are only requested again once the program has stored
 * something.
 */
export function createProjectMemory({ bridge, account }: Session): () => Promise<ProjectMemory> {
  let kept: { readonly total: number; readonly data: ProjectMemory } | undefined;
  return async () => {
    const { total } = await call(bridge.memory.status(account.id));
    if (kept?.total !== total) {
      const { data } = await call(bridge.projectMemory.get(account.id));
      kept = { total, data };
    }
    return kept.data;
  };
}
