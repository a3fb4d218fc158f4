import { mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';

import { endTornLine } from '../../shared/appendLine.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { ShellApp } from '../../shell/types.ts';
import { getTosStamp, getUserRoleStamp } from './accountStamps.ts';

/** The program's event file: one JSON line an event, only ever appended to, never sent from here. */
export interface Telemetry extends TelemetrySink {
  readonly filePath: string;
}

type Fields = Readonly<Record<string, unknown>>;

/** The envelope's fields are read anew for each line, so getters stay current. */
export function createTelemetry(
  folder: string,
  now: () => number = Date.now,
  envelope: Fields = {},
): Telemetry {
  const filePath = join(folder, 'events.ndjson');
  /** The folder is there, and the file doesn't end in half a line. */
  let isReady = false;
  /** One line at a time: one that is still being written looks like a torn one. */
  let latest = Promise.resolve();

  const write = async (line: Buffer): Promise<void> => {
    if (!isReady) {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await endTornLine(filePath);
    }
    isReady = await appendAtOnce(filePath, line);
  };

  return {
    filePath,
    async emit(event) {
      try {
        const line = Buffer.from(`${JSON.stringify({ ts: now(), ...envelope, ...event })}\n`);
        const written = latest.then(() => write(line));
        latest = written.catch(() => void (isReady = false));
        await written;
      } catch {
        // What is reported must never break what reports it. Its folder may have been removed.
      }
    },
  };
}

/**
 * In a single write: lines that are written in pieces would mix with others. Says whether all of it
 * found room.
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

/** The only way the running program makes a sink: no line goes out without its envelope. */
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
 * The same sink with a request's own ids on each event; an event's own field wins. Make one for
 * each request: a shared one would carry one capture's ids into another's events.
 */
export function withContext<Sink extends TelemetrySink>(base: Sink, context: Fields): Sink {
  const present = Object.fromEntries(
    Object.entries(context).filter(([, value]) => value !== undefined),
  );
  return { ...base, emit: (event) => base.emit({ ...present, ...event }) };
}
