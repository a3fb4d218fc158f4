import type { EnrichmentDiag } from '../../../src/agent/enrichment/runEnrichment.ts';
import { call } from './bridge.ts';
import type { Session } from './session.ts';
import type { Meeting } from './transcripts.ts';

/** Has the program draw the decisions, actions and topics from a meeting that is over. Says how far it got. */
export async function summarise(
  { bridge, account }: Session,
  { id, startedAt, series }: Pick<Meeting, 'id' | 'startedAt' | 'series'>,
): Promise<EnrichmentDiag['stage']> {
  const event = { ...series, startedAt: new Date(startedAt).toISOString() };
  const { diag } = await call(bridge.memory.enrichMeeting(account.id, id, account.name, event));
  return diag.stage;
}
