/*
 * Answers the page's `voiceprint:` requests by joining two sources: a meeting's live voices, which
 * come from `voicesFor`, and the voiceprint store in the user's memory file. A handler first turns
 * the untyped input into checked values with the `read...` functions, which throw if a field is
 * absent, and only then looks up a voice or opens the store. Handlers report failure by throwing,
 * and `handle` turns that into the reply. Naming takes two requests: `voiceprint:name` proposes a
 * voice under a name, and `voiceprint:resolve` confirms, declines or forgets it.
 */
import type { RequestChannel, AnswerFields, ChannelReplies } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import { roundTo } from '../../shared/figures.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import {
  asRecord,
  meetingIdOf,
  textField,
  type UnknownRecord,
  userIdOf,
} from '../../shared/input.ts';
import { isPersonName } from '../asr/roster/personName.ts';
import type { MeetingVoices, VoiceCluster } from './meetingVoices.ts';
import { nameCandidates } from './nameCandidates.ts';
import { excerptsToWav } from './voicePlayback.ts';
import { ENROLMENT_MIN_SECONDS } from './voiceprintEnrolment.ts';
import { createVoiceprintStore, type VoiceprintStore } from './voiceprintStore.ts';
import { describeVoice, namedVoices, partKeyFor } from './voiceReplies.ts';

export interface VoiceprintIpcDeps {
  /** Opens the connection to the user's memory file. Resolves to null if it can't be opened. */
  readonly dbFor: (userId: UserId) => Promise<MemoryDb | null>;
  /** Returns the voices that were heard in the meeting's live windows. */
  readonly voicesFor: (userId: UserId, meetingId: MeetingId) => MeetingVoices | undefined;
  /** Whether this machine has the model that distinguishes voices. */
  readonly hasModel?: () => boolean;
  /** Who was invited to the meeting. */
  readonly attendeesFor?: NamesOfMeeting | undefined;
  /** Who is named in the meeting's transcript. */
  readonly speakersHeardIn?: NamesOfMeeting | undefined;
}

/**
 * A source may reject. `namesOrNone` then treats it like a source that knows no names.
 */
type NamesOfMeeting = (userId: UserId, meetingId: MeetingId) => Promise<readonly string[]>;

/**
 * Derived from the contract, so registering a channel that the contract doesn't declare fails to
 * compile.
 */
type VoiceprintChannel = Extract<RequestChannel, `voiceprint:${string}`>;

/**
 * Lets the page name voices after a meeting. Replies contain names, figures and audio, but never a
 * voiceprint: those never leave the program.
 */
