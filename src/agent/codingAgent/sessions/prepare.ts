/*
 * Turns a request for coding work into a card to confirm and, if nothing prevents it, a stored
 * draft with the same ref. The checks run in a fixed order: the setting, then the ticket, then the
 * folder. The first that fails returns a card with a problem and leaves no draft. After them, the
 * plan and the current branch are fetched side by side, and the draft is stored before its card is
 * returned.
 */
import { existsSync } from 'node:fs';
import { basename } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import type { UserId } from '../../../shared/ids.ts';
import { currentBranch } from '../git/refs.ts';
import type { CodingOrigin, ConversationRef } from '../record/codingSession.ts';
import { MACHINE } from '../record/engineerName.ts';
import type { Plan } from '../run/planner.ts';
import { templateBrief } from './brief.ts';
import type { CodingTicket, FetchTicket } from './devTickets.ts';
import { baseNameOf } from './names.ts';
import { type CodingAgentStore, projectKeyOf } from './store.ts';
import type { CodingConfirmView } from './views.ts';
import { missingFolder, uniqueName } from './workFolder.ts';

export interface CodingRequest {
  /** The ref that the session will have. */
  readonly ref: string;
  readonly request: string;
  readonly ticketKey?: string | undefined;
  /** The project key or folder name of a mapped repository, or "scratch". */
  readonly target?: string | undefined;
  readonly origin: CodingOrigin;
  /** The account that makes the request. */
  readonly userId: UserId | null;
  readonly conversation?: ConversationRef | undefined;
}

export interface PrepareParts {
  readonly store: CodingAgentStore;
  readonly fetchTicket: FetchTicket;
  readonly plan: Plan;
  /** Where the sessions' folders are created. */
  readonly workspace: string;
}

/** Works out what a request means, and stores it as a draft unless something prevents it. */
export async function prepareSession(
  { store, fetchTicket, plan, workspace }: PrepareParts,
  { ref, request, origin, userId, conversation, ...wanted }: CodingRequest,
): Promise<CodingConfirmView> {
  // Blank input has to become null, not an empty string, because later steps test for null: "
  // qpx-7 " gives "QPX-7", and "  " gives null.
  const ticketKey = wanted.ticketKey?.trim().toUpperCase() || null;
  const wantedTarget = wanted.target?.trim() || null;
  // "scratch" wins in any letter case, even next to a ticket. A request with neither target nor
  // ticket is scratch too, while a ticket alone means a repository.
  const isScratch = wantedTarget?.toLowerCase() === 'scratch' || !(wantedTarget || ticketKey);
  const target = isScratch ? 'scratch' : 'repo';
  let ticket: CodingTicket | undefined;

  // Reads `ticket` when it is called, so a card blocked after the fetch still shows the summary,
  // and one blocked earlier has an empty one.
  const blocked = (problem: string): CodingConfirmView => ({
    ref,
    request,
    ticketKey,
    ticketSummary: ticket?.summary ?? '',
    target,
    targetName: null,
    baseBranch: null,
    worktree: null,
    brief: '',
    problem,
  });

  if (!store.settings().enabled) {
    return blocked(`The coding agent is off on your ${MACHINE}. Turn it on in Kelvo Settings.`);
  }
  if (ticketKey) {
    const found = await fetchTicket(ticketKey);
    if (!found.ok) return blocked(found.error);
    ticket = found.ticket;
  }
  // The empty key is never looked up: without a ticket, a request that isn't scratch has a target,
  // and then findRepo goes by that name alone.
  const repoPath = isScratch ? null : findRepo(store, wantedTarget, ticketKey ?? '');
  if (repoPath !== null && typeof repoPath !== 'string') return blocked(repoPath.problem);
  if (repoPath !== null && !existsSync(repoPath)) return blocked(missingFolder(repoPath));

  const baseName = baseNameOf(ticketKey, request);
  const place = { target, repoPath, targetName: repoPath ? basename(repoPath) : baseName } as const;
  const worktreeName = await uniqueName(workspace, store.sessions(), place, baseName);
  // A new project's folder may need another name than baseName if that is taken. The card and the
  // planner get the final name, while the draft's targetName stays baseName.
  const shownName = isScratch ? worktreeName : place.targetName;
  // A failed plan is only logged and yields undefined, so it doesn't block the request. A
  // rejection from currentBranch isn't caught here and would end the preparation before a draft
  // exists.
  const [planned, baseBranch] = await Promise.all([
    plan({ userId, request, ticket, targetName: shownName, scratch: isScratch }).catch(
      (error: unknown) => {
        console.warn('[coding-agent] plan failed, using the template line:', errorText(error));
      },
    ),
    repoPath === null ? undefined : currentBranch(repoPath),
  ]);
  // An empty plan also falls back to the template, hence `||`.
  const brief = planned || templateBrief({ ticketKey, target, targetName: shownName });
  const ticketSummary = ticket?.summary ?? '';
  await store.putDraft({
    ref,
    origin,
    userId,
    ticketKey,
    ticketSummary,
    request,
    ...place,
    baseBranch,
    worktreeName,
    brief,
    ...(conversation && { conversation }),
    createdAt: new Date().toISOString(),
  });
  return {
    ref,
    request,
    ticketKey,
    ticketSummary,
    target,
    targetName: shownName,
    baseBranch: baseBranch ?? null,
    worktree: worktreeName,
    brief,
    problem: null,
  };
}

/** Returns the mapped folder, or why there is none. */
function findRepo(
  store: CodingAgentStore,
  name: string | null,
  ticketKey: string,
): string | { readonly problem: string } {
  // Without a name, the ticket's project decides. A given name takes precedence, and the ticket's
  // mapping is then not consulted, even if the name isn't found.
  if (name === null) {
    const problem = `No repo folder is set for JIRA project ${projectKeyOf(ticketKey)}. Set it in Kelvo Settings at your desk.`;
    return store.repoFor(ticketKey) ?? { problem };
  }
  const found = store.repoNamed(name);
  if (found) return found.path;
  // Lists what could have been asked for, so a key QPX mapped to /code/footer reads "QPX
  // (footer)".
  const mapped = Object.entries(store.settings().repoMap).map(
    ([key, path]) => `${key} (${basename(path)})`,
  );
  const hint =
    mapped.length > 0 ? `Mapped: ${mapped.join(', ')}.` : 'Map one in Kelvo Settings at your desk.';
  return { problem: `No mapped repo called "${name}". ${hint}` };
}
