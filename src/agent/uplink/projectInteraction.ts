import { isRecord, recordsOf, textField, type UnknownRecord } from '../../shared/input.ts';
import { maskSecrets } from '../../shared/maskSecrets.ts';
import type { WireEvent } from './wireEvent.ts';

/** What is added to the record of a question to make its event. */
interface InteractionEnvelope {
  readonly eventId: string;
  readonly deviceId: string;
  readonly appVersion: string | undefined;
  readonly userRole: string;
  /** Whether the engineer lets others read it. */
  readonly withQuestion: boolean;
}

/**
 * Returns what is sent of a question's record: how it went, but never a key, the answer, the prompts,
 * or what tools were asked and found. It is therefore built field by field. Fields without a value are
 * left out of its JSON.
 */
export function projectInteraction(
  record: UnknownRecord & { readonly ts: number; readonly surface: string },
  envelope: InteractionEnvelope,
): WireEvent {
  const text = (name: string) => textField(record, name) || undefined;
  return {
    kind: 'interaction',
    eventId: envelope.eventId,
    ts: record.ts,
    schemaVersion: 1,
    surface: record.surface,
    groundingStatus: text('groundingStatus'),
    latencyMs: record['latencyMs'],
    ok: record['ok'],
    toolTrace: recordsOf(record['toolTrace']).map(toolTraceOf),
    deviceId: envelope.deviceId || undefined,
    appVersion: envelope.appVersion || undefined,
    userRole: envelope.userRole || undefined,
    runId: text('runId'),
    meetingId: text('meetingId'),
    questionCategory: text('questionCategory'),
    errorCode: text('errorCode'),
    model: text('model'),
    provider: text('provider'),
    dispatchClientId: text('dispatchClientId'),
    conversationId: text('conversationId'),
    questionText: (envelope.withQuestion && maskSecrets(text('questionText') ?? '')) || undefined,
  };
}

/** One tool call as it is sent. */
export interface ToolTrace {
  readonly tool: string | undefined;
  readonly ok: unknown;
  readonly durationMs: unknown;
  readonly errorCode: string | undefined;
  readonly resultCount: number | undefined;
  readonly turnIndex: unknown;
}

function toolTraceOf(call: UnknownRecord): ToolTrace {
  return {
    tool: textField(call, 'tool'),
    ok: call['ok'],
    durationMs: call['durationMs'],
    errorCode: textField(call, 'errorCode') || undefined,
    resultCount: countResults(call['result']),
    turnIndex: call['turnIndex'],
  };
}

/** Returns how much a tool found, as far as the structure of its result shows. */
export function countResults(result: unknown): number | undefined {
  if (result == null) return undefined;
  if (Array.isArray(result)) return result.length;
  if (!isRecord(result)) return 1;
  const values = Object.values(result);
  return values.find(Array.isArray)?.length ?? values.length;
}
