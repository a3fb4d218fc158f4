import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import type { MessageRouter } from '../../bridge/router.ts';
import type { JiraService } from '../../core/connectors/clients/jira.ts';
import type { CredentialSource } from '../../core/connectors/connectorDeps.ts';
import { createGoogleClient } from '../../core/providers/google/client.ts';
import type { CodingSessionReader } from '../../core/tools/codingSessionReader.ts';
import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import { kelvoCorpusRoot } from '../../data/recording/corpusRoot.ts';
import { type Env, envText } from '../../shared/env.ts';
import type { UserId } from '../../shared/ids.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import { terminalPath } from '../../shared/terminalPath.ts';
import { type CodingAgentActions, isShownTo, registerCodingAgentIpc } from './channels.ts';
import { jiraTickets } from './jiraTickets.ts';
import { codingModel } from './run/codingModel.ts';
import { createPlanner } from './run/planner.ts';
import { createRunStarter, type RunStarterParts } from './run/runStarter.ts';
import { createInWorktree } from './sandbox/inWorktree.ts';
import { sandboxProgram } from './sandbox/profile.ts';
import { devTicketSource } from './sessions/devTickets.ts';
import { createCodingDrain } from './sessions/drain.ts';
import { createPhoneRows } from './sessions/phoneRows.ts';
import { createCodingSessionReader } from './sessions/readCodingSessions.ts';
import { createCodingRelay } from './sessions/relay.ts';
import { createSessionLog, sessionLogDir } from './sessions/sessionLog.ts';
import { createCodingSessions } from './sessions/sessions.ts';
import {
  codingAgentStorePath,
  createCodingAgentStore,
  fileStorePersistence,
} from './sessions/store.ts';
import type { CodingPageEvent } from './sessions/views.ts';

interface CodingAgentParts extends Pick<RunStarterParts, 'contextTools' | 'engineerName'> {
  readonly router: MessageRouter;
  readonly userData: string;
  /**
   * Worktrees and new projects are created below this folder, where the engineer's own tools can find
   * them.
   */
  readonly home: string;
  readonly isPackaged: boolean;
  readonly relayUrl: string;
  readonly account: SignedInAccount;
  readonly keyStore: CredentialSource | undefined;
  readonly jira: Pick<JiraService, 'getTicket'>;
  readonly telemetry: TelemetrySink;
  readonly keepAwake: () => () => void;
  /** Called when the last run has ended. */
  readonly onIdle: () => void;
  readonly actions: CodingAgentActions;
  readonly pageUrl: string;
  /** Sends an event to every open copy of the local page. */
  readonly push: (event: CodingPageEvent) => void;
  readonly env?: Env;
}

/** The coding agent, as the rest of the program knows it. */
export interface CodingAgent {
  /** Returns what the agents that work for this user may see of the sessions. */
  reader(userId: UserId): CodingSessionReader;
  /** Fetches and handles what the phone has sent. */
  drain(): void;
  /** Returns whether a run is active. */
  isActive(): boolean;
  /** Resolves once all runs have ended and the phone knows. Undefined if none is active. */
  stop(): Promise<void> | undefined;
}

const POLL_MS = 30_000;
/** Used while no run is active and nothing is waiting for the engineer. */
const IDLE_POLL_MS = 5 * 60_000;

export async function startCodingAgent(parts: CodingAgentParts): Promise<CodingAgent> {
  const { userData, isPackaged, account, keyStore, engineerName, env = process.env } = parts;
  const store = await createCodingAgentStore(fileStorePersistence(codingAgentStorePath(userData)));
  const log = createSessionLog(sessionLogDir(userData));
  const relay = createCodingRelay({ relayUrl: parts.relayUrl, account });
  const phone = createPhoneRows(relay, store);

  const client = () => {
    const apiKey = keyStore?.get('google') || envText(env, 'GOOGLE_GENERATIVE_AI_API_KEY');
    return apiKey ? createGoogleClient({ apiKey }) : undefined;
  };
  const model = () => codingModel(env);
  const readText = (path: string) => readFile(path, 'utf8');
  const devTickets = devTicketSource(isPackaged, env['KELVO_CODING_AGENT_TICKETS'], readText);
  if (devTickets) console.log('[coding-agent] DEV ticket file in use instead of JIRA');

  const sandbox = {
    sandboxExec: sandboxProgram(isPackaged, env),
    // Keys and meetings. These are usually in the home folder, where commands can't read anything
    // anyway.
    hidden: [userData, kelvoCorpusRoot(env)],
  };
  const inWorktree = createInWorktree(sandbox);
  const sessions = createCodingSessions({
    store,
    log,
    phone,
    hearPhone: async () => store.settings().enabled && (await inbox.catchUp()),
    fetchTicket: devTickets ?? jiraTickets(parts.jira, keyStore),
    plan: createPlanner({ client, model, engineerName }),
    workspace: join(parts.home, 'Kelvo', 'coding'),
    shellPath: terminalPath,
    startRun: createRunStarter({
      client,
      model,
      contextTools: parts.contextTools,
      engineerName,
      ...sandbox,
    }),
    inWorktree,
    keepAwake: parts.keepAwake,
    onIdle: parts.onIdle,
    telemetry: parts.telemetry,
  });
  const currentUser = () => account.pageUser() ?? null;
  sessions.on((event) => {
    const isOwn = event.type !== 'session' || isShownTo(currentUser(), store.session(event.ref));
    if (isOwn) parts.push(event);
  });
  registerCodingAgentIpc(parts.router, {
    sessions,
    store,
    actions: parts.actions,
    pageUrl: parts.pageUrl,
    currentUser,
    // A page may be open in a separate window.
    onSettings: () => parts.push({ type: 'sessions' }),
  });

  const inbox = createCodingDrain({ store, relay, phone, sessions });
  // Measured by a clock that nobody can turn back.
  let drainedAt = -Infinity;
  const drain = (): void => {
    if (!store.settings().enabled) return;
    drainedAt = performance.now();
    void inbox.drain();
  };
  const poll = setInterval(() => {
    const isWaiting = store.sessions().some(({ state }) => state === 'waiting');
    const isOpen = sessions.isActive() || isWaiting || store.hasDrafts();
    if (isOpen || performance.now() - drainedAt >= IDLE_POLL_MS) drain();
  }, POLL_MS).unref();
  account.onCurrent(() => {
    // Makes open pages show this account's sessions.
    parts.push({ type: 'sessions' });
    phone.sendAgain();
    drain();
  });

  return {
    reader: (userId) =>
      createCodingSessionReader(
        {
          sessions: sessions.list,
          events: log.read,
          inWorktree,
          engineer: engineerName(userId),
        },
        userId,
      ),
    drain,
    isActive: sessions.isActive,
    stop() {
      clearInterval(poll);
      inbox.stop();
      const isActive = sessions.isActive();
      const ended = sessions.shutdown().then(phone.settled);
      return isActive ? ended : undefined;
    },
  };
}
