import type { CalloutProbeReply } from '../agent/asr/calloutProbe.ts';
import type { FusedDetect } from '../agent/asr/types.ts';
import type {
  LiveAsrWindowReply,
  LiveAsrWindowRequest,
} from '../agent/asr/window/windowRequest.ts';
import type { BriefingFeedEvent } from '../agent/briefing/feed.ts';
import type { BrowseMode, BrowseSettings } from '../agent/browse/browseSettings.ts';
import type { CardChatResult, CardChatTurn } from '../agent/cards/cardChat.ts';
import type { HistoryMessage } from '../agent/chat/history.ts';
import type { PermissionDecision, PermissionRequest } from '../agent/chat/permissionRequest.ts';
import type { OpenInApp } from '../agent/codingAgent/openInApps.ts';
import type {
  CodingSessionRecord,
  CodingSettings,
} from '../agent/codingAgent/record/codingSession.ts';
import type {
  CodingConfirmView,
  CodingPageEvent,
  CodingSessionView,
} from '../agent/codingAgent/sessions/views.ts';
import type { EnrichmentDiag } from '../agent/enrichment/runEnrichment.ts';
import type { MobilePublishResult } from '../agent/mobile/evening/publisher.ts';
import type { DispatchDrainOutcome } from '../agent/mobile/questions/exchangeDrain.ts';
import type { MobileQaGroup } from '../agent/mobile/questions/mobileQaGroup.ts';
import type { QuestionDrainOutcome } from '../agent/mobile/questions/questionConsumer.ts';
import type { NameCandidates } from '../agent/speaker/nameCandidates.ts';
import type { EnrolmentVerdict } from '../agent/speaker/voiceprintEnrolment.ts';
import type {
  HeardVoice,
  KnownPerson,
  NamedVoice,
  UnconfirmedPerson,
} from '../agent/speaker/voiceReplies.ts';
import type { SurfacingEnvelope } from '../agent/surfacing/surfacingEvents.ts';
import type { AgentChunk } from '../core/providers/contracts.ts';
import type { ProviderStatuses } from '../core/providers/llmStatus.ts';
import type { UxEvent } from '../core/telemetry/uxEvents.ts';
import type { RepoAnswer } from '../data/localRepoServer/repoAnswer.ts';
import type { RepoListEntry } from '../data/localRepoServer/repoList.ts';
import type { RepoConfig } from '../data/localRepoServer/services/repoConfig.ts';
import type { MeetingListRow, StoredMeetingAnalysis } from '../data/memory/analysisStore.ts';
import type { StoredCard, ThreadTurn } from '../data/memory/cardStore.ts';
import type { ProjectMemory } from '../data/memory/projectMemory.ts';
import type { SeriesFields } from '../data/memory/seriesStore.ts';
import type { TranscriptSegment } from '../data/memory/transcriptStore.ts';
import type { RecentCard } from '../data/prompts/recentCards.ts';
import type { ShownRef } from '../data/prompts/surfacedRefs.ts';
import type { RecordingMeta } from '../data/recording/corpusRecorder.ts';
import type { ScreenChangeCheck } from '../data/screen/screenCapture.ts';
import type { CaptureSource } from '../data/screen/screenReader.ts';
import type { InferenceMode } from '../data/secureStore/inferenceModes.ts';
import type { ServiceKey } from '../data/secureStore/serviceKeys.ts';
import type { SettingRequests } from '../data/secureStore/settings.ts';
import type { ProviderId } from '../models/providerIds.ts';
import type { MeetingId, UserId } from '../shared/ids.ts';
import type { Answer, Refusal } from './answers.ts';

/**
 * What the page can request: the arguments of each channel, and what its handler must reply. The page's
 * functions are made from these types, and its code is checked against them. A handler must
 * nevertheless treat its arguments as unknown input. Imports only types.
 */
export interface Requests extends SettingRequests {
  'get-sources'(): CaptureSource[];
  'get-screen-recording-access'(): string;
  'open-screen-recording-settings'(): void;
  /** A JPEG data URL. */
  'capture-screenshot'(sourceId: string): string | null;
  'capture-current-screen'(): string | null;
  'enable-loopback-audio'(): void;
  'disable-loopback-audio'(): void;
  'set-auth-token'(token: string): boolean;
  'window-minimize'(): void;
  'window-maximize'(): void;
  'window-close'(): void;
  'asr-config:get'(): { windowMs: number };
  'screen-capture:active'(request: { active: boolean; userId?: UserId; sourceId?: string }): Answer;
  'screen-change:enabled'(): { enabled: boolean };
  'screen-change:should-fire'(): ScreenChangeCheck;

