import { errorText } from '../../../shared/errors.ts';
import type { UserId } from '../../../shared/ids.ts';
import { textField } from '../../../shared/input.ts';
import { requestFor } from '../record/codingRun.ts';
import type { CodingAgentEvent } from '../record/relayContract.ts';
import { conversationRefOf } from '../run/runTelemetry.ts';
import type { PhoneRows } from './phoneRows.ts';
import type { CodingRelay } from './relay.ts';
import type { CodingSessions } from './sessions.ts';
import { saved } from './sessionUpdates.ts';
import type { CodingAgentStore } from './store.ts';

interface DrainParts {
  readonly store: CodingAgentStore;
  readonly relay: CodingRelay;
  readonly phone: PhoneRows;
  readonly sessions: CodingSessions;
}

/** Handles what the engineer's phone sends. */
interface CodingDrain {
  /**
   * Handles the rows that are waiting at the relay. Overlapping calls share one pass. Resolves to false
   * if they couldn't be fetched. Never rejects.
   */
  drain(): Promise<boolean>;
  /** Like `drain`, but handles everything that the phone had sent by now. */
  catchUp(): Promise<boolean>;
  /** For when the program ends. The remaining rows wait for its next start. */
  stop(): void;
}

export function createCodingDrain({ store, relay, phone, sessions }: DrainParts): CodingDrain {
  let pass: Promise<boolean> | undefined;
  let isStopped = false;

  async function drainOnce(): Promise<boolean> {
    // What the phone has sent can't answer anything that is asked after this.
    const asked = sessions.questionsOnPhone();
    const pending = await relay.pending();
    if (!pending) return false;
    const { userId, events } = pending;
    for (const event of events) {
      if (isStopped) return false;
      // An earlier pass handled this row, but couldn't report that to the relay.
      if (store.handledRows().includes(event.id)) continue;
      await handle(event, userId, asked).catch((error: unknown) =>
        console.warn('[coding-agent] relay event failed:', errorText(error)),
      );
      // A full disk must not hold up the next rows. Until the program ends, the row is also remembered
      // in memory.
      await store
        .putHandledRow(event.id)
        .catch((error: unknown) =>
          console.error('[coding-agent] a row could not be marked as handled:', errorText(error)),
        );
    }
    const ids = events.map(({ id }) => id);
    if (await relay.consume(userId, ids)) await saved(store.deleteHandledRows(ids));
    sessions.tellPhone();
    return true;
  }

  async function handle(
    event: CodingAgentEvent,
    userId: UserId,
    asked: ReturnType<CodingSessions['questionsOnPhone']>,
  ): Promise<void> {
    const { from, type, sessionRef: ref, data } = event;
    const owner = store.session(ref) ?? store.draft(ref);
    // An account only reaches the sessions that it started itself.
    if (owner && owner.userId !== userId) throw new Error(`${type} for somebody else's session`);
    if (from !== 'phone') {
      await handleResponse(event, userId);
    } else if (type === 'start') {
      const ticketKey = textField(data, 'ticketKey')?.trim().toUpperCase();
      const request = textField(data, 'request')?.trim() || (ticketKey && requestFor(ticketKey));
      if (!request) throw new Error('start without a request');
      await sessions.prepare({
        ref,
        request,
        ticketKey,
        target: textField(data, 'target'),
        origin: 'phone',
        userId,
        conversation: conversationRefOf(data['conversation']),
      });
    } else if (type === 'reply') {
      const text = textField(data, 'text') ?? '';
      const question = asked.get(ref);
      if (question !== undefined && sessions.answer(ref, question, text)) return;
      sessions.input(ref, text, 'phone', conversationRefOf(data['conversation']));
    } else if (type === 'interrupt') {
      await sessions.stop(ref);
    }
  }

  async function handleResponse(event: CodingAgentEvent, userId: UserId): Promise<void> {
    const { id, type, sessionRef: ref, response } = event;
    if (type === 'permission' && response) {
      await sessions.answerPermission(ref, response['allow'] === true, { row: id });
    }
    if (type !== 'confirm') return;
    const draft = store.draft(ref);
    switch (textField(response, 'action')) {
      case 'start':
        await startOrReport(ref, userId);
        break;
      case 'cancel':
        await sessions.cancelDraft(ref);
        break;
      case 'edit': {
        const request = textField(response, 'request')?.trim();
        if (!draft || !request) break;
        const { ticketKey, target, targetName, repoPath, conversation } = draft;
        // Another repository's folder may have the same name.
        const [repo = targetName] =
          Object.entries(store.settings().repoMap).find(([, path]) => path === repoPath) ?? [];
        await sessions.prepare({
          ref,
          request,
          ticketKey: ticketKey ?? undefined,
          target: target === 'scratch' ? target : repo,
          origin: 'phone',
          userId,
          conversation,
        });
      }
    }
  }

  async function startOrReport(ref: string, userId: UserId): Promise<void> {
    const draft = store.draft(ref);
    try {
      await sessions.start(ref, userId);
    } catch (error) {
      const [reason] = errorText(error).split('\n', 1);
      await phone.confirm(userId, {
        ref,
        request: draft?.request ?? '',
        ticketKey: draft?.ticketKey ?? null,
        ticketSummary: draft?.ticketSummary ?? '',
        target: draft?.target ?? 'repo',
        targetName: draft?.targetName ?? null,
        baseBranch: null,
        worktree: null,
        brief: '',
        problem: `Couldn't start: ${reason}`,
      });
    }
  }

  async function drain(): Promise<boolean> {
    pass ??= drainOnce()
      .catch((error: unknown) => {
        console.warn('[coding-agent] relay pass failed:', errorText(error));
        return false;
      })
      .finally(() => (pass = undefined));
    return await pass;
  }

  return {
    stop: () => void (isStopped = true),
    drain,
    async catchUp() {
      // It may have asked the relay too early.
      await pass;
      return await drain();
    },
  };
}
