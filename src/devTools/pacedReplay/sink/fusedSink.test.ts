/*
 * Tests the live session from both ends: what the service reports to its caller, and what the
 * server receives. Before each test a local server takes the place of the model's, and an
 * environment variable directs the client to it. Each connection is recorded in `connections`
 * along with the messages that arrive on it, so a test can answer as the server and inspect what
 * was sent. Where the moment of opening or the exact frames matter, a fake `liveConnect` replaces
 * the network altogether.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';

import type { StandinLiveSession } from '../../../../standins/models/geminiLive.ts';
import {
  type ModelStandins,
  startModelStandins,
} from '../../../../standins/models/modelStandins.ts';
import { startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import { asRecord, textField, type UnknownRecord } from '../../../shared/input.ts';
import type { BakeoffUsage } from './bakeoffSink.ts';
import { FusedSink } from './fusedSink.ts';
import { defaultLiveConnect } from './liveConnection.ts';
import { resolveFusedMaxFrames } from './liveSettings.ts';
import { type LiveSurfacingEvent, LiveSurfacingService } from './liveSurfacingService.ts';

// The vendor's own client, over a WebSocket on this machine.

interface Connection extends StandinLiveSession {
  /**
   * What the client sent on this connection, in order. The setup is kept separately by the
   * session.
   */
  readonly received: UnknownRecord[];
}

let models: ModelStandins;
let connections: Connection[];

beforeEach(async () => {
  // Shared by the whole file, so it has to be emptied or a test would count the connections of the
  // one before.
  connections = [];
  models = await startModelStandins({
    live(session) {
      const received: UnknownRecord[] = [];
      connections.push({ ...session, received });
      return (message) => received.push(message);
    },
  });
  vi.stubEnv('GOOGLE_GEMINI_BASE_URL', models.google.url);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await models.close();
});

/**
 * Collects everything that the service reports. The given options come last and so override the
 * defaults.
 */
function newService(more: Partial<ConstructorParameters<typeof LiveSurfacingService>[0]> = {}) {
  const events: LiveSurfacingEvent[] = [];
  const usages: BakeoffUsage[] = [];
  const heard: string[] = [];
  const service = new LiveSurfacingService({
    googleApiKey: 'key-of-the-test',
    sendEvent: (event) => events.push(event),
    onUsage: (usage) => usages.push(usage),
    onTranscript: (text) => heard.push(text),
    ...more,
  });
  return { service, events, usages, heard };
}

/**
 * One 16-bit little-endian sample, whose value identifies the piece of audio.
 */
const audio = (byte: number) => Uint8Array.of(byte, 0);
/**
 * Gives an empty list for a connection that doesn't exist yet, so it can be polled.
 */
const audioIn = (connection: Connection | undefined) =>
  (connection?.received ?? []).flatMap((message) => {
    const data = textField(asRecord(message['realtimeInput'])['audio'], 'data');
    return data === undefined ? [] : [data];
  });
/**
 * Encodes each piece separately, because each is expected in a message of its own.
 */
const base64 = (...bytes: number[]) =>
  bytes.map((byte) => Buffer.from(audio(byte)).toString('base64'));

const callCard = (title: string, id = title) => ({
  toolCall: {
    functionCalls: [
      { id, name: 'emit_card', args: { type: 'context', title, sections: [{ items: ['One'] }] } },
    ],
  },
});

test('a session hears the meeting in order, surfaces each topic once and counts each token once', async () => {
  const { service, events, usages, heard } = newService();
  // Pushed before there is a connection. It has to be kept and sent ahead of the second piece.
  service.pushAudio(audio(1), 100);
  const started = service.start();
  // A repeated start shares the first one's promise instead of opening a second connection.
  expect(service.start()).toBe(started);
  await started;
  service.pushAudio(audio(2), 200);
  const [session] = connections;
  const declared = JSON.stringify(session?.setup['tools']);
  for (const name of ['get_upcoming_meetings', 'grep', 'search_jira', 'emit_card']) {
    expect(declared).toContain(`{"name":"${name}",`);
  }
  session?.send({ serverContent: { inputTranscription: { text: 'Hello' } } });
  // The prompt's 100 tokens include the 60 from the cache, so 40 are reported as input. Otherwise
  // the cached ones would be paid for twice.
  session?.send({
    usageMetadata: { promptTokenCount: 100, cachedContentTokenCount: 60, responseTokenCount: 5 },
  });
  session?.send(callCard('Rollout plan: payments API'));
  // Without the stopword "review", this title has the same four words as the one before, an
  // overlap of 1 where 0.6 is enough to be refused.
  session?.send(callCard('Payments API rollout plan review'));
  session?.send({ toolCall: { functionCalls: [{ id: 'x', name: 'invented' }] } });
  // Two pieces of audio and the answers to three tool calls. Even a refused or unknown call is
  // answered.
  await vi.waitFor(() => expect(session?.received.length).toBeGreaterThanOrEqual(5));
  expect(audioIn(session)).toEqual(base64(1, 2));
  const answers = JSON.stringify(session?.received);
  expect(answers).toContain('Near-duplicate card suppressed');
  expect(answers).toContain('unknown tool');
  // The time is that of the latest push, not of the clock.
  expect(events).toMatchObject([
    { type: 'complete', timestamp: 200, data: { card: { title: 'Rollout plan: payments API' } } },
  ]);
  expect(usages).toMatchObject([{ inputTokens: 40, cacheReadInputTokens: 60, outputTokens: 5 }]);
  expect(heard).toEqual(['Hello']);
  await service.stop();
  // Audio after the stop must not open another connection.
  service.pushAudio(audio(3), 300);
  expect(connections).toHaveLength(1);
});

