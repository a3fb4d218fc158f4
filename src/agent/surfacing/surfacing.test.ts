/**
 * Cards in the sample meeting as a page sees them, on every provider. Vendors and work tools are
 * stand-ins.
 */
import { expect, test } from 'vitest';

import { geminiAnswer } from '../../../standins/models/gemini.ts';
import { openaiAnswer, openaiFailures } from '../../../standins/models/openai.ts';
import { HANG, type SeenRequest } from '../../../standins/models/scriptedServer.ts';
import { EARLIER_MEETINGS } from '../../../standins/sampleMeeting/earlierMeetings.ts';
import { ASKED, TOPIC } from '../../../standins/sampleMeeting/verdicts.ts';
import { createStaticDiscoveryCache } from '../../core/context/staticDiscovery.ts';
import { toCalendarEvent } from '../../data/outlookBridge/calendarEvent.ts';
import type { FrameGrabResult } from '../../data/screen/frameGrabber.ts';
import { PROVIDER_IDS } from '../../models/providerIds.ts';
import type { SurfacingEnvelope } from './surfacingEvents.ts';
import { openMeeting, useSampleWorld } from './testMeeting.ts';

/**
 * The tests share this world but count world.asks from zero, so they rely on its state being fresh
 * when each one starts.
 */
const world = await useSampleWorld();

test.each(PROVIDER_IDS)('on %s, a topic leads to a card that names its sources', async (id) => {
  const meeting = openMeeting(world, id);
  // Gives the archive something to cite, which is why the expected sources below include it.
  await meeting.archive.analyse(EARLIER_MEETINGS[0].id, {
    shortSummary: 'Idempotency key or longer delay?',
  });
  let storedAtFirst: unknown[] = [];
  // Reads the store at the moment the page hears of the card. If the card were stored only after
  // that event, storedAtFirst would stay empty, and the comparison below would fail.
  meeting.page.on('pushed', (_channel, { event }: SurfacingEnvelope) => {
    if (event.type === 'surfaced') storedAtFirst = meeting.stored();
  });
  // The reply says only that there was a topic. The card itself travels in the complete event.
  expect(await meeting.run({ detect: TOPIC })).toEqual({ ok: true, topicDetected: true });

  expect(meeting.pushedTypes()).toEqual([
    'detecting_topic',
    'topic_detected',
    'surfacing',
    'surfaced',
    'complete',
  ]);
  const { data } = meeting.pushed.find((event) => event.type === 'complete')!;
  // The id is srf_ followed by the request's id, which is r1 where a test gives no other.
  expect(data).toMatchObject({ cardId: 'srf_r1', affectsUser: true });
  const { card } = data!;
  expect(card.sections.map(({ source }) => source)).toEqual([
    'transcript',
    'jira',
    'confluence',
    'repo',
    'archive',
    'inferred',
  ]);
  expect(card.sections[1]?.items).toEqual([expect.stringContaining('ORD-421')]);
  expect(storedAtFirst).toEqual([{ ...card, id: 'srf_r1', affectsUser: true }]);

  expect(meeting.events.at(-1)).toMatchObject({
    kind: 'live_surface',
    ok: true,
    cardType: 'comparison',
    provider: id,
    fusedDetect: true,
    visionUsed: false,
    meetingId: 'm1',
    cardId: 'srf_r1',
  });
  // Telemetry must not carry what was said or looked up. Searching the whole list as text also
  // catches words in nested fields. The interactions record is different: it holds the topic's
  // text, as the next check shows.
  expect(JSON.stringify(meeting.events)).not.toMatch(/idempotency|ORD-421/i);
  expect(meeting.interactions).toMatchObject([
    { surface: 'live_pump', questionText: TOPIC.topic, groundingStatus: 'grounded', provider: id },
  ]);
});

test('a card doesn’t cite an earlier card of the same meeting', async () => {
  const meeting = openMeeting(world);
  await meeting.run({ detect: TOPIC });
  await meeting.ask('Is there a ticket for the idempotency key?');
  expect(meeting.stored()).toHaveLength(2);
  // No earlier meeting has been analysed here, so an archive source could only point back at the
  // first card, which is in the store when the question is asked.
  expect(JSON.stringify(meeting.stored())).not.toContain('archive');
});