  'keys:status'(): KeySlots;
  'keys:set'(request: { service: ServiceKey; value: string }): Answer<KeySlots>;
  'keys:delete'(request: { service: ServiceKey }): Answer<Pick<KeySlots, 'services'>>;
  'keys:validate'(request: {
    provider: ProviderId;
  }): { ok: true } | (Refusal & { errorClass?: string });
  'slack-connect'(): Answer<{
    /** The workspace, never the session. */
    teamId: string | null;
    teamName: string | null;
    teamUrl: string | null;
  }>;
  'slack-connect:cancel'(): Answer;
  'provider:get'(): { provider: ProviderId | null };
  'provider:set'(request: { provider: ProviderId }): Answer;
  'glossary:get'(): { terms: readonly string[]; max: number };
  'glossary:set'(request: { terms: readonly string[] }): Answer<{ terms: readonly string[] }>;
  /** Called manually; not exposed to any page. */
  'mobile:publish-now'(): MobilePublishResult;
  'mobile-pairing:info'(): Answer<{ provider: ProviderId; displayName: string | null }>;
  'mobile-pairing:show-qr'(request: {
    pairingCode: string;
    displayName?: string;
  }): Answer<{ provider: ProviderId }>;
  'mobile-pairing:close-qr'(): Answer;
  'inference-mode:get'(): { mode: InferenceMode | null; localEnabled: boolean };
  'inference-mode:set'(request: { mode: InferenceMode }): Answer;
  'inference-mode:health'(): { ok: boolean };
  'llmStatus:get'(): ProviderStatuses;

  /** `repairedAt` says when a damaged memory file was last replaced, in epoch milliseconds. */
  'memory:status'(
    request: OfUser,
  ): Answer<{ total: number; unsynced: number; repairedAt: number | undefined }>;
  'memory:debugAppend'(request: OfUser & { note: string }): Answer<{ id: string; seq: number }>;
  /** Succeeds whenever the meeting was examined. `diag` says how far the models got. */
  'memory:enrichMeeting'(
    request: OfMeeting & { localUserName: string } & SeriesFields,
  ): Answer<{ entriesAdded: number; diag: EnrichmentDiag }>;
  'memory:migrateProjectMemory'(request: OfUser): Answer<{ imported: number; skipped: boolean }>;
  'transcript:append'(
    request: OfMeeting & { segments: readonly TranscriptSegment[] },
  ): Answer<{ count: number }>;
  'projectMemory:get'(request: OfUser): Answer<{ data: ProjectMemory }>;
  'meetings:list'(request: OfUser): Answer<{ meetings: MeetingListRow[] }>;
  'meetings:getAnalysis'(request: OfMeeting): Answer<{
    analysis: StoredMeetingAnalysis | null;
    /** Whether the project memory has yet to learn from it. */
    isUnlearnt?: boolean;
  }>;

  'live-asr:window'(request: CaptureWindow): LiveAsrWindowReply;
  'live-asr:callout-probe'(request: {
    requestId: string;
    audioWavBase64: string;
    selfName: string;
    meetingId: MeetingId;
  }): CalloutProbeReply;
  /** Whether words of this user still wait to be stored, for example because the disk is full. */
  'live-asr:is-behind'(request: OfUser): { isBehind: boolean };
  'voiceprint:voices'(request: OfMeeting): Answer<{
    voices: HeardVoice[];
    knownNames: string[];
    candidates: NameCandidates;
    /** The least speech from which a voice can be learnt. Missing if there are no voices. */
    minSeconds?: number;
    /** The names that the engineer has assigned in this meeting. Missing if there are none. */
    named?: NamedVoice[];
  }>;
  'voiceprint:sample'(request: OfVoice): Answer<{
    wavBase64: string;
    seconds: number;
    startMs: number | undefined;
    excerpts: number;
  }>;
  'voiceprint:name'(request: OfVoice & { name: string }): Answer<{ verdict: EnrolmentVerdict }>;
  'voiceprint:list'(request: OfUser): Answer<{
    people: KnownPerson[];
    pending: UnconfirmedPerson[];
    /** Set if voices can't be distinguished on this machine. */
    lacksModel?: boolean;
  }>;
  'voiceprint:resolve'(
    request: OfUser & { name: string; decision: 'confirm' | 'decline' | 'forget' },
  ): Answer<{ verdict?: EnrolmentVerdict }>;
  'voiceprint:unname'(request: OfVoice & { name: string }): Answer<{ removed: boolean }>;
  'voiceprint:forgetMeeting'(request: OfMeeting): Answer<{ forgotten: string[] }>;