test('a connection that the server closes is resumed, and nothing said in the meantime is lost', async () => {
  const { service, events } = newService();
  await service.start();
  connections[0]?.send({ sessionResumptionUpdate: { resumable: true, newHandle: 'h1' } });
  connections[0]?.send({ goAway: { timeLeft: '5s' } });
  await vi.waitFor(() => {
    // Pushed on each poll, so that some audio falls into the gap between the two connections.
    service.pushAudio(audio(7), 1);
    expect(connections).toHaveLength(2);
  });
  expect(connections[1]?.setup).toMatchObject({ sessionResumption: { handle: 'h1' } });
  await vi.waitFor(() => expect(audioIn(connections[1])).not.toEqual([]));
  connections[1]?.close(1011, 'internal');
  await vi.waitFor(() => expect(connections).toHaveLength(3));
  // Neither interruption is reported, because the session recovered from both.
  expect(events).toEqual([]);

  // The server is gone permanently, which is reported once.
  await models.close();
  await vi.waitFor(() => expect(events).not.toEqual([]));
  const message = expect.stringMatching(/^live session closed: /);
  const closed = { type: 'error', data: { errorCode: 'LIVE_SESSION_CLOSED', message } };
  expect(events).toMatchObject([closed]);
  // After the final error, neither more audio nor the stop may report it again.
  service.pushAudio(audio(8), 2);
  await service.stop();
  expect(events).toHaveLength(1);
});

test('a failed start says why, whatever the server does, and never reveals the key', async () => {
  const sessionOf = (connect: ReturnType<typeof defaultLiveConnect>) =>
    connect('m', {}, { onMessage() {}, onError() {}, onClose() {} });
  // Nothing is expected to listen on this port, so the connection is refused at once.
  vi.stubEnv('GOOGLE_GEMINI_BASE_URL', 'http://127.0.0.1:9');
  const refused = await sessionOf(defaultLiveConnect('secret-key')).catch(String);
  expect(refused).toMatch(/ECONNREFUSED/);
  expect(refused).not.toContain('secret-key');
  // This server accepts the WebSocket but never sends a message, so only the limit of 200 ms ends
  // the wait.
  const sockets = new WebSocketServer({ noServer: true });
  const silent = await startScriptedServer({
    upgrade: (...request) => sockets.handleUpgrade(...request, () => undefined),
  });
  vi.stubEnv('GOOGLE_GEMINI_BASE_URL', silent.url);
  await expect(sessionOf(defaultLiveConnect('k', 200))).rejects.toThrow("didn't open within 0.2 s");
  for (const client of sockets.clients) client.terminate();
  await silent.close();

  const { service } = newService();
  const failed = service.start();
  await expect(failed).rejects.toThrow();
  // The address still leads to the closed server. A second start has to fail as well, rather than
  // pass for a running session.
  await expect(service.start()).rejects.toThrow();
});

test('a session that opens after the meeting was stopped is closed', async () => {
  const close = vi.fn();
  let open = (): void => undefined;
  const session = { close, sendRealtimeInput: vi.fn(), sendToolResponse: vi.fn() };
  // The connection stays pending until the test calls `open`, which allows the stop to come in
  // between.
  const liveConnect = () => () =>
    new Promise<typeof session>((resolve) => {
      open = () => resolve(session);
    });
  const { service } = newService({ liveConnect });
  const started = service.start();
  await service.stop();
  open();
  // The session arrives when nobody wants it any more. It has to be closed exactly once, or it
  // would stay open unnoticed.
  await expect(started).rejects.toThrow('stopped');
  expect(close).toHaveBeenCalledOnce();
  const late = newService({ liveConnect }).service;
  // Here the stop comes even before the start.
  await late.stop();
  await expect(late.start()).rejects.toThrow('stopped');
});

test('an unchanged screen costs nothing, and the frames of a restless one are limited', async () => {
  const sent: unknown[] = [];
  const events: unknown[] = [];
  const sink = new FusedSink({
    maxFramesPerSession: 3,
    liveConnect: () => async () => ({
      close() {},
      sendToolResponse() {},
      sendRealtimeInput: (input) => sent.push(input.media),
    }),
  });
  await sink.start({
    meetingId: 'm',
    userId: 'u',
    meta: {} as never,
    googleApiKey: '',
    emit: {
      card() {},
      transcript() {},
      usage() {},
      sessionEvent: ({ type }) => events.push(type),
    },
  });
  for (const frame of ['A', 'A', 'B', 'A', 'C', 'D', 'A']) sink.pushFrame(frame, 0);
  // The second A is unchanged and dropped, but the one after B passes, since only the last
  // forwarded frame is compared. That makes three, the limit.
  expect(sent.map((media) => asRecord(media)['data'])).toEqual(['A', 'B', 'A']);
  // C exceeds the limit and is reported as a drop. D and the last A are dropped silently.
  expect(events).toEqual(['connect', 'drop']);
  const ceilings = [{}, { KELVO_LIVE_MAX_FRAMES: '2.9' }, { KELVO_LIVE_MAX_FRAMES: 'abc' }];
  // The default is 240, a fraction is rounded down, and text that isn't a number results in no
  // limit.
  expect(ceilings.map((env) => resolveFusedMaxFrames(env))).toEqual([240, 2, Infinity]);
});
