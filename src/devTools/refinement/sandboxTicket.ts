import {
  type AtlassianCreds,
  atlassianHeaders,
} from '../../core/connectors/clients/atlassianSite.ts';
import { httpRequest } from '../../shared/http.ts';
import { createQueue } from '../../shared/queue.ts';
import { AC_BEFORE, TICKET, ticketDescription, toDocument } from './refinementTicket.ts';

/** The only tracker that is ever written to. */
const SANDBOX_TRACKER = 'https://kelvo-sandbox.atlassian.net';

const TIMEOUT_MS = 15_000;

export interface SandboxTicket {
  edit(tapLine: string): Promise<void>;
  /** Restores the ticket to its state in the test world. It accepts no more edits after that. */
  restore(): Promise<void>;
}

/** Throws for any tracker but the sandbox. */
export function openSandboxTicket(creds: AtlassianCreds | null): SandboxTicket {
  if (creds?.serviceUrl !== SANDBOX_TRACKER) throw new Error('refusing: not the sandbox Jira');
  /** Otherwise an edit in progress could overwrite the restored text. */
  const inOrder = createQueue();
  let isClosed = false;
  const write = (tapLine: string): Promise<void> => inOrder(() => put(creds, tapLine));
  return {
    edit: (tapLine) =>
      isClosed ? Promise.reject(new Error('the ticket has already been restored')) : write(tapLine),
    restore() {
      isClosed = true;
      return write(AC_BEFORE);
    },
  };
}

async function put(creds: AtlassianCreds, tapLine: string): Promise<void> {
  const reply = await httpRequest(fetch, {
    url: `${SANDBOX_TRACKER}/rest/api/3/issue/${TICKET.key}`,
    method: 'PUT',
    headers: atlassianHeaders(creds),
    json: { fields: { description: toDocument(ticketDescription(tapLine)) } },
    timeoutMs: TIMEOUT_MS,
  });
  if (reply.ok && !/^\s*</.test(reply.text)) return;
  // A sign-in page also has status 200, but the ticket hasn't changed.
  throw new Error(`PUT ${TICKET.key} -> ${'reason' in reply ? reply.reason : reply.status}`);
}
