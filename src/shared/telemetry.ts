import type { MeetingId, UserId } from './ids.ts';

/**
 * Everything that is ever reported, by kind. Events contain no content: only counts, durations, ids,
 * codes and model names, never text that a person said or wrote. A string field may therefore only be
 * added if it can't contain anything else. A kind or a field that is missing here doesn't compile.
 */
export interface EventFields {
  memory_sync: { pushed: number; failed: boolean; batchSize: number };
  capture_session: {
    /** No experiment. A missing field would mean nothing. */
    abArm: null;
    bundleVersion: string;
    detectModel: string;
    gatherModel: string;
    provider: string;
    costMode: string;
    perceptionMode: string;
    inferenceMode: string;
  };
  live_asr_window: Outcome &
    Tokens & {
      utteranceCount: number;
      frameBytes: number;
      frameWidth: number;
      frameHeight: number;
      frameCadenceReason: string;
      frameAgeMs: number;
      visionTileLabels: number;
      visionTileLabelsUsable: number;
      audioBytes: number;
      audioDurationMs: number;
      audioChannelHealth: string;
      audioChannels: number;
      selfChannelIndex: number;
      selfChannelRms: number;
      otherChannelRms: number;
      model: string;
      fused: boolean;
      topicDetected: boolean;
      detectAffectsUser: boolean;
      detectMateriality: Materiality;
    };
  detect_negative: {
    reason: string;
    /** That there was a topic, but never which. */
    topicConsidered: true;
    affectsUser: boolean;
    materiality: Materiality;
  };
  callout_probe: Outcome & Tokens & { calledOut: boolean; audioDurationMs: number };
  agent_run: Outcome &
    Tokens & {
      phase: 'start' | 'end';
      provider: string;
      role: string;
      model: string;
      numTurns: number;
      /** These two come from the agent SDK. */
      cacheReadTokens: number;
      cacheCreationTokens: number;
      stopReason: 'forced_emit' | 'natural_emit' | 'capped_no_card' | 'no_card';
      cardEmitted: boolean;
    };
  /** One per run of live surfacing. */
  live_surface: Outcome & {
    topicDetected: boolean;
    cardType: string;
    numTurns: number;
    inputTokens: number;
    outputTokens: number;
    reasoningTokens: number;
    cacheReadTokens: number;
    cacheCreationTokens: number;
    estimatedCostUsd: number;
    detectInputTokens: number;
    detectOutputTokens: number;
    detectCostUsd: number;
    answerFirst: true;
    answerFirstMs: number;
    visionUsed: boolean;
    frameBytes: number;
    visionSkipReason: string;
    visionCacheHit: true;
    visionCapped: true;
    /** Names of sources, from a fixed list. */
    rejectedSourceLabels: readonly string[];
    fusedDetect: true;
    affectsUser: boolean;
    detectMateriality: Materiality;
    /** That there was a question, but never which. */
    directedQuestion: true;
    captureStartBrief: true;
    provider: string;
    bundleVersion: string;
  };
  gather_turn: Tokens & { turnIndex: number; promptTokens: number; durationMs: number };
  tool_call: Outcome & { tool: string; turnIndex: number; resultCount: number };
  permission: { tool: string; decision: 'auto_allow' | 'allow' | 'edit' | 'deny' };
  enrichment: Outcome &
    Tokens & {
      entriesAdded: number;
      stage: string;
      transcriptChars: number;
      analysisChars: number;
      decisions: number;
      rawEntries: number;
      keptEntries: number;
    };
  card_chat: Outcome &
    Pick<Tokens, 'inputTokens' | 'outputTokens' | 'estimatedCostUsd'> & {
      mode: 'detail' | 'thread';
      numTurns: number;
      cacheReadTokens: number;
      cacheCreationTokens: number;
      groundingStatus: string;
      questionCategory: string;
    };
  /** One for each look into the engineer's browser. */
  browse_run: Pick<Tokens, 'inputTokens' | 'outputTokens'> & {
    parentRunId: string;
    /** From a fixed list, because a host may be named after somebody's employer. */
    toolKey: string;
    model: string;
    thinkingLevel: string;
    steps: number;
    actionsByName: Readonly<Record<string, number>>;
    blocksByReason: Readonly<Record<string, number>>;
    retriesByKind: Readonly<Record<string, number>>;
    outcome: string;
    confidence: string;
    wallMs: number;
    costUsd: number;
    answerChars: number;
    pageTextChars: number;
    /** How the engineer answered, and how often nobody was asked. */
    sitePrompts: Readonly<Record<'once' | 'always' | 'deny' | 'blocked', number>>;
  };
  /** One per run of the coding agent. */
  coding_run: Outcome & {
    sessionRef: string;
    /** The phone's token for the conversation. */
    conversationId: string;
    origin: 'phone' | 'desk';
    trigger: 'start' | 'resume';
    outcome: 'done' | 'question' | 'cost_cap' | 'failed' | 'interrupted';
    costUsd: number;
    modelTurns: number;
    lookups: number;
    emptyLookups: number;
    failedLookups: number;
    commands: number;
    commandsOutsideWorkspace: number;
    envCommands: number;
    globalInstalls: number;
    sandboxDenials: number;
    questionsAsked: number;
    timeToFirstQuestionMs: number;
    newCommits: number;
    conversationTurnsAvailable: number;
    conversationTurnsPassed: number;
    resumedSessionAgeMs: number;
  };
  /** One per briefing. */
  briefing: Outcome &
    Pick<Tokens, 'inputTokens' | 'outputTokens' | 'estimatedCostUsd'> & {
      hadBullets: boolean;
      numTurns: number;
      cacheReadTokens: number;
      cacheCreationTokens: number;
    };
  model_fallback: { provider: string; fromModel: string | null; toModel: string };

