import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';

import { getUserRoleStamp } from '../../core/telemetry/accountStamps.ts';
import { isRecord, parseJson, textField, type UnknownRecord } from '../../shared/input.ts';
import type { TelemetryKind } from '../../shared/telemetry.ts';
import { projectInteraction } from './projectInteraction.ts';
import type { Spool } from './spool.ts';
import { readCompleteLines, type WholeLine } from './wholeLines.ts';
import { deriveEventId, type WireEvent } from './wireEvent.ts';

/** Whether the back end accepts events of this kind. It would only reject and count any others. */
const IS_ACCEPTED: Readonly<Record<TelemetryKind, boolean>> = {
  app_session: true,
  card_event: true,
  coding_run: true,
  meeting_outcome: true,
  moment_flag: true,
  correction_event: true,
  live_asr_window: true,
  detect_negative: true,

  memory_sync: false,
  capture_session: false,
  callout_probe: false,
  agent_run: false,
  live_surface: false,
  gather_turn: false,
  tool_call: false,
  permission: false,
  enrichment: false,
  card_chat: false,
  browse_run: false,
  briefing: false,
  model_fallback: false,
  mobile_question_drain: false,
  mobile_dispatch_drain: false,
  mobile_rtdb_connect: false,
  mobile_answer_run: false,
  mobile_bundle_publish: false,
  chat_event: false,
  consult_event: false,
  briefing_event: false,
};

export const UPLOADABLE_EVENT_KINDS: ReadonlySet<string> = new Set(
  Object.entries(IS_ACCEPTED).flatMap(([kind, isAccepted]) => (isAccepted ? kind : [])),
);

/** Adds to the spool what the program has logged since the last time. */
export interface Collector {
  /** Returns the number of events. Never fails. */
  collectOnce(): Promise<number>;
}

interface CollectorOptions {
  readonly spool: Spool;
  readonly eventFile: string;
  readonly interactionsFolder: string;
  readonly appVersion: string | undefined;
  /** Returns whether the text of a question asked at that time may be sent. */
  readonly mayUploadQuestion: (askedAtMs: number) => boolean;
}

/** Turns a record from a file into an event to send, or undefined if it must stay here. */
type Rule = (record: TimedRecord, eventId: () => string) => WireEvent | undefined;
type TimedRecord = UnknownRecord & { readonly ts: number };

export function createCollector(options: CollectorOptions): Collector {
  const { spool, eventFile, interactionsFolder, appVersion, mayUploadQuestion } = options;

  /** If this fails, the cursor stays where it was. */
  async function drainSource(source: string, path: string, rule: Rule): Promise<number> {
    const cursor = spool.getCursorOrNull(source);
    const { lines, nextCursor } = await readCompleteLines(path, cursor);
    let collected = 0;
    let reached = cursor;
    for (const slice of slicesOf(lines)) {
      const events = slice.flatMap((line) => eventOf(line, source, rule) ?? []);
      reached = slice.at(-1)?.end ?? nextCursor;
      // The database sometimes cleans up while storing. That takes a while, so it gets a separate turn
      // of the event loop.
      await nextTurn();
      if (!spool.collect(source, events, reached)) return collected;
      collected += events.length;
      await nextTurn();
    }
    if (reached !== nextCursor) spool.collect(source, [], nextCursor);
    return collected;
  }

  return {
    async collectOnce() {
      const deviceId = spool.deviceId();
      const eventRule: Rule = (record, eventId) => {
        const kind = textField(record, 'kind');
        if (!kind || !UPLOADABLE_EVENT_KINDS.has(kind)) return undefined;
        return {
          ...record,
          kind,
          schemaVersion: typeof record['schemaVersion'] === 'number' ? record['schemaVersion'] : 1,
          eventId: eventId(),
          deviceId,
          ...(appVersion ? { appVersion } : {}),
        };
      };
      const interactionRule: Rule = (record, eventId) => {
        const surface = textField(record, 'surface');
        if (surface === undefined) return undefined;
        return projectInteraction(
          { ...record, surface },
          {
            eventId: eventId(),
            deviceId,
            appVersion,
            userRole: getUserRoleStamp(),
            withQuestion: mayUploadQuestion(askedAt(record)),
          },
        );
      };

      const names = await readdir(interactionsFolder).catch(() => []);
      const sources: [source: string, path: string, rule: Rule][] = [
        ['events', eventFile, eventRule],
        ...names
          .filter((name) => name.endsWith('.jsonl'))
          .toSorted()
          .map((name): [string, string, Rule] => [
            `interactions:${name}`,
            join(interactionsFolder, name),
            interactionRule,
          ]),
      ];
      let collected = 0;
      for (const source of sources) {
        if (!spool.isOpen) break;
        // A file that doesn't exist yet or can't be read has to wait.
        collected += await drainSource(...source).catch(() => 0);
      }
      return collected;
    },
  };
}

/** A record is written after the answer, so the question was asked earlier. */
export function askedAt(event: TimedRecord): number {
  const { ts, latencyMs } = event;
  return typeof latencyMs === 'number' ? ts - latencyMs : ts;
}

function eventOf(line: WholeLine, source: string, rule: Rule): WireEvent | undefined {
  const record = parseJson(line.text);
  return isTimed(record) ? rule(record, () => deriveEventId(source, line)) : undefined;
}

function isTimed(record: unknown): record is TimedRecord {
  return isRecord(record) && typeof record['ts'] === 'number';
}

/** How much is stored in one transaction. Small enough that it never blocks the program for long. */
const SLICE = { lines: 100, bytes: 256 * 1024 };

function* slicesOf(lines: Iterable<WholeLine>): Generator<readonly WholeLine[]> {
  let slice: WholeLine[] = [];
  for (const line of lines) {
    slice.push(line);
    const bytes = line.end - (slice[0]?.offset ?? 0);
    if (slice.length < SLICE.lines && bytes < SLICE.bytes) continue;
    yield slice;
    slice = [];
  }
  if (slice.length > 0) yield slice;
}
