import type {
  AnswerSources,
  MobileAnswerDeps,
} from '../../agent/mobile/answer/mobileAnswerDeps.ts';
import { runMobileAnswer } from '../../agent/mobile/answer/runMobileAnswer.ts';
import type { MobileAnswerV1, MobileQuestionV1 } from '../../agent/mobile/relay/protocol.ts';
import type { MeetingsDeps } from '../../core/meetings/archive.ts';
import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import type { InteractionRecord } from '../../core/run/interactionRecord.ts';
import { shortToolName } from '../../core/tools/toolTypes.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { NO_REPOSITORIES } from '../sources/liveSources.ts';
import type { Budget } from '../toolkit/budget.ts';

/** What a bench provides for the phone's answer, apart from the question. */
export interface PhoneSetup {
  /** Defaults to Google. */
  readonly provider?: 'google' | 'local';
  /** Undefined for a local model, which costs nothing. */
  readonly budget?: Budget;
  readonly model: string;
  readonly apiKey: string;
  /** The memory that is searched and written to. */
  readonly meetings: MeetingsDeps;
  /** Work tools and code. Defaults to none. */
  readonly sources?: Partial<AnswerSources> | undefined;
  readonly warmed?: MobileAnswerDeps['warmed'] | undefined;
  readonly consultMemory?: MobileAnswerDeps['consultMemory'];
  readonly systemPrompt?: MobileAnswerDeps['systemPrompt'];
  /** Defaults to the role for a live conversation. */
  readonly role?: MobileAnswerDeps['role'];
  readonly withheldTools?: MobileAnswerDeps['withheldTools'];
}

export interface PhoneResult {
  readonly ok: boolean;
  readonly answer?: MobileAnswerV1 | undefined;
  /** Whether the model answered in prose instead of using the answer tool. */
  readonly degraded: boolean;
  readonly errorCode?: string | undefined;
  /** Short names, in the order in which the calls ended. */
  readonly toolCalls: readonly {
    readonly tool: string;
    readonly args: unknown;
    readonly ok: boolean;
  }[];
  readonly turns?: number | undefined;
  readonly inputTokens?: number | undefined;
  readonly reasoningTokens: number;
  /** The cost of all requests, whether or not they led to an answer. */
  readonly costUsd: number;
  readonly wallMs: number;
}

const TIME_LIMIT_MS = 5 * 60_000;

/**
 * Asks a question as the phone does, at the time stated in the question. Nothing reaches a relay or the
 * disk.
 */
export async function askPhone(
  question: MobileQuestionV1,
  setup: PhoneSetup,
): Promise<PhoneResult> {
  const { provider = 'google', budget, model, apiKey, meetings } = setup;
  const { store, userId, userName } = meetings;
  const events: TelemetryEvent[] = [];
  const records: InteractionRecord[] = [];
  const spentBefore = budget?.spentUsd() ?? 0;
  let isCutOff = false;
  const googleClient: GoogleModelsClient | undefined = budget && {
    models: {
      async generateContent(request) {
        // The budget refuses this request, which isn't the model's fault.
        if (budget.isSpent()) isCutOff = true;
        return await budget.client.models.generateContent(request);
      },
    },
  };
  const startedAt = performance.now();
  const result = await runMobileAnswer(question, {
    // If another model replaced an unknown one, it would be measured under the wrong name.
    engine: {
      provider,
      model,
      fallbackModel: model,
      apiKey,
      googleClient,
    },
    role: setup.role ?? 'conversationAnswer',
    env: process.env,
    sources: {
      repoServices: NO_REPOSITORIES,
      // Without credentials, no work tool is offered.
      connectors: { keyStore: { get: () => null } },
      ...setup.sources,
      meetings,
      memory: { store, userId, sourceQuestionId: question.id },
    },
    warmed: { userName, ...setup.warmed },
    consultMemory: setup.consultMemory,
    systemPrompt: setup.systemPrompt,
    withheldTools: setup.withheldTools,
    now: () => new Date(question.at),
    telemetry: { emit: (event) => Promise.resolve(void events.push(event)) },
    interactions: {
      dir: '',
      append: (record) => Promise.resolve(void records.push(record)),
    },
    hooks: { onToolStart: () => undefined, isCancelled: () => false },
    // A local model gets as much time as in the program.
    timeLimitMs: provider === 'local' ? undefined : TIME_LIMIT_MS,
  });
  const wallMs = Math.round(performance.now() - startedAt);
  const run = events.find((event) => event.kind === 'mobile_answer_run');
  return {
    ok: result.ok,
    degraded: result.ok && result.degraded === true,
    ...(result.ok
      ? { answer: result.answer }
      : { errorCode: isCutOff ? 'BUDGET_SPENT' : result.errorCode }),
    toolCalls: records
      .flatMap(({ toolTrace }) => toolTrace)
      .map(({ tool, args, ok }) => ({ tool: shortToolName(tool), args, ok })),
    turns: run?.turns,
    inputTokens: run?.inputTokens,
    reasoningTokens: events.reduce(
      (sum, event) => sum + (event.kind === 'gather_turn' ? (event.reasoningTokens ?? 0) : 0),
      0,
    ),
    costUsd: (budget?.spentUsd() ?? 0) - spentBefore,
    wallMs,
  };
}

/** Returns the text to run checks on. */
export function answerText({ spokenAnswer, answerMarkdown }: MobileAnswerV1): string {
  return `${spokenAnswer}\n${answerMarkdown}`;
}

export function spokenQuestion(id: string, question: string, at: string): MobileQuestionV1 {
  return { id, at, question, briefDate: at.slice(0, 10), source: 'conversation' };
}

/** Returns the answer, or the reason why there is none. */
export function outcomeOf({ ok, answer, errorCode }: PhoneResult) {
  return ok ? { ok, answer } : { ok, errorCode };
}