test('a question to the engineer gets a first answer, and few turns to look things up', async () => {
  const meeting = openMeeting(world, 'google', { costModeSettings: { get: () => 'ultra' } });
  await meeting.run({ detect: ASKED });
  const [answer] = meeting.pushed.filter((event) => event.type === 'answer_first');
  expect(answer?.data.answer).toMatch(/^Yes\. The new table/);
  expect(meeting.pushedTypes().at(-1)).toBe('complete');
  expect(meeting.stored()).toMatchObject([{ title: 'Idempotency key in the same change' }]);
  const answeredFirst = { answerFirst: true, answerFirstMs: expect.any(Number) };
  // Here directedQuestion is a flag: telemetry learns that there was a question, not its words.
  expect(meeting.events.at(-1)).toMatchObject({ ...answeredFirst, directedQuestion: true });

  const { google } = world.models;
  const lookOn = geminiAnswer({ calls: [{ name: 'list_recent_meetings' }] });
  // The first answer is a separate request without tools. This time it never arrives.
  const answerNever = ({ json }: SeenRequest) => (json.tools ? lookOn : HANG);
  // Four replies cover the first answer and three turns of the gather. The same function serves
  // them all, so it doesn't matter in which order the two kinds of request arrive.
  google.script(answerNever, answerNever, answerNever, answerNever);
  // Takes over for later requests. The model keeps looking things up until a tool is forced;
  // undefined then leaves the reply to the world's usual answer.
  world.sayInstead = ({ forcedTool }) =>
    forcedTool ? undefined : { calls: [{ name: 'list_recent_meetings' }] };
  await meeting.run({ detect: ASKED, requestId: 'r2' });
  // Three, plus one in which the card is mandatory.
  expect(meeting.events.at(-1)).toMatchObject({ numTurns: 4 });
  // The first answer hangs, so its time is never set and the report leaves the key out altogether.
  expect(meeting.events.at(-1)).not.toHaveProperty('answerFirst');
});

test('a window without a topic costs one model call', async () => {
  const meeting = openMeeting(world);
  // A verdict with a blank topic doesn't count, so the run has to ask the model itself. That is
  // the one call counted below.
  const idle = { transcriptWindow: 'Ana: Nice weather.', detect: { topic: ' ' } };
  expect(await meeting.run(idle)).toEqual({ ok: true, topicDetected: false });
  expect(meeting.pushedTypes()).toEqual(['detecting_topic', 'no_topic', 'complete']);
  expect(world.asks).toHaveLength(1);
  expect(meeting.events).toMatchObject([{ kind: 'live_surface', topicDetected: false }]);
  // The run ends before the gather, and the interactions record is written only after one.
  expect(meeting.interactions).toEqual([]);
  // If there is a topic, that same call is enough to start.
  await meeting.run({ requestId: 'r2' });
  expect(meeting.stored()).toMatchObject([{ id: 'srf_r2' }]);
});

test('a question that has its card no longer counts, even if the window still contains it', async () => {
  const meeting = openMeeting(world, 'openai');
  // Requests with a schema are the ones that look for a topic. They get the question as verdict if
  // the prompt contains it. Other requests get undefined, so the usual card comes back.
  world.sayInstead = ({ schema, userTexts }) => {
    const isAsked = userTexts[0]?.includes(`: ${ASKED.directedQuestion}`);
    return schema && { text: isAsked ? JSON.stringify(ASKED) : '{}' };
  };
  const asked = `Priya: ${ASKED.directedQuestion}`;
  const say = async (requestId: string, transcriptWindow: string) => {
    // Events pile up over the runs. Without emptying the list, the topic_detected of r1 would make
    // the later calls true as well.
    meeting.pushed.length = 0;
    // A page may only know the titles of its cards.
    const alreadySurfacedTitles = meeting.stored().map(({ title }) => title);
    await meeting.run({ requestId, transcriptWindow, alreadySurfacedTitles });
    return meeting.pushedTypes().includes('topic_detected');
  };
  expect(await say('r1', asked)).toBe(true);
  // The prompt still contains the question, so the model reports it again here. It is the run that
  // drops it, because the question already has its card.
  expect(await say('r2', `${asked}\nTomas: Good question.`)).toBe(false);
  expect(world.asks.at(-1)?.userTexts[0]).toContain(`\n- Answered: ${ASKED.directedQuestion}`);
  // Asked a second time within the same window, it counts again: two occurrences are more than the
  // one that was answered.
  expect(await say('r3', `${asked}\nTomas: Good question.\n${asked}`)).toBe(true);
  // Once it has left the window, the same words are a new question.
  expect(await say('r4', 'Tomas: Next item.')).toBe(false);
  expect(await say('r5', `Tomas: Next item.\n${asked}`)).toBe(true);
});

