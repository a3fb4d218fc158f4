import type { Answer } from '../../../bridge/answers.ts';
import { CODING_PAGE_BRIDGE_NAME } from '../../../bridge/names.ts';
import type { PageApi } from '../../../bridge/pageApi.ts';
import type { CODING_PAGE_BRIDGE } from '../../../bridge/table.ts';
import { reasonOf } from '../../../ui/messages.ts';
import { explain } from './explain.ts';

/** The functions that the program exposes to this page. */
export const program = (globalThis as Record<string, unknown>)[CODING_PAGE_BRIDGE_NAME] as PageApi<
  typeof CODING_PAGE_BRIDGE
>;

/**
 * Returns the program's reply. If the program refuses or fails, throws the reason in plain words;
 * `failure` says what didn't happen.
 */
export async function call<Reply extends Answer>(
  request: Promise<Reply>,
  failure = 'That didn’t work',
): Promise<Extract<Reply, { readonly ok: true }>> {
  const reply = await request.catch((error: unknown) => {
    throw explain(reasonOf(error), failure);
  });
  if (!reply.ok) throw explain(reply.error, failure);
  return reply as Extract<Reply, { readonly ok: true }>;
}
