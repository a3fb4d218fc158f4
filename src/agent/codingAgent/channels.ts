import { randomUUID } from 'node:crypto';

import type { Refusal } from '../../bridge/answers.ts';
import type { RequestChannel, AnswerFields, ChannelReplies } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import { errorText } from '../../shared/errors.ts';
import type { UserId } from '../../shared/ids.ts';
import { documentUrl } from '../../trust/appOrigin.ts';
import { OPEN_IN_APPS, type OpenInApp } from './openInApps.ts';
import type { CodingSessionRecord } from './record/codingSession.ts';
import type { CodingSessions } from './sessions/sessions.ts';
import type { CodingAgentStore } from './sessions/store.ts';
import { checkRepository } from './sessions/workFolder.ts';

/** Actions outside the page. */
export interface CodingAgentActions {
  /**
   * Returns the folder of a connected repository, or, without an id, the one that the engineer chooses.
   * Undefined if there is none.
   */
  pickFolder(repoId?: string): Promise<string | undefined>;
  /** Shows the local page in a window of its own. */
  openPage(): void;
  /** Shows the main window, with the web app as it was left. */
  backToApp(): void;
  /** Like `backToApp`, but shows the settings from which the local page was opened. */
  openSettings(): void;
  /** Shows one session in a separate window. */
  popOut(ref: string): void;
  openIn(folder: string, app: OpenInApp): Promise<void>;
}

interface CodingAgentChannelParts {
  readonly sessions: CodingSessions;
  readonly store: CodingAgentStore;
  readonly actions: CodingAgentActions;
  /** The address of the local page. */
  readonly pageUrl: string;
  /** Returns the user who is signed in. */
  readonly currentUser: () => UserId | null;
  /** Called when the agent was turned on or off, or a repository was mapped or removed. */
  readonly onSettings: () => void;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

const refuse = (error: string): Refusal => ({ ok: false, error });

/**
 * Returns whether this user may see the session. Two people may take turns on the machine, and a
 * session contains parts of its owner's meetings. While it isn't known who is signed in, for example
 * without a network, all sessions are shown.
 */
export function isShownTo(
  user: UserId | null,
  session: Pick<CodingSessionRecord, 'userId'> | null,
): boolean {
  return user === null || !session?.userId || session.userId === user;
}

export function registerCodingAgentIpc(
  router: MessageRouter,
  parts: CodingAgentChannelParts,
): void {
  registerSettings(router, parts);
  registerPage(router, parts);
}

/** The web app turns the agent on and maps repositories. It never drives a session. */
function registerSettings(
  router: MessageRouter,
  { sessions, store, actions, onSettings }: CodingAgentChannelParts,
): void {
  router.handle('coding-agent:get-settings', () => store.settings());
  router.handle('coding-agent:set-enabled', async (_event, enabled) => {
    if (typeof enabled !== 'boolean') return refuse('Invalid payload: boolean required');
    await store.setEnabled(enabled);
    onSettings();
    return { ok: true };
  });
  router.handle('coding-agent:pick-repo-folder', async (_event, projectKey, repoId) => {
    if (!isText(projectKey)) return refuse('Invalid payload: project key required');
    try {
      const path = await actions.pickFolder(isText(repoId) ? repoId : undefined);
      if (path === undefined) return { ok: false };
      await checkRepository(path);
      await store.setRepo(projectKey, path);
      await sessions.followRepository(path);
      onSettings();
      return { ok: true, path };
    } catch (error) {
      return refuse(errorText(error));
    }
  });
  router.handle('coding-agent:remove-repo', async (_event, projectKey) => {
    if (!isText(projectKey)) return refuse('Invalid payload: project key required');
    await store.removeRepo(projectKey);
    onSettings();
    return { ok: true };
  });
  router.handle('coding-agent:open', () => actions.openPage());
}

type PageChannel = Extract<RequestChannel, `coding-agent-page:${string}`>;

/** The local page drives the sessions. Errors are answered with a message for the engineer. */
function registerPage(
  router: MessageRouter,
  { sessions, store, actions, pageUrl, currentUser }: CodingAgentChannelParts,
): void {
  function handle<Channel extends PageChannel>(
    channel: Channel,
    task: (...args: unknown[]) => Promise<AnswerFields<Channel> | void>,
  ): void {
    router.handle(channel, async ({ senderFrame }, ...args) => {
      // Anything said to an agent can become a command on this machine, so external pages must not
      // reach it.
      if (documentUrl(senderFrame?.url ?? '') !== pageUrl) return refuse('forbidden');
      const [ref] = args;
      if (isText(ref) && !isShownTo(currentUser(), store.session(ref))) {
        return refuse('Unknown session.');
      }
      try {
        return { ok: true, ...(await task(...args)) } as ChannelReplies[Channel];
      } catch (error) {
        return refuse(errorText(error));
      }
    });
  }
  const onSession = (channel: PageChannel, task: (ref: string) => Promise<void> | void) =>
    handle(channel, async (ref) => {
      if (!isText(ref)) throw new Error('ref required');
      await task(ref);
    });

  handle('coding-agent-page:state', async () => ({
    ...store.settings(),
    sessions: store.sessions().filter((session) => isShownTo(currentUser(), session)),
  }));
  handle('coding-agent-page:attach', async (ref) => {
    if (!isText(ref)) throw new Error('ref required');
    return { view: await sessions.view(ref) };
  });
  handle('coding-agent-page:prepare', async (request, ticketKey, target) => {
    if (!isText(request) || request.trim() === '') throw new Error('Say what Kelvo should do.');
    const confirm = await sessions.prepare({
      ref: randomUUID(),
      request: request.trim(),
      ticketKey: isText(ticketKey) ? ticketKey : undefined,
      target: isText(target) ? target : undefined,
      origin: 'desk',
      userId: currentUser(),
    });
    return { confirm };
  });
  onSession('coding-agent-page:start', (ref) => sessions.start(ref, currentUser()));
  onSession('coding-agent-page:cancel-draft', sessions.cancelDraft);
  onSession('coding-agent-page:resume', sessions.resume);
  // Another question or command may have taken the place of the one that the engineer has read.
  handle('coding-agent-page:send-text', async (ref, text, question) => {
    if (!isText(ref) || !isText(text)) throw new Error('Invalid payload');
    if (!isText(question)) sessions.input(ref, text, 'desk');
    else if (!sessions.answer(ref, question, text)) throw new Error('already answered');
  });
  onSession('coding-agent-page:stop', sessions.stop);
  handle('coding-agent-page:answer-permission', async (ref, allow, id) => {
    if (!isText(ref) || typeof allow !== 'boolean' || !isText(id)) {
      throw new Error('Invalid payload');
    }
    if (!(await sessions.answerPermission(ref, allow, { id }))) throw new Error('already answered');
  });
  onSession('coding-agent-page:hand-off', sessions.handOff);
  onSession('coding-agent-page:delete', sessions.remove);
  handle('coding-agent-page:open-in', async (ref, appId) => {
    const app = OPEN_IN_APPS.find((known) => known === appId);
    if (!isText(ref) || !app) throw new Error('Invalid payload');
    await actions.openIn(sessions.folder(ref), app);
  });
  onSession('coding-agent-page:pop-out', actions.popOut);
  handle('coding-agent-page:back', async () => actions.backToApp());
  handle('coding-agent-page:open-settings', async () => actions.openSettings());
}