// The first phrase differs from the window by a comma, so comparing exact strings would miss it.
// The second shares no word with the window, so the topic has to be recognised by something other
// than its quote.
test.each([
  ['while the window contains its words', 'Kafka, or RabbitMQ?'],
  ['even if the model doesn’t quote exactly', 'Which broker?'],
])('a topic that came to nothing isn’t paid for again %s', async (_name, triggerPhrase) => {
  const meeting = openMeeting(world, 'openai');
  const verdict = { ...TOPIC, triggerPhrase };
  // Detection gives the same verdict each time, while the gather answers in plain text and makes
  // no card.
  world.sayInstead = ({ schema }) => ({ text: schema ? JSON.stringify(verdict) : 'NO_TOPIC' });
  // The second window extends the first, as a sliding transcript does, so the question is still in
  // it.
  const windows = ['Kafka or RabbitMQ?', 'Kafka or RabbitMQ?\nAna: Not today.'];
  for (const window of windows) await meeting.run({ transcriptWindow: `Priya: ${window}` });
  // The second run only looked for a topic.
  expect(world.asks.map(({ schema }) => schema !== undefined)).toEqual([true, false, true]);
});

test('a topic whose card failed is found again, unless the page can try that card again', async () => {
  const meeting = openMeeting(world, 'openai');
  const found = JSON.stringify(TOPIC);
  world.sayInstead = ({ schema }) => schema && { text: found };
  // The first reply serves detection and the second makes the gather fail. Later runs get their
  // replies from sayInstead.
  world.models.openai.script(openaiAnswer({ text: found }), openaiFailures.unreadableFile());
  await meeting.run();
  expect(meeting.pushedTypes().slice(-2)).toEqual(['error', 'complete']);
  // The title tells the run that the page still has an entry for this topic, so the same verdict
  // leads to no second card.
  await meeting.run({ requestId: 'r2', alreadySurfacedTitles: [TOPIC.topic] });
  expect(meeting.stored()).toEqual([]);
  // Without that title the failed topic is free again, and this time the gather gets the usual
  // answer.
  await meeting.run({ requestId: 'r3' });
  expect(meeting.stored()).toMatchObject([{ id: 'srf_r3' }]);
});

