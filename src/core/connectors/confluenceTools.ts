import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { badQueryAdvisory, callService } from './callService.ts';
import { isCql, pagesWith } from './clients/confluence.ts';
import type { ConnectorDeps } from './connectorDeps.ts';
import { resolveConfluenceCreds } from './credentials.ts';
import { capBody, success, textArgument } from './results.ts';

const CONFLUENCE_STALENESS_ADVISORY =
  'Confluence pages are often STALE — a plan, date, or spec here may have been SUPERSEDED by a more recent meeting decision. Treat this as background, not the current answer: corroborate against the meeting archive (search_past_meetings / search_transcript) and lead with the most recent spoken decision.';
const CONFLUENCE_STALENESS_TRAILER =
  'REMINDER — everything above is a WRITTEN DOC, the lowest-authority source. Do not present its plans, dates, or specs as current without checking the meeting archive for a later decision that superseded them.';
const CONFLUENCE_BAD_QUERY = badQueryAdvisory('Confluence', 'CQL');
const MAX_DOCUMENTS = 10;
/** After a body longer than this, the model has forgotten what came before it. */
const LONG_BODY_CHARS = 1500;

export function searchConfluenceImpl(
  input: UnknownRecord,
  deps: ConnectorDeps,
): Promise<ToolResult> {
  return callService(
    'confluence',
    resolveConfluenceCreds(deps.keyStore),
    deps.confluence,
    async (creds, confluence) => {
      const query = textArgument(input, 'query').trim();
      let matchedOn: string | undefined;
      let cql = query;
      if (!isCql(query)) {
        matchedOn = 'page title';
        cql = pagesWith('title', query);
      }
      let found = await confluence.searchContent(creds, cql, MAX_DOCUMENTS);
      if (matchedOn !== undefined && found.documents.length === 0) {
        matchedOn = 'full-text body (no title match — noisier, filter hard)';
        found = await confluence.searchContent(creds, pagesWith('text', query), MAX_DOCUMENTS);
      }
      const { total, documents } = found;
      const advisory = documents.length > 0 ? CONFLUENCE_STALENESS_ADVISORY : undefined;
      return success({ totalResults: total, matchedOn, advisory, documents }, documents.length);
    },
    CONFLUENCE_BAD_QUERY,
  );
}

export function getConfluencePageImpl(
  input: UnknownRecord,
  deps: ConnectorDeps,
): Promise<ToolResult> {
  return callService(
    'confluence',
    resolveConfluenceCreds(deps.keyStore),
    deps.confluence,
    async (creds, confluence) => {
      const page = await confluence.getPage(creds, textArgument(input, 'id'));
      const { id, title, spaceKey, url, body } = page;
      const shown = {
        id,
        title,
        spaceKey,
        url,
        advisory: CONFLUENCE_STALENESS_ADVISORY,
        body,
        advisoryRepeated: body.length > LONG_BODY_CHARS ? CONFLUENCE_STALENESS_TRAILER : undefined,
      };
      return { ok: true, resultCount: 1, text: capBody(JSON.stringify(shown), 'page') };
    },
  );
}

export function getMyConfluenceSpacesImpl(
  _input: UnknownRecord,
  deps: ConnectorDeps,
): Promise<ToolResult> {
  const creds = resolveConfluenceCreds(deps.keyStore);
  return callService('confluence', creds, deps.confluence, async (account, confluence) => {
    const found = await confluence.getMySpaces(account);
    if (!found.ok) return { ok: false, errorCode: found.errorCode, text: found.text };
    return success({ spaces: found.spaces }, found.spaces.length);
  });
}
