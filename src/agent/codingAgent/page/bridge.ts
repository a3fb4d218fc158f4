import { CODING_PAGE_BRIDGE_NAME } from '../../../bridge/names.ts';
import type { PageApi } from '../../../bridge/pageApi.ts';
import type { CODING_PAGE_BRIDGE } from '../../../bridge/table.ts';

/** The functions that the program exposes to this page. */
export const program = (globalThis as Record<string, unknown>)[CODING_PAGE_BRIDGE_NAME] as PageApi<
  typeof CODING_PAGE_BRIDGE
>;
