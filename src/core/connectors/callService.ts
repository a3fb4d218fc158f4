import { errorText } from '../../shared/errors.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import type { ConnectorService } from './connectorDeps.ts';
import { classifyError, CONNECTION_FAILURES } from './errorCodes.ts';

/**
 * Runs a tool's call with the service's credentials and client, or says which of them is missing. Never
 * rejects: anything the call throws is returned as a typed failure. The model reads `badQuery` if the
 * service rejected the query itself.
 */
export async function callService<Creds, Client>(
  service: ConnectorService,
  creds: Creds | null,
  client: Client | undefined,
  call: (creds: Creds, client: Client) => Promise<ToolResult>,
  badQuery?: string,
): Promise<ToolResult> {
  const { notConfigured, unavailable } = CONNECTION_FAILURES[service];
  if (creds === null) return { ok: false, ...notConfigured };
  if (client === undefined) return { ok: false, ...unavailable };
  try {
    return await call(creds, client);
  } catch (error) {
    const text = errorText(error);
    const errorCode = classifyError(text);
    return { ok: false, errorCode, text: (errorCode === 'BAD_QUERY' && badQuery) || text };
  }
}

/**
 * For query languages that the model writes itself. Without this advice, it sends the same query again.
 */
export function badQueryAdvisory(service: string, language: string): string {
  return `${service} rejected this query as malformed (HTTP 400) — the ${language} syntax is invalid. Do NOT resend it; the identical query will fail again. Either fix the ${language} syntax, drop to plain keywords, or answer from what you already have.`;
}
