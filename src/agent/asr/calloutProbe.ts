import type { ModelId } from '../../models/modelTable.ts';
import { type ToolLoopUsage, estimateCostUsd } from '../../models/pricing.ts';
import { type Env, envText } from '../../shared/env.ts';
import { asRecord, meetingIdOf, parseJson, textField } from '../../shared/input.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import { closedObject } from './closedObject.ts';
import { createGeminiGenerate } from './services/geminiGenerate.ts';
import type { GeminiGenerate, GeminiGenerateRequest } from './types.ts';
import { decodeWavMeta } from './window/mediaHeaders.ts';
import { isNobodyAsking } from './window/silence.ts';

/**
 * Listens to the last seconds of a window that is still being recorded, to find out whether somebody
 * has just asked the engineer something by name. If so, the page closes the window early. This runs
 * many times an hour, so a probe consists only of the audio and one short text.
 */

const DEFAULT_CALLOUT_PROBE_MODEL = 'gemini-3.1-flash-lite' satisfies ModelId<'google'>;

export const CALLOUT_PROBE_JSON_SCHEMA: GeminiGenerateRequest['jsonSchema'] = {
  name: 'callout_probe_result',
  schema: closedObject({
    calledOut: {
      type: 'boolean',
      description:
        'true ONLY when another speaker just addressed the engineer by name (or unambiguously directed a question at them) with a question or request for input.',
    },
    question: {
      type: 'string',
      description:
        'The question directed at the engineer, verbatim. Empty string when calledOut is false.',
    },
  }),
};

interface CalloutProbeResult {
  readonly calledOut: boolean;
  readonly question?: string;
}

/** If `ok` is false, nobody listened, and the page finds the question in its next regular window. */
export type CalloutProbeReply = CalloutProbeResult & {
  readonly ok: boolean;
  /** Only the transcribing provider may hear the meeting. The engineer can choose another at any time. */
  readonly mayListen?: false;
};

export function resolveCalloutProbeModel(env: Env): string {
  return envText(env, 'KELVO_CALLOUT_PROBE_MODEL') ?? DEFAULT_CALLOUT_PROBE_MODEL;
}

export function buildCalloutProbeRequest(
  audioWavBase64: string,
  selfName?: string,
): GeminiGenerateRequest {
  const name = selfName?.trim() || 'the engineer';
  return {
    parts: [
      { inlineData: { mimeType: 'audio/wav', data: audioWavBase64 } },
      {
        text:
          `Listen to this short stereo meeting-audio slice. The engineer is ${name}. ` +
          `Set calledOut=true ONLY if another speaker addresses ${name} by name (or unambiguously directs a question at them) WITH a question or request for input, and put that question verbatim in "question". ` +
          `The engineer's own voice is on the RIGHT stereo channel and their lines never count. ` +
          'When unsure, calledOut=false and question is the empty string.',
      },
    ],
    jsonSchema: CALLOUT_PROBE_JSON_SCHEMA,
  };
}

/** Fails only if the model call does. Any unexpected answer means that nobody called. */
export async function probeCallout(
  { audioWavBase64, selfName }: { audioWavBase64: string; selfName?: string | undefined },
  generate: GeminiGenerate,
): Promise<CalloutProbeResult> {
  const answer = parseJson(
    (await generate(buildCalloutProbeRequest(audioWavBase64, selfName))) ?? '',
  );
  if (asRecord(answer)['calledOut'] !== true) return { calledOut: false };
  const question = textField(answer, 'question')?.trim();
  return { calledOut: true, ...(question ? { question } : {}) };
}

interface CalloutProbeOptions {
  /** Whether Google may hear the meeting at all. */
  readonly mayListen: () => boolean;
  /** Returns an empty string if there is no key. */
  readonly resolveGoogleKey: () => string;
  readonly telemetry: TelemetrySink;
  readonly env?: Env | undefined;
}

/** Answers the page's probes. They go to the Gemini API, provided there is a key for it. */
export function createCalloutProbe({
  mayListen,
  resolveGoogleKey,
  telemetry,
  env = process.env,
}: CalloutProbeOptions): (request: unknown) => Promise<CalloutProbeReply> {
  return async (request) => {
    if (!mayListen()) return { ok: false, calledOut: false, mayListen: false };
    const startedAt = Date.now();
    const audioWavBase64 = textField(request, 'audioWavBase64');
    const model = resolveCalloutProbeModel(env);
    let usage: ToolLoopUsage | undefined;
    let result: CalloutProbeResult | undefined;
    try {
      const googleKey = resolveGoogleKey();
      if (googleKey && audioWavBase64 && isNobodyAsking(audioWavBase64)) {
        result = { calledOut: false };
      } else if (googleKey && audioWavBase64) {
        const generate = createGeminiGenerate(googleKey, model, (reported) => {
          usage = reported;
        });
        const selfName = textField(request, 'selfName');
        result = await probeCallout({ audioWavBase64, selfName }, generate);
      }
    } catch {
      // The reply says that nobody listened.
    }
    const reply = { ok: result !== undefined, ...(result ?? { calledOut: false }) };
    void telemetry.emit({
      kind: 'callout_probe',
      runId: textField(request, 'requestId') || 'callout',
      meetingId: meetingIdOf(request),
      ok: reply.ok,
      calledOut: reply.calledOut,
      durationMs: Date.now() - startedAt,
      audioDurationMs: decodeWavMeta(audioWavBase64)?.audioDurationMs,
      estimatedCostUsd: usage && estimateCostUsd('google', model, usage),
      inputTokens: usage?.inputTokens,
      outputTokens: usage?.outputTokens,
      audioInputTokens: usage?.audioInputTokens,
    });
    return reply;
  };
}
