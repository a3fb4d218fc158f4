import { join } from 'node:path';

import { onTestFinished, vi } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import type { UserId } from '../../../shared/ids.ts';
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import type { CodingRunOutcome, CodingRunRequest } from '../record/codingRun.ts';
import type { CodingAgentEvent, DesktopRow } from '../record/relayContract.ts';
import { createInWorktree } from '../sandbox/inWorktree.ts';
import { createCodingDrain } from './drain.ts';
import { createPhoneRows } from './phoneRows.ts';
import { createSessionLog } from './sessionLog.ts';
import { createCodingSessions } from './sessions.ts';
import { codingAgentStorePath, createCodingAgentStore, fileStorePersistence } from './store.ts';

/** A run in which the test takes the place of the model and its tools. */
interface TestRun extends CodingRunRequest {
  end(outcome?: Partial<CodingRunOutcome>): void;
  isStopped: boolean;
}

interface Posted {
  readonly userId: UserId;
  readonly ref: string;
  readonly type: string;
  readonly data: Readonly<Record<string, unknown>>;
}

const newRepository = testRepositories(({ commit }) => commit('first', { 'a.txt': 'a\n' }));

/**
 * Creates sessions with real files and a real repository, `QPX`. Using the same folder again stands for
 * the next start.
 */
export async function setUpSessions({
  folder = newTestFolder(),
  repository = undefined as TestRepository | undefined,
  /** The account whose phone can be reached. */
  userId = 'aase' as UserId | undefined,
} = {}) {
  const repo = repository ?? (await newRepository());
  const store = await createCodingAgentStore(fileStorePersistence(codingAgentStorePath(folder)));
  await store.setEnabled(true);
  await store.setRepo('QPX', repo.folder);

  const runs: TestRun[] = [];
  const posted: Posted[] = [];
  const telemetry: TelemetryEvent[] = [];
  const relay = {
    userId,
    rows: [] as CodingAgentEvent[],
    isConsuming: true,
    asked: 0,
    async post(userId: UserId, { sessionRef: ref, type, data }: DesktopRow) {
      if (userId !== this.userId) return null;
      posted.push({ userId, ref, type, data });
      return `row-${posted.length}`;
    },
    async pending() {
      this.asked += 1;
      return this.userId ? { userId: this.userId, events: [...this.rows] } : undefined;
    },
    async consume(_userId: UserId, ids: readonly string[]) {
      if (this.isConsuming) this.rows = this.rows.filter(({ id }) => !ids.includes(id));
      return this.isConsuming;
    },
  };
  const awake = { holds: 0 };
  const onIdle = vi.fn();
  const phone = createPhoneRows(relay, store);
  const workspace = join(folder, 'coding');
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  const sessions = createCodingSessions({
    store,
    phone,
    hearPhone: () => inbox.catchUp(),
    workspace,
    log: createSessionLog(join(folder, 'coding-sessions')),
    fetchTicket: async (key) =>
      key === 'QPX-7'
        ? { ok: true, ticket: { key, summary: 'The  footer', description: '', comments: [] } }
        : { ok: false, error: `Couldn't find ${key} in JIRA.` },
    plan: async () => undefined,
    shellPath: async () => '/bin',
    keepAwake() {
      awake.holds += 1;
      return () => void (awake.holds -= 1);
    },
    telemetry: { emit: async (event) => void telemetry.push(event) },
    onIdle,
    inWorktree: createInWorktree({ sandboxExec, hidden: [] }),
    startRun(_session, request) {
      let settle: (outcome: CodingRunOutcome) => void;
      const done = new Promise<CodingRunOutcome>((resolve) => (settle = resolve));
      const run: TestRun = {
        ...request,
        isStopped: false,
        end: (outcome) =>
          settle({
            status: 'finished',
            message: 'Done.',
            costUsd: 0.5,
            events: [],
            lastSeq: 0,
            modelTurns: 1,
            ...outcome,
          }),
      };
      runs.push(run);
      return {
        done,
        stop() {
          run.isStopped = true;
          run.end({ status: 'stopped', message: '' });
        },
      };
    },
  });
  const inbox = createCodingDrain({ store, relay, phone, sessions });
  onTestFinished(async () => {
    const log = vi.spyOn(console, 'log').mockReturnValue();
    await sessions.shutdown();
    log.mockRestore();
    // Some saves aren't awaited. They run in order, so once this one is done, they all are.
    await store.setEnabled(store.settings().enabled);
  });
  /** Ends everything as the program does when it quits. */
  const quit = async (): Promise<void> => {
    await sessions.shutdown();
    await phone.settled();
  };
  const until = async (isTrue: () => unknown): Promise<void> => {
    while (!isTrue()) await new Promise((resolve) => setTimeout(resolve, 2));
  };
  const run = async (index: number): Promise<TestRun> => {
    await until(() => runs[index]);
    return runs[index]!;
  };
  const prepare = (
    own: { ref?: string; request?: string; ticketKey?: string; target?: string } = {},
  ) =>
    sessions.prepare({
      ref: 's1',
      request: 'Fix the footer',
      ...own,
      origin: 'desk',
      userId: 'aase',
    });
  return {
    folder,
    repository: repo,
    workspace,
    store,
    sessions,
    runs,
    relay,
    posted,
    telemetry,
    awake,
    onIdle,
    ...inbox,
    /** Returns the types of the rows that the phone got. */
    postedTypes: () => posted.map(({ type }) => type),
    quit,
    until,
    run,
    prepare,
    /** Starts a session, and returns its run. */
    async start(own: Parameters<typeof prepare>[0] = { ticketKey: 'QPX-7' }): Promise<TestRun> {
      const index = runs.length;
      const { ref } = await prepare(own);
      await sessions.start(ref, 'aase');
      return await run(index);
    },
  };
}