  // The paired phone.
  mobile_question_drain: Outcome & {
    trigger: string;
    fetched: number;
    claimed: number;
    answered: number;
    failed: number;
  };
  mobile_dispatch_drain: Outcome & {
    fetched: number;
    saved: number;
    skippedExisting: number;
    acked: number;
    unknownKinds: number;
  };
  mobile_rtdb_connect: Pick<Outcome, 'ok' | 'errorCode'>;
  mobile_answer_run: Outcome &
    Pick<Tokens, 'inputTokens' | 'outputTokens' | 'estimatedCostUsd'> & {
      /** The phone's own id for the question. */
      dispatchClientId: string;
      turns: number;
      toolCalls: number;
      cacheReadTokens: number;
      cacheCreationTokens: number;
      questionCategory: string;
      groundingStatus: string;
    };
  mobile_bundle_publish: Outcome & {
    sizeBytes: number;
    sections: number;
    meetingPreps: number;
    jiraTickets: number;
  };

  /** One per launch, so that an installation that never captures is counted too. */
  app_session: { hasProviderKey: boolean };

  // What the engineer does, as reported by the page. Every string comes from a fixed list.
  card_event: {
    action: string;
    msSinceSurfaced: number;
    msSinceTriggerWindow: number;
    reason: string;
    surface: string;
  };
  chat_event: { action: string; mode: string; turnIndex: number };
  consult_event: { action: string };
  briefing_event: { action: string; touchpoint: string };
  meeting_outcome: { helped: string };
  moment_flag: { valence: string };
  correction_event: { correctionType: string };
}

interface Outcome {
  ok: boolean;
  durationMs: number;
  errorCode: string;
}

interface Tokens {
  inputTokens: number;
  outputTokens: number;
  reasoningTokens: number;
  cachedTokens: number;
  cacheReadInputTokens: number;
  audioInputTokens: number;
  estimatedCostUsd: number;
}

type Materiality = 'high' | 'medium' | 'low';

/** What an event belongs to. */
export interface EventScope {
  userId: UserId;
  meetingId: MeetingId;
  cardId: string;
  runId: string;
}

export type TelemetryKind = keyof EventFields;

/** Fields without a value are left out of the event's line. */
type MaybeFields<Fields> = { readonly [Name in keyof Fields]?: Fields[Name] | undefined };

export type TelemetryEvent<Kind extends TelemetryKind = TelemetryKind> = {
  [Each in Kind]: { readonly kind: Each } & MaybeFields<EventFields[Each] & EventScope>;
}[Kind];

/** Where events are sent. Emitting never fails, and doesn't have to be awaited. */
export interface TelemetrySink {
  emit(event: TelemetryEvent): Promise<void>;
}
