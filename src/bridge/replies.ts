import type { CalloutProbeReply } from '../agent/asr/calloutProbe.ts';
import type { LiveAsrWindowReply } from '../agent/asr/window/windowRequest.ts';
import type { BriefingFeedEvent } from '../agent/briefing/feed.ts';
import type { BrowseMode, BrowseSettings } from '../agent/browse/browseSettings.ts';
import type { CardChatResult } from '../agent/cards/cardChat.ts';
import type { PermissionRequest } from '../agent/chat/permissionRequest.ts';
import type { CodingSessionRecord, CodingSettings } from '../agent/codingAgent/codingSession.ts';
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
import type { RepoAnswer } from '../data/localRepoServer/repoAnswer.ts';
import type { RepoListEntry } from '../data/localRepoServer/repoList.ts';
import type { RepoConfig } from '../data/localRepoServer/services/repoConfig.ts';
import type { MeetingListRow, StoredMeetingAnalysis } from '../data/memory/analysisStore.ts';
import type { StoredCard, ThreadTurn } from '../data/memory/cardStore.ts';
import type { ProjectMemory } from '../data/memory/projectMemory.ts';
import type { ScreenChangeCheck } from '../data/screen/screenCapture.ts';
import type { CaptureSource } from '../data/screen/screenReader.ts';
import type { CostMode } from '../data/secureStore/costModes.ts';
import type { InferenceMode } from '../data/secureStore/inferenceModes.ts';
import type { ServiceKey } from '../data/secureStore/serviceKeys.ts';
import type { ProviderId } from '../models/providerIds.ts';
import type { MeetingId } from '../shared/ids.ts';
import type { Answer, Refusal } from './answers.ts';
import type { RequestChannel } from './table.ts';

/**
 * What each channel replies: its handler must give this, and the page gets its types from here. A
 * channel has a handler only once it stands here. Only types are imported.
 */
export interface ChannelReplies {
  'get-sources': CaptureSource[];
  'get-screen-recording-access': string;
  'open-screen-recording-settings': void;
  /** A JPEG data URL. */
  'capture-screenshot': string | null;
  'capture-current-screen': string | null;
  'enable-loopback-audio': void;
  'disable-loopback-audio': void;
  'set-auth-token': boolean;
  'window-minimize': void;
  'window-maximize': void;
  'window-close': void;
  'asr-config:get': { windowMs: number };
  'screen-capture:active': Answer;
  'screen-capture:get': { enabled: boolean };
  'screen-capture:set': Answer;
  'screen-change:enabled': { enabled: boolean };
  'screen-change:should-fire': ScreenChangeCheck;

  'keys:status': KeySlots;
  'keys:set': Answer<KeySlots>;
  'keys:delete': Answer<Pick<KeySlots, 'services'>>;
  'keys:validate': { ok: true } | (Refusal & { errorClass?: string });
  'slack-connect': Answer<{
    /** The workspace, never the session. */
    teamId: string | null;
    teamName: string | null;
    teamUrl: string | null;
  }>;
  'provider:get': { provider: ProviderId | null };
  'provider:set': Answer;
  'glossary:get': { terms: readonly string[]; max: number };
  'glossary:set': Answer<{ terms: readonly string[] }>;
  'mobile:publish-now': MobilePublishResult;
  'mobile-pairing:info': Answer<{ provider: ProviderId; displayName: string | null }>;
  'mobile-pairing:show-qr': Answer<{ provider: ProviderId }>;
  'mobile-pairing:close-qr': Answer;
  'cost-mode:get': { mode: CostMode };
  'cost-mode:set': Answer;
  'inference-mode:get': { mode: InferenceMode | null; localEnabled: boolean };
  'inference-mode:set': Answer;
  'inference-mode:health': { ok: boolean };
  'project-identity:get': { identity: string };
  'project-identity:set': Answer;
  'llmStatus:get': ProviderStatuses;

  'memory:status': Answer<{ total: number; unsynced: number }>;
  'memory:debugAppend': Answer<{ id: string; seq: number }>;
  /** It succeeds whenever the meeting was looked at: `diag` tells how far the models came. */
  'memory:enrichMeeting': Answer<{ entriesAdded: number; diag: EnrichmentDiag }>;
  'memory:migrateProjectMemory': Answer<{ imported: number; skipped: boolean }>;
  'transcript:append': Answer<{ count: number }>;
  'projectMemory:get': Answer<{ data: ProjectMemory }>;
  'meetings:list': Answer<{ meetings: MeetingListRow[] }>;
  'meetings:getAnalysis': Answer<{ analysis: StoredMeetingAnalysis | null }>;