export function registerVoiceprintIpc(router: MessageRouter, deps: VoiceprintIpcDeps): void {
  /** Anything thrown, also because of an invalid request, becomes the reply's error. */
  function handle<Channel extends VoiceprintChannel>(
    channel: Channel,
    answer: (input: UnknownRecord) => AnswerFields<Channel> | Promise<AnswerFields<Channel>>,
  ): void {
    router.handle<VoiceprintChannel, ChannelReplies[VoiceprintChannel]>(
      channel,
      async (_event, input) => {
        try {
          // Awaited inside the `try`, so that a handler that throws at once and one whose promise
          // rejects end in the same reply.
          const fields: object = await answer(asRecord(input));
          return { ok: true, ...fields } as ChannelReplies[Channel];
        } catch (error) {
          const message = error instanceof Error ? error.message : '';
          // An error without a message still needs a text for the page: for `voiceprint:name` it
          // is "name failed".
          return { ok: false, error: message || `${channel.slice('voiceprint:'.length)} failed` };
        }
      },
    );
  }

  // For requests that are pointless without the store. `voiceprint:voices` doesn't use this,
  // because it can still answer when the memory can't be opened.
  async function storeOf(userId: UserId): Promise<VoiceprintStore> {
    const db = await deps.dbFor(userId);
    if (!db) throw new Error('voiceprint store unavailable');
    return createVoiceprintStore(db);
  }

  // Returns undefined both for a meeting without live voices and for an unknown id. `clusterOf`
  // makes that an error, but `voiceprint:unname` must go on without a live voice.
  const findCluster = ({ userId, meetingId, clusterId }: AskedVoice): VoiceCluster | undefined =>
    deps
      .voicesFor(userId, meetingId)
      ?.list()
      .find(({ id }) => id === clusterId);

  function clusterOf(voice: AskedVoice): VoiceCluster {
    const cluster = findCluster(voice);
    if (!cluster) throw new Error('unknown voice');
    return cluster;
  }

  // Each source may be absent here. Without a store there are no known names and the voices are
  // described without one; without live voices the reply still has the names on file and the
  // suggestions.
  handle('voiceprint:voices', async (input) => {
    const { userId, meetingId } = readMeeting(input);
    const db = await deps.dbFor(userId);
    const store = db && createVoiceprintStore(db);
    const knownNames = store ? namesOnFile(store, userId) : [];
    const [attendees, heard] = await Promise.all([
      namesOrNone(deps.attendeesFor, userId, meetingId),
      namesOrNone(deps.speakersHeardIn, userId, meetingId),
    ]);
    const voices = deps.voicesFor(userId, meetingId);
    // Needs both sides: the store knows which parts of this meeting were named, and the live
    // voices are what they can be matched with.
    const named = namedVoices(store?.namedParts(userId, meetingId) ?? [], voices?.list() ?? []);
    const names = {
      knownNames,
      candidates: nameCandidates(knownNames, attendees, heard),
      ...(named.length > 0 ? { named } : {}),
    };
    // `minSeconds` is left out here, because there is no voice to measure against it.
    if (!voices) return { ...names, voices: [] };
    return {
      ...names,
      minSeconds: ENROLMENT_MIN_SECONDS,
      voices: voices.list().map((cluster) => describeVoice(cluster, store, userId)),
    };
  });

  handle('voiceprint:sample', (input) => {
    const { clips } = clusterOf(readVoice(input));
    // A voice can exist without excerpts, because audio is optional when a span is added and a
    // span too short for one sample yields none.
    if (clips.length === 0) throw new Error('no audio retained for this voice');
    return {
      wavBase64: excerptsToWav(clips).toString('base64'),
      seconds: roundTo(
        clips.reduce((total, { seconds }) => total + seconds, 0),
        1,
      ),
      startMs: clips[0]?.startMs,
      excerpts: clips.length,
    };
  });

  // The name is checked before the voice is looked up, and the store is opened last, so a request
  // that can't succeed doesn't open the memory. The centroid and seconds are those of this moment:
  // speech that arrives later isn't part of this proposal.
  handle('voiceprint:name', async (input) => {
    const voice = readVoice(input);
    const name = readName(input);
    if (!isPersonName(name)) throw new Error("that does not look like a person's name");
    const cluster = clusterOf(voice);
    const store = await storeOf(voice.userId);
    const verdict = store.proposeEnrolment({
      userId: voice.userId,
      name,
      meetingId: voice.meetingId,
      vec: cluster.centroid,
      seconds: cluster.seconds,
      partKey: partKeyFor(cluster),
    });
    return { verdict };
  });

  // Unlike `voiceprint:name`, this doesn't require the name to look like a person's, so any name
  // that was stored can be taken back.
  handle('voiceprint:unname', async (input) => {
    const voice = readVoice(input);
    const name = readName(input);
    // May be undefined, for example after a restart, when the name is on file but the meeting has
    // no live voices.
    const heard = findCluster(voice);
    // A name from an earlier run of the program is listed with its voice's key.
    const partKey = heard ? partKeyFor(heard) : String(voice.clusterId);
    const store = await storeOf(voice.userId);
    const removed = store.forgetPart(voice.userId, name, voice.meetingId, partKey);
    // Removing nothing is an error only if the voice isn't live either. For a live voice that
    // didn't have this name, the reply just says so in `removed`.
    if (!removed && !heard) throw new Error('unknown voice');
    return { removed };
  });

  // Figures are rounded for display only; the store keeps its own. `lacksModel` is sent only if
  // `hasModel` exists and returns false, so a caller that doesn't supply it causes no warning.
  handle('voiceprint:list', async (input) => {
    const userId = readUser(input);
    const store = await storeOf(userId);
    return {
      people: store.listPeople(userId).map(({ name, seconds, meetings, confirmedAt }) => ({
        name,
        seconds: Math.round(seconds),
        meetings,
        confirmedAt,
      })),
      pending: store.pendingConfirmations(userId).map((person) => ({
        ...person,
        seconds: Math.round(person.seconds),
        agreement: roundTo(person.agreement, 2),
      })),
      ...(deps.hasModel?.() === false ? { lacksModel: true } : {}),
    };
  });

  handle('voiceprint:resolve', async (input) => {
    const userId = readUser(input);
    const name = readName(input);
    const decision = textField(input, 'decision') ?? '';
    // Must come before the branches below, because the last one has no condition: without this
    // check, a misspelled decision would delete the person.
    if (!['confirm', 'decline', 'forget'].includes(decision)) {
      throw new Error('decision must be confirm, decline or forget');
    }
    const store = await storeOf(userId);
    // Only a confirmation has a verdict. The other two decisions reply with no fields beyond `ok`.
    if (decision === 'confirm') return { verdict: store.confirmEnrolment(userId, name) };
    if (decision === 'decline') store.rejectEnrolment(userId, name);
    else store.forgetPerson(userId, name);
    return {};
  });

  // Works on the store alone and doesn't ask for live voices, so it also serves meetings from an
  // earlier run.
  handle('voiceprint:forgetMeeting', async (input) => {
    const { userId, meetingId } = readMeeting(input);
    const store = await storeOf(userId);
    return { forgotten: store.forgetMeeting(userId, meetingId) };
  });
}

