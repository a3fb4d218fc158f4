/*
 * Tests the event log against real files in a new folder per test, then the stamps, the capture
 * marker and the run ids. Most log tests emit events through a sink and read the file back as
 * parsed lines. The marker's test compares the raw text instead, since the order of fields matters
 * there.
 */
import { readFile } from 'node:fs/promises';

import { afterEach, beforeEach, describe, expect, it } from 'vitest';

import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import {
  getTosStamp,
  getUserRoleStamp,
  setAcceptedTosVersion,
  setUserRole,
} from './accountStamps.ts';
import { type CaptureStamps, createCaptureSessionStamper } from './captureSession.ts';
import { createAppTelemetry, createTelemetry, type Telemetry, withContext } from './eventLog.ts';
import { newRunId } from './runId.ts';

let folder: string;
beforeEach(() => {
  folder = newTestFolder();
});
// The stamps belong to the process, not to a sink, so a new folder alone wouldn't reset them.
afterEach(() => {
  setAcceptedTosVersion(null);
  setUserRole(null);
});

/**
 * The final newline is trimmed first, because an empty last line can't be parsed as JSON.
 */
const linesOf = async (sink: Telemetry) =>
  (await readFile(sink.filePath, 'utf8'))
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line) as Record<string, unknown>);

/** The log accepts anything; only the types of its callers restrict the kinds. */
const anEvent = (fields: object) => fields as TelemetryEvent;

describe('the event log', () => {
  it('writes the current envelope before each event', async () => {
    const sink = createAppTelemetry({ getVersion: () => '1.2.3', getPath: () => folder });
    await sink.emit(anEvent({ kind: 'first' }));
    // Set after the sink was made: the second line shows them only because the envelope uses
    // getters.
    setAcceptedTosVersion('2026-05');
    setUserRole('pm');
    await sink.emit(anEvent({ kind: 'second', userRole: 'own' }));
    const [first, second] = await linesOf(sink);
    expect(Object.keys(first!)).toEqual([
      'ts',
      'appVersion',
      'schemaVersion',
      'tosVersion',
      'userRole',
      'kind',
    ]);
    expect(first).toMatchObject({
      appVersion: '1.2.3',
      schemaVersion: 1,
      tosVersion: 'unverified',
      userRole: 'unset',
    });
    expect(second).toMatchObject({ tosVersion: '2026-05', userRole: 'own' });
  });

  it('adds a request’s ids if there are any; the event’s own fields take priority', async () => {
    const sink = createTelemetry(folder, () => 7);
    // The undefined id is left out, but null is a value and gets written.
    const request = withContext(sink, { meetingId: undefined, cardId: 'c', runId: null });
    await request.emit(anEvent({ kind: 'a' }));
    await request.emit(anEvent({ kind: 'b', cardId: 'own' }));
    // The wrapper copies the base sink's other fields, so it has the same file path.
    expect(await linesOf(request)).toEqual([
      { ts: 7, cardId: 'c', runId: null, kind: 'a' },
      { ts: 7, cardId: 'own', runId: null, kind: 'b' },
    ]);
  });

  it('keeps every line whole when many are written at the same time', async () => {
    // Each sink has its own queue, so nothing orders the writes of one against those of the other.
    // Even numbers go to the first and odd ones to the second, both into the same file.
    const sinks = [createTelemetry(folder), createTelemetry(folder)];
    await Promise.all(
      Array.from({ length: 200 }, (_, n) =>
        sinks[n % 2]!.emit(anEvent({ kind: 'n', n, pad: 'x'.repeat(n) })),
      ),
    );
    const numbers = (await linesOf(sinks[0]!)).map(({ n }) => n as number);
    // Sorted, as only completeness is promised across two sinks. A torn or mixed line would
    // already have failed to parse.
    expect(numbers.toSorted((a, b) => a - b)).toEqual(Array.from({ length: 200 }, (_, n) => n));
  });

  it('keeps long lines whole and in order', async () => {
    const sink = createTelemetry(folder);
    const pad = 'x'.repeat(1_500_000);
    // All three start without waiting for each other, so their order comes from the sink's queue.
    await Promise.all(['a', 'b', 'c'].map((kind) => sink.emit(anEvent({ kind, pad }))));
    expect((await linesOf(sink)).map(({ kind }) => kind)).toEqual(['a', 'b', 'c']);
  });

  it('never fails its caller', async () => {
    // Node rejects a path with a null byte, so this fails while creating the folder. The circular
    // event below fails earlier, when it is turned into JSON.
    await createTelemetry('no\0folder').emit(anEvent({ kind: 'a' }));
    const circle: Record<string, unknown> = {};
    circle['self'] = circle;
    await createTelemetry(folder).emit(anEvent({ kind: 'a', circle }));
  });
});