  /** Replies when the run has ended. Its events report the result, including failures. */
  'live-surface:run'(request: LiveLook): Answer<{ topicDetected: boolean }>;
  'ask-kelvo:run'(request: CardRequest & { userQuery: string }): Answer<{ topicDetected: boolean }>;

  /** The answer, which may be empty. */
  'agent:run'(
    request: OfUser & { requestId: string } & ({ prompt: string } | Conversation),
  ): Answer<{ text: string }>;

  'card-chat:run'(request: CardQuestion): CardChatResult;
  'cards:save'(request: OfMeeting & { card: WholeCard }): Answer;
  /** In the order in which they were first saved. */
  'cards:list'(request: OfMeeting): Answer<{ cards: StoredCard[] }>;
  'cards:thread'(request: OfUser & { cardId: string }): Answer<{ turns: ThreadTurn[] }>;
  'cards:correct'(request: OfMeeting & { cardId: string; correction: string }): Answer;

  /**
   * Replies when the feed is complete. Its events report the result. `exceptFailed` is for requests that
   * nobody is waiting for: they don't pay for failed briefings again.
   */
  'briefing:run'(request: OfUser & { requestId: string; exceptFailed?: boolean }): Answer;

  /** Sorted by day, newest first. */
  'mobile-qa:list'(request: OfUser): Answer<{ groups: MobileQaGroup[] }>;
  'mobile-qa:drain-now'(request: object): DispatchDrainOutcome;
  /** Called manually; not exposed to any page. */
  'mobile-question:drain-now'(): QuestionDrainOutcome;

  'repos:status'(): { ok: true; health: { status: 'ok'; version: string; uptime: number } };
  'repos:list'(): RepoAnswer<{ repos: RepoListEntry[] }>;
  'repos:add'(request: { path: string; name?: string }): RepoAnswer<{ repo: RepoConfig }>;
  'repos:remove'(request: { id: string }): RepoAnswer;
  'repos:refresh'(request: { id: string }): RepoAnswer<{ repo: RepoConfig }>;
  'repos:pick'(): RepoAnswer<{ repo: RepoConfig } | { canceled: true }>;

  'browse-settings:get'(): BrowseSettings & {
    extensionConnected: boolean;
    writeAvailable: boolean;
  };
  'browse-settings:set-mode'(request: { mode: BrowseMode }): Answer<{ mode: BrowseMode }>;
  'browse-settings:remove-host'(request: {
    host: string;
  }): Answer<{ allowedHosts: readonly string[] }>;
  'browse-settings:open-extension-install'(): Answer;

  'coding-agent:get-settings'(): CodingSettings;
  'coding-agent:set-enabled'(enabled: boolean): Answer;
  /**
   * Takes the folder of a connected repository, or asks the engineer for one. If they choose none, `ok`
   * is false and there is no error.
   */
  'coding-agent:pick-repo-folder'(
    projectKey: string,
    repoId?: string,
  ): Answer<{ path: string }> | { readonly ok: false };
  'coding-agent:remove-repo'(projectKey: string): Answer;
  'coding-agent:open'(): void;

