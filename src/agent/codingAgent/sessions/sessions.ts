import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';

import type { UserId } from '../../../shared/ids.ts';
import { logText } from '../../../shared/text.ts';
import { headCommit } from '../git/refs.ts';
import { findWorktree } from '../git/worktrees.ts';
import type { CodingQuestion } from '../record/codingRun.ts';
import type {
  CodingDraft,
  CodingOrigin,
  CodingSessionRecord,
  ConversationRef,
} from '../record/codingSession.ts';
import { removeRunFolders } from '../sandbox/runFolders.ts';
import { followBranches } from './followBranches.ts';
import { titleOf } from './names.ts';
import { type CodingRequest, type PrepareParts, prepareSession } from './prepare.ts';
import type { PendingQuestion } from './questionQueue.ts';
import { createRuns, type RunsParts } from './runs.ts';
import { isSessionRef } from './sessionLog.ts';
import { createSessionUpdates, saved, type SessionUpdates } from './sessionUpdates.ts';
import { passOnCommits } from './submoduleCommits.ts';
import type { CodingConfirmView, CodingSessionView } from './views.ts';
import { checkRemovable, createWorkFolder, removeWorkFolder, unlock } from './workFolder.ts';

/** The approval that the engineer had in front of them: by its own id, or by its row on the phone. */
type SeenApproval = { readonly id: string } | { readonly row: string };

/**
 * The coding sessions, from a request to its review. Words alone never start anything: the engineer has
 * to press Start, and has to approve commands separately. Errors are messages for the engineer.
 */
export interface CodingSessions {
  readonly on: SessionUpdates['on'];
  /** Rejects if the ref isn't valid, or already belongs to a session. */
  prepare(request: CodingRequest): Promise<CodingConfirmView>;
  /**
   * Starts the session under this account. Resolves once the agent is at work. A second click changes
   * nothing.
   */
  start(ref: string, userId: UserId | null): Promise<void>;
  cancelDraft(ref: string): Promise<void>;
  /** Returns the ids of the questions that the phone can answer, by session. */
  questionsOnPhone(): ReadonlyMap<string, string>;
  /** Returns false if that question isn't open any more. */
  answer(ref: string, question: string, text: string): boolean;
  /**
   * Takes what the engineer says without being asked: a remark for the next turn, or the beginning of
   * another run.
   */
  input(ref: string, text: string, from: CodingOrigin, conversation?: ConversationRef): void;
  /** Returns false if that approval isn't open any more. */
  answerPermission(ref: string, allow: boolean, seen: SeenApproval): Promise<boolean>;
  stop(ref: string): Promise<void>;
  resume(ref: string): Promise<void>;
  /** Leaves the worktree to the engineer permanently. */
  handOff(ref: string): Promise<void>;
  /** Deletes the session, and also its folder and branch unless they were handed off. */
  remove(ref: string): Promise<void>;
  view(ref: string): Promise<CodingSessionView | null>;
  /** Returns all sessions with the branches that they have now. */
  list(): Promise<CodingSessionRecord[]>;
  /**
   * Sends the phone everything that the relay hasn't accepted yet. Call it once the phone has been
   * heard, since what it sends after a question may be its answer.
   */
  tellPhone(): void;
  /** Has to be called for a repository that the engineer has chosen: one of a session may have moved there. */
  followRepository(path: string): Promise<void>;
  /** Returns the session's folder. */
  folder(ref: string): string;
  /** Returns whether a run is active. */
  isActive(): boolean;
  /**
   * Ends all runs, and resolves once everything is recorded. The engineer can resume the sessions after the
   * next start.
   */
  shutdown(): Promise<void>;
}

