import { setTimeout as wait } from 'node:timers/promises';

import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { callService } from './callService.ts';
import type { ConnectorDeps } from './connectorDeps.ts';
import { resolveBraveToken } from './credentials.ts';
import { type EgressPolicy, scrubWebSearchQuery } from './egressScrub.ts';
import { failure, numberArgument, success, textArgument } from './results.ts';

const DEFAULT_COUNT = 5;
const POLICY_WAIT_MS = 5_000;
const PROJECTS_UNKNOWN: EgressPolicy = { projectsUnknown: true };

export function webSearchImpl(input: UnknownRecord, deps: ConnectorDeps): Promise<ToolResult> {
  return callService('brave', resolveBraveToken(deps.keyStore), deps.web, async (token, web) => {
    const verdict = scrubWebSearchQuery(textArgument(input, 'query'), await policyOf(deps));
    if (!verdict.allowed) {
      return failure(
        'QUERY_BLOCKED',
        `Web search blocked: ${verdict.reason}. Web search is PUBLIC-only — do not include internal ticket IDs, service/host names, or private addresses. Rephrase as a general/public question and try again.`,
      );
    }
    const { query } = verdict;
    const count = numberArgument(input, 'count', DEFAULT_COUNT);
    const results = await web.search(token, query, { count });
    return success({ query, results }, results.length);
  });
}

/** The ids of tickets must not get out just because the tracker is down or slow. */
async function policyOf({ egressPolicy }: ConnectorDeps): Promise<EgressPolicy | undefined> {
  const isLate = wait(POLICY_WAIT_MS, PROJECTS_UNKNOWN, { ref: false });
  return await Promise.race([egressPolicy?.(), isLate]).catch(() => PROJECTS_UNKNOWN);
}
