import { setTimeout as wait } from 'node:timers/promises';

import type { FunctionCall, LiveConnectConfig, LiveServerMessage, Modality } from '@google/genai';

import type { ConnectorDeps } from '../../../core/connectors/connectorDeps.ts';
import type { RepoServices } from '../../../core/tools/localRepoServices.ts';
import { errorText } from '../../../shared/errors.ts';
import type { BakeoffSink, BakeoffSinkContext } from './bakeoffSink.ts';
import { createCardTitles } from './cardTitles.ts';
import { createFrameGate } from './frameGate.ts';
import { buildFusedSystemInstruction } from './fusedInstruction.ts';
import { defaultLiveConnect, type LiveConnect, type LiveSession } from './liveConnection.ts';
import { resolveFusedMaxFrames, resolveLiveModel } from './liveSettings.ts';
import { createLiveTools, EMIT_CARD, type LiveTools } from './liveTools.ts';

export interface FusedSinkOptions {
  /** Opens sessions with this key. Defaults to the vendor's own client. */
  readonly liveConnect?: ((googleApiKey: string) => LiveConnect) | undefined;
  readonly repoServices?: RepoServices | undefined;
  readonly connectors?: ConnectorDeps | undefined;
  readonly model?: string | undefined;
  /** The time limit for one tool call, and for how long `stop` waits for calls in progress. */
  readonly toolBudgetMs?: number | undefined;
  /** The maximum number of frames that are sent in a meeting, or 0 for none. */
  readonly maxFramesPerSession?: number | undefined;
}

type Input = { readonly audio: string } | { readonly frame: string };

const DEFAULT_TOOL_BUDGET_MS = 8000;

/** A connection lasts for some minutes. A meeting that needs more connections than this is stuck. */
const MAX_RESUMES = 25;

/**
 * A single live session of a model for the whole meeting. It hears the audio, sees the screen, calls
 * the read tools and decides when to surface cards. The server closes the connection every few minutes.
 * The next connection continues the same session, and receives what was pushed in the meantime.
 */
export class FusedSink implements BakeoffSink {
  readonly approach = 'fused';
  readonly #options: FusedSinkOptions;
  readonly #model: string;
  readonly #toolBudgetMs: number;
  readonly #maxFrames: number;
  readonly #tools: LiveTools;
  readonly #gateFrame: ReturnType<typeof createFrameGate>;
  readonly #titles = createCardTitles();
  readonly #inflight = new Set<Promise<void>>();
  #context: BakeoffSinkContext | undefined;
  #session: LiveSession | undefined;
  /** Counts connections, so that a replaced one can be ignored when it reports its end. */
  #connection = 0;
  #isResuming = false;
  #isStopped = false;
  #resumes = 0;
  #resumptionHandle: string | undefined;
  /** Input that no session has received yet. Undefined once there won't be another session. */
  #waiting: Input[] | undefined = [];
  #lastTsMs = 0;

  constructor(options: FusedSinkOptions = {}) {
    this.#options = options;
    this.#model = options.model ?? resolveLiveModel();
    this.#toolBudgetMs = options.toolBudgetMs ?? DEFAULT_TOOL_BUDGET_MS;
    this.#maxFrames = options.maxFramesPerSession ?? resolveFusedMaxFrames();
    this.#gateFrame = createFrameGate(this.#maxFrames);
    const { repoServices, connectors } = options;
    this.#tools = createLiveTools({ repoServices, connectors, budgetMs: this.#toolBudgetMs });
  }

  async start(context: BakeoffSinkContext): Promise<void> {
    this.#context = context;
    try {
      await this.#connect('connect');
    } catch (error) {
      this.#waiting = undefined;
      throw error;
    }
  }

  pushAudio(pcm: Uint8Array, tsMs: number): void {
    this.#lastTsMs = tsMs;
    const { buffer, byteOffset, byteLength } = pcm;
    this.#push({ audio: Buffer.from(buffer, byteOffset, byteLength).toString('base64') });
  }