  'coding-agent-page:state'(): Answer<CodingSettings & { sessions: CodingSessionRecord[] }>;
  'coding-agent-page:attach'(ref: string): Answer<{ view: CodingSessionView | null }>;
  /** If something prevents a request, its card says so. */
  'coding-agent-page:prepare'(
    request: string,
    ticketKey?: string,
    target?: string,
  ): Answer<{ confirm: CodingConfirmView }>;
  'coding-agent-page:start'(ref: string): Answer;
  'coding-agent-page:cancel-draft'(ref: string): Answer;
  'coding-agent-page:resume'(ref: string): Answer;
  /** If the text answers a question, `question` is its id. */
  'coding-agent-page:send-text'(ref: string, text: string, question?: string): Answer;
  'coding-agent-page:stop'(ref: string): Answer;
  'coding-agent-page:answer-permission'(ref: string, allow: boolean, id: string): Answer;
  'coding-agent-page:hand-off'(ref: string): Answer;
  'coding-agent-page:delete'(ref: string): Answer;
  'coding-agent-page:open-in'(ref: string, app: OpenInApp): Answer;
  'coding-agent-page:pop-out'(ref: string): Answer;
  'coding-agent-page:back'(): Answer;
  'coding-agent-page:open-settings'(): Answer;

  'corpus:start'(request: { meetingId: string; meta?: RecordingMeta }): Answer;
  'corpus:audio'(request: { pcm: Bytes }): Answer;
  'corpus:video'(request: { chunk: Bytes }): Answer;
  'corpus:frame'(request: { base64: string; tsMs: number }): Answer<{ readonly seq: number }>;
  'corpus:transcript'(line: {
    text: string;
    channel?: 0 | 1;
    speaker?: number;
    speakerName?: string;
    isFinal?: boolean;
    confidence?: number;
    tsMs?: number;
  }): Answer;
  'corpus:stop'(): Answer<{ readonly meetingId: string }>;
}

/** What the page reports without waiting for a reply. */
export interface Messages {
  'agent:permission-response'(decision: PermissionDecision & { permissionId: string }): void;
  'telemetry:ux-event'(event: UxEvent): void;
}

export type RequestChannel = keyof Requests;
export type MessageChannel = keyof Messages;
export type ChannelReplies = { [Channel in RequestChannel]: ReturnType<Requests[Channel]> };

/** What is pushed to the page that requested a run, by the channel to which it subscribes. */
export interface PushedPayloads {
  /** The user has confirmed that the window closes. The page ends its recording, and then closes it. */
  'window-closing': void;
  'live-surface:event': SurfacingEnvelope;
  'ask-kelvo:event': SurfacingEnvelope;
  'agent:chunk': { readonly requestId: string; readonly chunk: AgentChunk };
  'agent:permission-request': PermissionRequest;
  'briefing:event': { readonly requestId: string; readonly event: BriefingFeedEvent };
  'coding-agent-page:event': CodingPageEvent;
}

interface OfUser {
  userId: UserId;
}

interface OfMeeting extends OfUser {
  meetingId: MeetingId;
}

interface OfVoice extends OfMeeting {
  clusterId: number;
}

/** So far, ending with the question. */
export interface Conversation {
  messages: readonly HistoryMessage[];
}

type CaptureWindow = OfMeeting &
  Omit<Partial<LiveAsrWindowRequest>, keyof OfMeeting> & {
    requestId: string;
    audioWavBase64: string;
    windowStartMs: number;
  };

interface CardRequest extends OfMeeting {
  requestId: string;
  transcriptWindow: string;
  alreadySurfacedTitles: readonly (string | ShownRef)[];
}

interface LiveLook extends CardRequest {
  screenChangeTriggered: boolean;
  /** The topic, if it was found before: in the window's text, or by an earlier attempt. */
  detect?: Partial<FusedDetect & { windowStartMs: number }>;
  recentCards: readonly RecentCard[];
  captureStartBrief: boolean;
}

/** Includes everything else that the page stores with it. The program reads only what it needs. */
interface WholeCard {
  readonly id: string;
}

type CardQuestion = OfMeeting & {
  requestId: string;
  card: WholeCard;
  transcriptWindow?: string | undefined;
} & (
    | { mode: 'detail' }
    | { mode: 'thread'; userMessage: string; priorTurns: readonly CardChatTurn[] }
  );

type Bytes = ArrayBuffer | ArrayBufferView;

interface KeySlots {
  /** The slots that are filled. */
  services: ServiceKey[];
  /** Those whose credentials can't be used, if there are any. */
  unusable?: ServiceKey[];
  /** Whether the system's own secret store encrypts them. */
  secure: boolean;
}

/** The fields of a channel's successful reply, without "ok". */
export type AnswerFields<Channel extends RequestChannel> = Omit<
  Exclude<ChannelReplies[Channel], Refusal>,
  'ok'
>;