  'live-asr:window': LiveAsrWindowReply;
  'live-asr:callout-probe': CalloutProbeReply;
  'voiceprint:voices': Answer<{
    voices: HeardVoice[];
    knownNames: string[];
    candidates: NameCandidates;
    /** The least speech that a voice can be learnt from; missing without voices. */
    minSeconds?: number;
    /** The names that the engineer gave in this meeting; missing when there are none. */
    named?: NamedVoice[];
  }>;
  'voiceprint:sample': Answer<{
    wavBase64: string;
    seconds: number;
    startMs: number | undefined;
    excerpts: number;
  }>;
  'voiceprint:name': Answer<{ verdict: EnrolmentVerdict }>;
  'voiceprint:list': Answer<{ people: KnownPerson[]; pending: UnconfirmedPerson[] }>;
  'voiceprint:resolve': Answer<{ verdict?: EnrolmentVerdict }>;
  'voiceprint:unname': Answer<{ removed: boolean }>;
  'voiceprint:forgetMeeting': Answer<{ forgotten: string[] }>;

  /** Once the run has ended. What became of it, a failure included, is told by its events. */
  'live-surface:run': Answer<{ topicDetected: boolean }>;
  'ask-kelvo:run': Answer<{ topicDetected: boolean }>;

  /** The answer, which may be empty. */
  'agent:run': Answer<{ text: string }>;

  'card-chat:run': CardChatResult;
  'cards:save': Answer;
  /** In the order in which they were first saved. */
  'cards:list': Answer<{ cards: StoredCard[] }>;
  'cards:thread': Answer<{ turns: ThreadTurn[] }>;
  'cards:correct': Answer;

  /** Once the feed is complete. What became of it is told by its events. */
  'briefing:run': Answer;

  /** By day, the newest first. */
  'mobile-qa:list': Answer<{ groups: MobileQaGroup[] }>;
  'mobile-qa:drain-now': DispatchDrainOutcome;
  'mobile-question:drain-now': QuestionDrainOutcome;

  'repos:status': { ok: true; health: { status: 'ok'; version: string; uptime: number } };
  'repos:list': RepoAnswer<{ repos: RepoListEntry[] }>;
  'repos:add': RepoAnswer<{ repo: RepoConfig }>;
  'repos:remove': RepoAnswer;
  'repos:refresh': RepoAnswer<{ repo: RepoConfig }>;
  'repos:pick': RepoAnswer<{ repo: RepoConfig } | { canceled: true }>;

  'browse-settings:get': BrowseSettings & { extensionConnected: boolean; writeAvailable: boolean };
  'browse-settings:set-mode': Answer<{ mode: BrowseMode }>;
  'browse-settings:remove-host': Answer<{ allowedHosts: readonly string[] }>;
  'browse-settings:open-extension-install': Answer;

  'coding-agent:get-settings': CodingSettings;
  'coding-agent:set-enabled': Answer;
  /** Not done and without an error when the engineer chooses no folder. */
  'coding-agent:pick-repo-folder': Answer<{ path: string }> | { readonly ok: false };
  'coding-agent:remove-repo': Answer;
  'coding-agent:open': void;

  'coding-agent-page:state': Answer<{ enabled: boolean; sessions: CodingSessionRecord[] }>;
  'coding-agent-page:attach': Answer<{ view: CodingSessionView | null }>;
  /** What stands in the way of a request is told by its card. */
  'coding-agent-page:prepare': Answer<{ confirm: CodingConfirmView }>;
  'coding-agent-page:start': Answer;
  'coding-agent-page:cancel-draft': Answer;
  'coding-agent-page:resume': Answer;
  'coding-agent-page:send-text': Answer;
  'coding-agent-page:stop': Answer;
  'coding-agent-page:answer-permission': Answer;
  'coding-agent-page:hand-off': Answer;
  'coding-agent-page:delete': Answer;
  'coding-agent-page:open-in': Answer;
  'coding-agent-page:pop-out': Answer;
  'coding-agent-page:back': Answer;

  'corpus:start': Answer;
  'corpus:audio': Answer;
  'corpus:video': Answer;
  'corpus:frame': Answer<{ readonly seq: number }>;
  'corpus:transcript': Answer;
  'corpus:stop': Answer<{ readonly meetingId: MeetingId }>;
}

/** What is pushed to the page that asked for a run, by the channel on which it subscribes. */
export interface PushedPayloads {
  'live-surface:event': SurfacingEnvelope;
  'ask-kelvo:event': SurfacingEnvelope;
  'agent:chunk': { readonly requestId: string; readonly chunk: AgentChunk };
  'agent:permission-request': PermissionRequest;
  'briefing:event': { readonly requestId: string; readonly event: BriefingFeedEvent };
  'coding-agent-page:event': CodingPageEvent;
}

interface KeySlots {
  /** The slots that are filled. */
  services: ServiceKey[];
  /** The system's own secret store encrypts them. */
  secure: boolean;
}

/** What a channel's successful reply says beyond "ok". */
export type AnswerFields<Channel extends AnsweredChannel> = Omit<
  Exclude<ChannelReplies[Channel], Refusal>,
  'ok'
>;

/** The channels that can have a handler. */
export type AnsweredChannel = RequestChannel & keyof ChannelReplies;
