import { mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';

import { endTornLine } from '../../shared/appendLine.ts';
import { createQueue } from '../../shared/queue.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { ShellApp } from '../../shell/types.ts';
import { getTosStamp, getUserRoleStamp } from './accountStamps.ts';

/**
 * The program's event file, with one line of JSON per event. It is only ever appended to, and never
 * sent from here.
 */
export interface Telemetry extends TelemetrySink {
  readonly filePath: string;
}

type Fields = Readonly<Record<string, unknown>>;

/** The envelope's fields are read again for each line, so getters stay current. */
export function createTelemetry(
  folder: string,
  now: () => number = Date.now,
  envelope: Fields = {},
): Telemetry {
  const filePath = join(folder, 'events.ndjson');
  /** The folder exists, and the file doesn't end in half a line. */
  let isReady = false;
  /** A line that is still being written looks like a torn one. */
  const inOrder = createQueue();

  const write = async (line: Buffer): Promise<void> => {
    if (!isReady) {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await endTornLine(filePath);
    }
    // A failed write may leave half a line, or the folder may be gone.
    isReady = false;
    isReady = await appendAtOnce(filePath, line);
  };

  return {
    filePath,
    async emit(event) {
      try {
        const line = Buffer.from(`${JSON.stringify({ ts: now(), ...envelope, ...event })}\n`);
        await inOrder(() => write(line));
      } catch {
        // Reporting must never break the code that reports. The folder may have been deleted.
      }
    },
  };
}

/**
 * Uses a single write, because lines written in pieces would mix with others. Returns whether all of it
 * fitted on the disk.
 */
async function appendAtOnce(path: string, line: Buffer): Promise<boolean> {
  const file = await open(path, 'a');
  try {
    const { bytesWritten } = await file.write(line);
    return bytesWritten === line.length;
  } finally {
    await file.close();
  }
}

/**
 * The running program must create its sinks only here, so that no line is written without its envelope.
 */
export function createAppTelemetry(app: Pick<ShellApp, 'getVersion' | 'getPath'>): Telemetry {
  return createTelemetry(join(app.getPath('userData'), 'telemetry'), Date.now, {
    appVersion: app.getVersion(),
    schemaVersion: 1,
    get tosVersion() {
      return getTosStamp();
    },
    get userRole() {
      return getUserRoleStamp();
    },
  });
}

/**
 * Returns the same sink, but adds a request's ids to each event. The event's own fields take priority.
 * Create one per request: a shared one would add one capture's ids to another's events.
 */
export function withContext<Sink extends TelemetrySink>(base: Sink, context: Fields): Sink {
  const present = Object.fromEntries(
    Object.entries(context).filter(([, value]) => value !== undefined),
  );
  return { ...base, emit: (event) => base.emit({ ...present, ...event }) };
}
