import {
  type AtlassianCreds,
  atlassianHeaders,
} from '../../core/connectors/clients/atlassianSite.ts';
import { httpRequest } from '../../shared/http.ts';
import { AC_BEFORE, TICKET, ticketDescription, toDocument } from './refinementTicket.ts';

/** No other tracker is ever written to. */
const SANDBOX_TRACKER = 'https://kelvo-sandbox.atlassian.net';

const TIMEOUT_MS = 15_000;

export interface SandboxTicket {
  edit(tapLine: string): Promise<void>;
  /** Leaves the ticket as the test world has it, and takes no edit any more. */
  putBack(): Promise<void>;
}

/** Throws for any tracker but the sandbox. */
export function openSandboxTicket(creds: AtlassianCreds | null): SandboxTicket {
  if (creds?.serviceUrl !== SANDBOX_TRACKER) throw new Error('refusing: not the sandbox Jira');
  let last: Promise<unknown> = Promise.resolve();
  let isClosed = false;
  // One after the other: an edit that is under way would win over the text that is put back.
  const write = (tapLine: string): Promise<void> => {
    const edit = last.then(() => put(creds, tapLine));
    last = edit.catch(() => undefined);
    return edit;
  };
  return {
    edit: (tapLine) =>
      isClosed ? Promise.reject(new Error('the ticket is put back already')) : write(tapLine),
    putBack() {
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
  // A sign-in page answers with 200 as well, and the ticket isn't changed.
  throw new Error(`PUT ${TICKET.key} -> ${'reason' in reply ? reply.reason : reply.status}`);
}