export function createCodingSessions(parts: PrepareParts & RunsParts): CodingSessions {
  const { store, log, phone, workspace } = parts;
  const updates = createSessionUpdates(store, log);
  const runs = createRuns(parts, updates);
  const starting = new Map<string, Promise<void>>();
  /** Sessions that are being handed off or deleted. */
  const closing = new Map<string, Promise<void>>();

  for (const ref of store.justInterrupted()) {
    const session = sessionOf(ref);
    void unlock(session);
    void phone.send(session, 'interrupted', { reason: 'kelvo-restarted' });
    void updates.keepQuestion(ref);
  }

  function sessionOf(ref: string): CodingSessionRecord {
    const session = store.session(ref);
    if (!session) throw new Error('Unknown session.');
    return session;
  }

  async function begin(draft: CodingDraft, userId: UserId | null): Promise<void> {
    const { ref, origin, ticketKey, request, target, repoPath, baseBranch, conversation } = draft;
    const title = titleOf(draft.ticketSummary, request);
    const created = await createWorkFolder(workspace, store.sessions(), draft, title);
    const { notes, ...workFolder } = created;
    const now = new Date().toISOString();
    const session: CodingSessionRecord = {
      ref,
      origin,
      userId,
      ticketKey,
      title,
      request,
      target,
      repoPath,
      ...workFolder,
      baseSha: (await headCommit(workFolder.worktreePath)) ?? null,
      baseBranch,
      state: 'running',
      costUsd: 0,
      lastSeq: 0,
      createdAt: now,
      updatedAt: now,
    };
    const onDisk = [store.putSession(session), store.deleteDraft(ref)].map(saved);
    for (const text of notes) await updates.addNote(session, text);
    runs.launch(ref, { origin, conversation, isFirst: true });
    await Promise.all(onDisk);
  }

  /**
   * Ends the session's run, and then does something after which there won't be another one. If that fails,
   * the session goes on.
   */
  async function close(ref: string, work: () => Promise<void>): Promise<void> {
    // The session may only just be starting.
    const earlier = closing.get(ref) ?? starting.get(ref) ?? Promise.resolve();
    const done = earlier
      .catch(() => undefined)
      .then(async () => {
        const reportEnd = await runs.end(ref);
        try {
          await work();
        } catch (error) {
          reportEnd();
          throw error;
        }
      })
      .finally(() => closing.get(ref) === done && closing.delete(ref));
    closing.set(ref, done);
    await done;
  }

  async function removeSession(ref: string): Promise<void> {
    const isThis = (session: CodingSessionRecord) => session.ref === ref;
    await followBranches(store.sessions().filter(isThis), updates);
    const session = store.session(ref);
    if (!session) return;
    // It may have been handed off in the meantime.
    if (session.state !== 'handed-off') {
      // The engineer may have committed something there since the last run.
      await passOnCommits(session, parts.inWorktree);
      await removeWorkFolder(workspace, session);
      await removeRunFolders(await realpath(homedir()), session.worktreePath);
      void phone.send(session, 'handed-off', { branch: session.branch });
    }
    log.remove(ref);
    await store.deleteSession(ref);
    updates.note(session, 'deleted');
  }

  function input(...[ref, text, from, conversation]: Parameters<CodingSessions['input']>): void {
    const session = store.session(ref);
    if (!session || text.trim() === '') return;
    const closed = closing.get(ref);
    if (closed) {
      // If that fails, somebody still has to read them.
      void closed.catch(() => undefined).then(() => input(ref, text, from, conversation));
      return;
    }
    if (session.state === 'handed-off' || session.state === 'closed') {
      updates.note(session, `ignored ${from} input — session ${session.state}`);
      return;
    }
    const live = runs.live(ref);
    if (!live) {
      runs.launch(ref, { origin: from, conversation, words: text });
    } else {
      live.words.push(text);
      if (from === 'phone') live.questions.mayBeMissed();
      updates.notify({ type: 'sessions' });
    }
  }

  return {
    on: updates.on,

    async prepare(request) {
      const { ref, origin, userId } = request;
      // The phone chooses the ref, and files are named after it.
      if (!isSessionRef(ref)) throw new Error(`Invalid session ref: ${logText(ref, 200)}`);
      if (store.session(ref) || starting.has(ref)) throw new Error('This session has started.');
      const card = await prepareSession(parts, request);
      if (origin === 'phone') void phone.confirm(userId, card);
      return card;
    },

    async start(ref, userId) {
      if (runs.live(ref)) return;
      let start = starting.get(ref);
      if (!start) {
        const draft = store.draft(ref);
        if (!draft || store.session(ref)) {
          throw new Error('That confirm card has expired. Ask again.');
        }
        start = begin(draft, userId).finally(() => starting.delete(ref));
        starting.set(ref, start);
      }
      await start;
    },

    cancelDraft: (ref) => store.deleteDraft(ref),

    questionsOnPhone() {
      const open = runs.all().map(({ ref, questions }) => [ref, questions.open()] as const);
      return new Map(open.flatMap(([ref, asked]) => (asked?.isOnPhone ? [[ref, asked.id]] : [])));
    },

    answer(ref, question, text) {
      const live = runs.live(ref);
      return live !== undefined && !live.isStopped() && live.questions.answer(question, text);
    },

    input,

    async answerPermission(ref, allow, seen) {
      const approvals = runs.live(ref)?.approvals;
      const asked = approvals?.open();
      if (!approvals || !asked) return false;
      const isOnPhone = 'row' in seen;
      if (isOnPhone ? (await asked.row) !== seen.row : asked.id !== seen.id) return false;
      if (!approvals.answer(asked.id, allow)) return false;
      if (!isOnPhone) runs.clearOnPhone(sessionOf(ref), asked);
      return true;
    },

    async stop(ref) {
      await starting.get(ref)?.catch(() => undefined);
      runs.live(ref)?.stop();
      updates.notify({ type: 'sessions' });
    },

    async resume(ref) {
      await closing.get(ref)?.catch(() => undefined);
      const live = runs.live(ref);
      if (live?.isOver) await live.ended;
      const { state } = sessionOf(ref);
      if (state === 'handed-off') {
        throw new Error('This session was handed off; Kelvo no longer touches its worktree.');
      }
      if (state === 'closed') throw new Error('This session never started.');
      runs.launch(ref, { origin: 'desk' });
    },

    async handOff(ref) {
      if (sessionOf(ref).state === 'handed-off') return;
      await close(ref, async () => {
        const session = sessionOf(ref);
        if (session.state === 'handed-off') return;
        await removeRunFolders(await realpath(homedir()), session.worktreePath);
        void updates.update(ref, { state: 'handed-off', endNote: null });
        updates.notify({ type: 'sessions' });
        void phone.send(session, 'handed-off', { branch: session.branch });
      });
    },

    async remove(ref) {
      await starting.get(ref)?.catch(() => undefined);
      await store.deleteDraft(ref);
      const session = store.session(ref);
      if (session) {
        await checkRemovable(workspace, session);
        await close(ref, () => removeSession(ref));
      }
      updates.notify({ type: 'sessions' });
    },

    async view(ref) {
      const events = await log.read(ref);
      const record = store.session(ref);
      if (!record) return null;
      // Nobody may have to wait for git before they can stop a run.
      void followBranches([record], updates);
      const live = runs.live(ref);
      const running = live !== undefined && !live.isOver;
      const stopping = running && live.isStopped();
      // Nobody is waiting for the answer any more.
      const question = stopping ? undefined : live?.questions.open();
      const approval = stopping ? undefined : live?.approvals.open();
      return {
        record,
        running,
        stopping,
        question: question ? viewOf(question) : null,
        permission: approval ? { id: approval.id, ...approval.question } : null,
        queued: [...(live?.words ?? [])],
        events,
      };
    },

    async list() {
      await followBranches(store.sessions(), updates);
      return store.sessions();
    },

    tellPhone() {
      phone.sendAgain();
      for (const { questions, approvals } of runs.all()) {
        questions.sendAgain();
        approvals.sendAgain();
      }
    },

    async followRepository(path) {
      for (const { ref, repoPath, worktreePath } of store.sessions()) {
        const isLost = repoPath !== null && !existsSync(repoPath);
        if (isLost && (await findWorktree(path, worktreePath))) {
          await updates.update(ref, { repoPath: path });
        }
      }
    },

    folder: (ref) => sessionOf(ref).worktreePath,

    isActive: runs.isActive,
    shutdown: runs.shutdown,
  };
}

function viewOf({ id, question }: PendingQuestion<CodingQuestion>): CodingSessionView['question'] {
  const { question: text, ...rest } = question;
  return { id, text, ...rest };
}