it.each([
  ['2026-05', 'engineer', '2026-05', 'engineer'],
  ['  ', 'Staff engineer at Acme', 'unverified', 'unset'],
  [undefined, null, 'unverified', 'unset'],
])('stamps terms %j and role %j as %s and %s', (terms, role, tosStamp, roleStamp) => {
  // Valid values come first, so that "unverified" and "unset" prove that the stamp was cleared and
  // not merely never set.
  setAcceptedTosVersion('older');
  setUserRole('other');
  setAcceptedTosVersion(terms);
  setUserRole(role);
  expect([getTosStamp(), getUserRoleStamp()]).toEqual([tosStamp, roleStamp]);
});

it('marks each capture once, with its known configuration in a fixed order', async () => {
  const sink = createTelemetry(folder, () => 7);
  const emitted: Promise<void>[] = [];
  // One configuration per marked capture, taken from the front. The empty cost mode must vanish
  // from the line, and the order here differs from the written one on purpose.
  const stamps: CaptureStamps[] = [
    {
      inferenceMode: 'cloud',
      perceptionMode: 'cloud_fused',
      provider: 'google',
      costMode: '',
      gatherModel: 'g',
      detectModel: 'd',
      bundleVersion: '3',
    },
    {},
  ];
  // The stamper doesn't return the promise of its write, so it is collected here to be awaited
  // before the file is read.
  const emit = (event: TelemetryEvent): Promise<void> => {
    const written = sink.emit(event);
    emitted.push(written);
    return written;
  };
  const stamp = createCaptureSessionStamper({ emit }, () => {
    const next = stamps.shift();
    if (!next) throw new Error('no configuration');
    return next;
  });
  // An empty id is turned away before the configuration is resolved, so this uses up none.
  stamp('', { userId: 'u' });
  stamp('one', { userId: 'u' });
  // If this repeat weren't ignored, it would take the empty configuration meant for the second
  // capture.
  stamp('one');
  await Promise.all(emitted);
  stamp('two', { userId: '' });
  // No configuration is left, so resolving it throws. The stamper swallows that, and no line is
  // written.
  stamp('three');
  await Promise.all(emitted);
  expect((await readFile(sink.filePath, 'utf8')).split('\n')).toEqual([
    '{"ts":7,"kind":"capture_session","meetingId":"one","abArm":null,"userId":"u","bundleVersion":"3","detectModel":"d","gatherModel":"g","provider":"google","perceptionMode":"cloud_fused","inferenceMode":"cloud"}',
    '{"ts":7,"kind":"capture_session","meetingId":"two","abArm":null}',
    '',
  ]);
});

it('makes run ids from the clock', () => {
  // The random part is below 1,000,000, and 999,999 is "lflr" in base 36, hence at most four
  // characters. Zero gives a single "0".
  expect(newRunId(() => 1_780_000_000_000)).toMatch(
    new RegExp(`^run_${(1_780_000_000_000).toString(36)}_[0-9a-z]{1,4}$`),
  );
});