test('a capture starts with a brief about its meeting, or silently', async () => {
  // An explicit undefined replaces the sample transcript, since a capture that has just begun has
  // none.
  const start = { captureStartBrief: true, transcriptWindow: undefined };
  const meeting = openMeeting(world);
  expect(await meeting.run(start)).toEqual({ ok: true, topicDetected: false });
  expect(meeting.pushedTypes()).toEqual(['no_topic', 'complete']);
  // The page sees only no_topic, without an error. The reason goes to telemetry, under a run id
  // made of brief_ and the request's id.
  expect(meeting.events).toMatchObject([{ runId: 'brief_r1', errorCode: 'NO_CALENDAR_MATCH' }]);
  expect(world.asks).toEqual([]);

  // Runs from 30 minutes ago to 30 minutes ahead, so the present moment falls inside the meeting
  // whenever the test is run.
  const event = toCalendarEvent({
    id: '1',
    title: 'Order service',
    start: new Date(Date.now() - 30 * 60_000),
    end: new Date(Date.now() + 30 * 60_000),
    isAllDay: false,
    seriesMasterId: null,
    body: 'Last night first.',
  });
  const invited = openMeeting(world, 'google', {
    calendar: {
      // Stays empty, so the brief has to get its meeting from listToday.
      listRange: async () => [],
      listToday: async () => [event],
      attendeeNamesForEvent: async () => ['Reid, Callum'],
    },
  });
  await invited.run(start);
  // The calendar gives the name with the surname first, and the prompt must turn it round. The s
  // flag lets the dots match line breaks, because the expected parts stand on different lines.
  expect(world.asks[0]?.userTexts[0]).toMatch(
    /Invited: Callum Reid\..+Last night first\..+search: ORD \(/s,
  );
  expect(invited.stored()).toMatchObject([{ title: expect.stringContaining('last night') }]);
});

test('a changed screen is examined; an unchanged one costs nothing', async () => {
  const lookedFor: (number | undefined)[] = [];
  const meeting = openMeeting(world, 'google', {
    // Notes the window before choosing the reply, so the list has length 1 on the first call,
    // which returns a picture. From the second call on, the screen counts as unchanged.
    async grabFrame(windowMs): Promise<FrameGrabResult> {
      lookedFor.push(windowMs);
      return lookedFor.length > 1
        ? { frame: null, skipReason: 'unchanged' }
        : { frame: { base64: 'AAAAAAAA', mediaType: 'image/jpeg' } };
    },
  });
  const sections = [{ items: ['x'], source: 'screen' }];
  const args = { type: 'context', title: 'Seen', sections };
  world.sayInstead = () => ({ calls: [{ name: 'emit_surfacing_card', args }] });
  // There is no topic in this verdict, only the start of the window, which must reach grabFrame as
  // 7.
  const changed = { screenChangeTriggered: true, detect: { windowStartMs: 7 } };
  await meeting.run(changed);
  // A single request, and it has the picture: a run set off by the screen goes to the gather
  // without a model call for detection.
  expect(world.asks).toMatchObject([{ hasImage: true }]);
  expect(meeting.stored()).toMatchObject([{ sections }]);
  // The 8 base64 characters of the frame stand for 6 bytes.
  expect(meeting.events.at(-1)).toMatchObject({ visionUsed: true, frameBytes: 6 });
  await meeting.run({ ...changed, requestId: 'r2' });
  // Still the one request of the first run. The second looked at the screen, found it unchanged
  // and ended before the gather.
  expect(world.asks).toHaveLength(1);
  expect(lookedFor).toEqual([7, 7]);
  expect(meeting.events.at(-1)).toMatchObject({ visionUsed: false, visionCacheHit: true });
});

test('no picture is sent if the engineer forbids it while their sources are still loading', async () => {
  let isAllowed = true;
  const frame = { base64: 'AAAAAAAA', mediaType: 'image/jpeg' } as const;
  const slow = createStaticDiscoveryCache();
  const meeting = openMeeting(world, 'google', {
    grabFrame: async () => ({ frame: isAllowed ? frame : null }),
    discovery: {
      ...slow,
      // Permission is withdrawn while the sources load. A frame grabbed before they were awaited
      // would still be allowed and would end up in the request.
      async get() {
        await new Promise((resolve) => setTimeout(resolve, 50));
        isAllowed = false;
        return {};
      },
    },
  });
  await meeting.run({ detect: TOPIC });
  // The verdict came with the request, so the first model call is already the gather, the one that
  // could carry a picture.
  expect(world.asks[0]).toMatchObject({ hasImage: false });
});

// Both values are a single space, so the checks must look past whitespace. The blank window in the
// second row replaces the sample transcript.
test.each([
  [' ', {}, 'userQuery is required'],
  ['Why?', { transcriptWindow: ' ' }, 'transcriptWindow is required'],
])('refuses the question %j with %j', async (question, request, error) => {
  const meeting = openMeeting(world);
  expect(await meeting.ask(question, request)).toEqual({ ok: false, error });
  // A refused question starts no run, so the page gets no event that it would have to clear away.
  expect(meeting.pushed).toEqual([]);
});