interface AskedMeeting {
  readonly userId: UserId;
  readonly meetingId: MeetingId;
}

/**
 * `clusterId` is the `id` of a voice within this one meeting; the same number in another meeting
 * is another voice.
 */
interface AskedVoice extends AskedMeeting {
  readonly clusterId: number;
}

function readUser(input: UnknownRecord): UserId {
  const userId = userIdOf(input);
  if (!userId) throw new Error('userId required');
  return userId;
}

function readMeeting(input: UnknownRecord): AskedMeeting {
  const userId = readUser(input);
  const meetingId = meetingIdOf(input);
  if (!meetingId) throw new Error('meetingId required');
  return { userId, meetingId };
}

function readVoice(input: UnknownRecord): AskedVoice {
  const meeting = readMeeting(input);
  const clusterId = input['clusterId'];
  // Tests the type and not for a falsy value, because 0 is the id of the first voice heard.
  if (typeof clusterId !== 'number') throw new Error('clusterId required');
  return { ...meeting, clusterId };
}

function readName(input: UnknownRecord): string {
  // Trimmed before the check, so that a name of nothing but spaces counts as absent, and so that
  // stray spaces don't turn one person into two.
  const name = textField(input, 'name')?.trim();
  if (!name) throw new Error('name required');
  return name;
}

/** A voice is added to a person on file only if the name is spelled exactly the same. */
function namesOnFile(store: VoiceprintStore, userId: UserId): string[] {
  // One person can occur in several of these lists. The set removes exact repeats only: "Dora" and
  // "DORA" both stay, since they are separate entries on file.
  const names = [
    ...store.proposedNames(userId),
    ...store.listPeople(userId).map(({ name }) => name),
    ...store.pendingConfirmations(userId).map(({ name }) => name),
  ];
  return [...new Set(names)].toSorted((a, b) => a.localeCompare(b));
}

/**
 * These names are mere suggestions, so a source that is absent or fails must not keep the page
 * from getting its voices.
 */
async function namesOrNone(
  names: NamesOfMeeting | undefined,
  userId: UserId,
  meetingId: MeetingId,
): Promise<readonly string[]> {
  try {
    // Without the `await` inside the `try`, a rejected promise would pass the `catch` and fail the
    // whole request.
    return (await names?.(userId, meetingId)) ?? [];
  } catch {
    return [];
  }
}
