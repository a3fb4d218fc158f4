/*
 * Connects the page's requests to the stores of the user that each request names. Requests pass
 * through `handle`, which finds the user, and then usually open that user's memory with
 * `manager.forUser`. Enrichment and migration are instead passed to functions from the options,
 * and if one is missing, its channel refuses every request. Most failures become a refusal with a
 * short text, but those of the status and debug channels reject the request.
 */
import type { Answer, Refusal } from '../../bridge/answers.ts';
import type { RequestChannel, ChannelReplies } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import {
  asRecord,
  meetingIdOf,
  textField,
  type UnknownRecord,
  userIdOf,
} from '../../shared/input.ts';
import { getMeetingAnalysis, listMeetings, unlearntFrom } from './analysisStore.ts';
import { lastRepairedAt } from './damagedFile.ts';
import { logUnreadableMemory } from './failureLog.ts';
import type { MemoryManager, UserMemory } from './memoryManager.ts';
import { readProjectMemory } from './projectMemory.ts';
import type { SeriesFields } from './seriesStore.ts';

/** The page receives the reply unchanged. */
export type EnrichMeeting = (
  userId: UserId,
  meetingId: MeetingId,
  localUserName: string | undefined,
  series: SeriesFields,
) => Promise<ChannelReplies['memory:enrichMeeting']>;

export interface MemoryIpcOptions {
  readonly manager: Pick<MemoryManager, 'forUser'>;
  /** Whether the page gets the channel that writes a record and sends it immediately. */
  readonly isDev: boolean;
  /**
   * Without it the channel still exists, but refuses every request.
   */
  readonly enrichMeeting?: EnrichMeeting | undefined;
  /** Imports the project memory from the back end. The page receives the reply unchanged. */
  readonly migrateProjectMemory?:
    | ((userId: UserId) => Promise<ChannelReplies['memory:migrateProjectMemory']>)
    | undefined;
  /** Called after an enrichment has added to a user's project memory. */
  readonly onMemoryChanged?: ((userId: UserId) => unknown) | undefined;
}

/**
 * Limits `handle` to the channels of the contract with one of these four prefixes; any other name
 * doesn't compile.
 */
type MemoryChannel = Extract<
  RequestChannel,
  `${'memory' | 'transcript' | 'projectMemory' | 'meetings'}:${string}`
>;

const refusal = (error: string): Refusal => ({ ok: false, error });
const USER_REQUIRED = refusal('userId required');
const MEETING_REQUIRED = refusal('meetingId required');