  pushFrame(jpegBase64: string, tsMs: number): void {
    this.#lastTsMs = tsMs;
    const verdict = this.#gateFrame(jpegBase64);
    if (verdict === 'pass') this.#push({ frame: jpegBase64 });
    if (verdict !== 'ceiling') return;
    this.#reportEvent('drop', tsMs, {
      reason: 'frame_ceiling',
      maxFramesPerSession: this.#maxFrames,
    });
    console.warn(
      `[fusedSink] per-meeting frame ceiling (${this.#maxFrames}) reached — further changed frames are dropped for this meeting (cost backstop).`,
    );
  }

  /** Cards whose tool calls are in progress are still reported, within the time limit for one call. */
  async stop(): Promise<void> {
    if (this.#isStopped) return;
    this.#isStopped = true;
    this.#waiting = undefined;
    try {
      this.#session?.sendRealtimeInput({ audioStreamEnd: true });
    } catch {
      // It is being closed anyway.
    }
    if (this.#inflight.size > 0) {
      const timeout = new AbortController();
      await Promise.race([
        Promise.all(this.#inflight),
        wait(this.#toolBudgetMs, undefined, { signal: timeout.signal }).catch(() => undefined),
      ]);
      timeout.abort();
    }
    this.#closeSession();
  }

  #push(input: Input): void {
    if (this.#isStopped) return;
    if (this.#session) send(this.#session, input);
    else this.#waiting?.push(input);
  }

  async #connect(event: 'connect' | 'reconnect'): Promise<void> {
    if (!this.#context) throw new Error('FusedSink.connect: start() not called');
    const tsMs = this.#lastTsMs;
    const connection = (this.#connection += 1);
    const isCurrent = (): boolean => connection === this.#connection && !this.#isStopped;
    const { liveConnect = defaultLiveConnect } = this.#options;
    const connect = liveConnect(this.#context.googleApiKey);
    const session = await connect(this.#model, this.#config(), {
      onMessage: (message) => this.#onMessage(message),
      onError: (message) => {
        if (isCurrent()) this.#reportEvent('error', this.#lastTsMs, { message });
      },
      onClose: (reason) => {
        if (isCurrent()) this.#onClose(reason);
      },
    });
    if (!isCurrent()) {
      session.close();
      throw new Error('the live session was stopped before it was open');
    }
    this.#session = session;
    this.#reportEvent(event, tsMs);
    for (const input of this.#waiting?.splice(0) ?? []) send(session, input);
  }

  #config(): LiveConnectConfig {
    return {
      // These models refuse to answer in text only. Nobody listens to their speech.
      responseModalities: ['AUDIO' as Modality],
      inputAudioTranscription: {},
      tools: [{ functionDeclarations: [...this.#tools.declarations] }],
      systemInstruction: buildFusedSystemInstruction(),
      contextWindowCompression: { slidingWindow: {} },
      sessionResumption: this.#resumptionHandle ? { handle: this.#resumptionHandle } : {},
    };
  }

  #onClose(reason: string): void {
    this.#session = undefined;
    if (!this.#resumptionHandle || this.#resumes >= MAX_RESUMES) {
      this.#end(`live session closed: ${reason}`);
      return;
    }
    const count = `${this.#resumes + 1}/${MAX_RESUMES}`;
    const message = `live session closed (resuming ${count}): ${reason}`;
    this.#reportEvent('error', this.#lastTsMs, { message, fatal: false });
    this.#resume();
  }

  #resume(): void {
    if (this.#isResuming || this.#isStopped || this.#resumes >= MAX_RESUMES) return;
    this.#isResuming = true;
    this.#resumes += 1;
    this.#closeSession();
    this.#connect('reconnect')
      .catch((error: unknown) => {
        if (!this.#isStopped) this.#end(`live session closed: ${errorText(error)}`);
      })
      .finally(() => (this.#isResuming = false));
  }

  /** Reports that the session is over, and stops keeping input for another one. */
  #end(message: string): void {
    this.#waiting = undefined;
    this.#reportEvent('error', this.#lastTsMs, { message, fatal: true });
  }

  #closeSession(): void {
    const session = this.#session;
    this.#session = undefined;
    try {
      session?.close();
    } catch {
      // It is already closed.
    }
  }

  #onMessage({
    serverContent,
    usageMetadata,
    toolCall,
    sessionResumptionUpdate: update,
    goAway,
  }: LiveServerMessage): void {
    const tsMs = this.#lastTsMs;
    const heard = serverContent?.inputTranscription?.text;
    if (heard) this.#context?.emit.transcript(heard, tsMs);
    if (usageMetadata) this.#reportUsage(usageMetadata);
    if (toolCall?.functionCalls?.length) {
      const batch = this.#answerCalls(toolCall.functionCalls, tsMs);
      this.#inflight.add(batch);
      void batch.finally(() => this.#inflight.delete(batch));
    }
    if (update?.resumable && update.newHandle) this.#resumptionHandle = update.newHandle;
    if (goAway) {
      this.#reportEvent('go_away', tsMs, { timeLeft: goAway.timeLeft });
      this.#resume();
    }
  }

  #reportUsage(usage: NonNullable<LiveServerMessage['usageMetadata']>): void {
    const cached = usage.cachedContentTokenCount ?? 0;
    // The server includes cached tokens in the prompt's, but they have a different price.
    const inputTokens = Math.max(0, (usage.promptTokenCount ?? 0) - cached);
    const { responseTokenCount, candidatesTokenCount } = usage as {
      responseTokenCount?: number;
      candidatesTokenCount?: number;
    };
    const outputTokens = responseTokenCount ?? candidatesTokenCount ?? 0;
    if (inputTokens + outputTokens + cached === 0) return;
    this.#context?.emit.usage({
      model: this.#model,
      inputTokens,
      outputTokens,
      ...(cached > 0 ? { cacheReadInputTokens: cached } : {}),
    });
  }

  /** The model doesn't continue until it has all answers, so the calls run in parallel. */
  async #answerCalls(calls: readonly FunctionCall[], tsMs: number): Promise<void> {
    const functionResponses = await Promise.all(
      calls.map(async ({ id, name = '', args = {} }) => {
        this.#reportEvent('tool_call', tsMs, { name });
        const content = await this.#answerCall(name, args, tsMs);
        return { ...(id === undefined ? {} : { id }), name, response: { content } };
      }),
    );
    if (this.#isStopped) return;
    try {
      this.#session?.sendToolResponse({ functionResponses });
    } catch {
      // The session has ended. The next one asks again if it still needs to know.
    }
  }

  async #answerCall(name: string, args: Record<string, unknown>, tsMs: number): Promise<string> {
    const { text, card } = await this.#tools.call(name, args);
    if (name !== EMIT_CARD || !card) return text;
    if (!this.#titles.admit(card.title)) {
      return 'Near-duplicate card suppressed — that topic was already surfaced.';
    }
    this.#context?.emit.card(card, tsMs);
    return text;
  }

  #reportEvent(type: string, tsMs: number, meta?: Readonly<Record<string, unknown>>): void {
    this.#context?.emit.sessionEvent({ type, tsMs, ...(meta ? { meta } : {}) });
  }
}

function send(session: LiveSession, input: Input): void {
  session.sendRealtimeInput(
    'audio' in input
      ? { audio: { data: input.audio, mimeType: 'audio/pcm;rate=16000' } }
      : { media: { data: input.frame, mimeType: 'image/jpeg' } },
  );
}