/** Gives the page access to the memory of meetings. Each request names its user. */
export function registerMemoryIpc(router: MessageRouter, options: MemoryIpcOptions): void {
  const { manager, isDev, enrichMeeting, migrateProjectMemory, onMemoryChanged } = options;

  /**
   * Registers a handler that needs a user. Any other request is refused before a partition is opened.
   */
  function handle<Channel extends MemoryChannel>(
    channel: Channel,
    answer: (
      userId: UserId,
      input: UnknownRecord,
    ) => ChannelReplies[Channel] | Promise<ChannelReplies[Channel]>,
  ): void {
    // The router is given the union of all these channels and replies. That a reply belongs to its
    // own channel is checked by the signature of `handle`.
    router.handle<MemoryChannel, ChannelReplies[MemoryChannel]>(channel, (_event, input) => {
      const userId = userIdOf(input);
      return userId ? answer(userId, asRecord(input)) : USER_REQUIRED;
    });
  }

  // Opens the user's memory and puts the fields of the answer next to `ok`. The page learns only
  // that reading failed; the cause goes to the log.
  async function read<Fields extends object>(
    userId: UserId,
    answer: (memory: UserMemory) => Fields | Promise<Fields>,
  ): Promise<Answer<Fields>> {
    try {
      // Both awaits must stay inside the `try`, or a rejected promise would get past the `catch`.
      return { ok: true, ...(await answer(await manager.forUser(userId))) };
    } catch (error) {
      logUnreadableMemory(error);
      return refusal('read failed');
    }
  }

  handle('memory:status', async (userId) => {
    const { store, db } = await manager.forUser(userId);
    // Repairs are remembered by the path of the file, which is what `db.name` contains.
    return { ok: true, ...store.count(), repairedAt: lastRepairedAt(db.name) };
  });

  handle('projectMemory:get', (userId) =>
    read(userId, async ({ db }) => ({ data: await readProjectMemory(db) })),
  );

  handle('meetings:list', (userId) =>
    read(userId, async ({ store }) => ({ meetings: await listMeetings(store) })),
  );

  handle('meetings:getAnalysis', (userId, input) => {
    const meetingId = meetingIdOf(input);
    if (!meetingId) return MEETING_REQUIRED;
    // Spreading `false` adds nothing, so `isUnlearnt` is either true or absent.
    return read(userId, ({ store }) => ({
      analysis: getMeetingAnalysis(store, meetingId),
      ...(unlearntFrom(store, meetingId) !== undefined && { isUnlearnt: true }),
    }));
  });

  // The channel is registered in both cases, so that the page gets a refusal and not a missing
  // handler. This one goes directly to the router and needs no user.
  if (!enrichMeeting) {
    router.handle('memory:enrichMeeting', () => refusal('enrichment not available'));
  } else {
    handle('memory:enrichMeeting', async (userId, input) => {
      const meetingId = meetingIdOf(input);
      if (!meetingId) return MEETING_REQUIRED;
      // Null and missing are kept apart for `seriesMasterId`: null stays null, while a missing
      // value or one such as 7 becomes undefined.
      const series: SeriesFields = {
        title: textField(input, 'title'),
        seriesMasterId:
          input['seriesMasterId'] === null ? null : textField(input, 'seriesMasterId'),
        startedAt: textField(input, 'startedAt'),
      };
      try {
        const localUserName = textField(input, 'localUserName');
        const reply = await enrichMeeting(userId, meetingId, localUserName, series);
        // Only a successful reply has `entriesAdded`. The listener is awaited, so the page gets
        // its reply after the listener has finished.
        if (reply.ok && reply.entriesAdded > 0) await reportChange(userId);
        return reply;
      } catch {
        return refusal('enrichment failed');
      }
    });
  }

  // Has its own `catch`, because an error from here would otherwise reach the one in the handler
  // and turn a successful enrichment into "enrichment failed".
  async function reportChange(userId: UserId): Promise<void> {
    try {
      await onMemoryChanged?.(userId);
    } catch {
      // The enrichment is valid, even if its listener fails.
    }
  }

  handle('transcript:append', async (userId, input) => {
    const meetingId = meetingIdOf(input);
    if (!meetingId) return MEETING_REQUIRED;
    const segments: unknown[] = Array.isArray(input['segments']) ? input['segments'] : [];
    try {
      const { transcripts } = await manager.forUser(userId);
      await transcripts.append(meetingId, segments);
      // Counts what was sent, including segments that the store left out.
      return { ok: true, count: segments.length };
    } catch (error) {
      // An empty message, or a thrown value that isn't an Error, gives "append failed".
      return refusal((error instanceof Error && error.message) || 'append failed');
    }
  });

  if (!migrateProjectMemory) {
    router.handle('memory:migrateProjectMemory', () => refusal('migration not available'));
  } else {
    handle('memory:migrateProjectMemory', async (userId) => {
      try {
        // Without `await`, a rejection would bypass the `catch` below.
        return await migrateProjectMemory(userId);
      } catch {
        return refusal('migration failed');
      }
    });
  }

  // Whatever is registered after this line exists only in development.
  if (!isDev) return;
  handle('memory:debugAppend', async (userId, input) => {
    const { store, sync } = await manager.forUser(userId);
    const payload = { note: textField(input, 'note') ?? 'debug', at: Date.now() };
    // Appended before `drainAll`, so that the new record is already waiting when the sending
    // starts.
    const { id, seq } = store.append({ recordType: 'debug', userId, payload });
    return { ok: true, id, seq, ...(await sync.drainAll()) };
  });
}
