import { SERVICE_KEYS, type ServiceKey } from '../../src/data/secureStore/serviceKeys.ts';
import { ORDER_SERVICE } from '../../standins/calendar/sampleCalendar.ts';
import {
  EARLIER_MEETINGS,
  type EarlierMeeting,
} from '../../standins/sampleMeeting/earlierMeetings.ts';
import { MIRA, TOMAS } from '../../standins/services/people.ts';
import { SAMPLE_KEYS } from '../../standins/services/sampleKeys.ts';
import { call } from './bridge.ts';
import type { Session } from './session.ts';
import { addWords, hasSummary, summarise } from './summaries.ts';
import type { CalendarMeeting, Meeting, Transcripts } from './transcripts.ts';

/** The sample meeting and the earlier ones, as they are in the calendar. */
export const SAMPLE_EVENT: CalendarMeeting = {
  title: ORDER_SERVICE.title,
  seriesMasterId: ORDER_SERVICE.id,
};

/** What the slots of the key store are called for the engineer. */
const NAMES: Readonly<Partial<Record<ServiceKey, string>>> = {
  jira: 'Jira and Confluence',
  figma: 'Figma',
  slack: 'Slack',
  brave: 'web search',
};
const LINE_MS = 6000;

const LIST = new Intl.ListFormat('en', { type: 'conjunction' });

/**
 * Connects everything around the sample people, once: their work tools for the whole program, and their
 * earlier meetings for each of them. Returns what it did. Empty if everything was already there.
 */
export async function connectSampleWorld(
  session: Session,
  transcripts: Transcripts,
  preparedVendors: readonly string[],
): Promise<string | undefined> {
  const { provider } = await call(session.bridge.provider.get());
  // Doesn't spend money on anybody's own key without being asked. The summaries can be requested under
  // Meetings.
  const mayAskModel = preparedVendors.some((name) => name.toLowerCase() === (provider ?? 'google'));
  const tools = await once('workTools', () => connectWorkTools(session));
  const meetings = await once(`meetings.${session.account.id}`, async () => {
    for (const meeting of EARLIER_MEETINGS) {
      await addMeeting(session, transcripts, meeting, mayAskModel);
    }
    return [`the last two meetings of “${SAMPLE_EVENT.title}”`];
  });
  const done = [...tools, ...meetings];
  if (done.length === 0) return undefined;
  const where = tools.length > 0 ? ' Change it under Settings.' : '';
  return `Connected for you to try: ${LIST.format(done)}.${where}`;
}

/** If a step fails, it is retried when the page is loaded again. */
async function once(step: string, take: () => Promise<string[]>): Promise<string[]> {
  const mark = `kelvo.sampleWorld.${step}`;
  if (localStorage.getItem(mark) !== null) return [];
  const done = await take();
  localStorage.setItem(mark, new Date().toISOString());
  return done;
}

/** A filled slot stays unchanged. */
async function connectWorkTools({ bridge }: Session): Promise<string[]> {
  const { services } = await call(bridge.keys.status());
  const missing = SERVICE_KEYS.filter(
    (service) =>
      SAMPLE_KEYS[service] !== undefined &&
      !services.includes(service) &&
      // The sample's design file doesn't belong to the engineer's own account.
      !(service === 'figma_file_key' && services.includes('figma')),
  );
  for (const service of missing) await call(bridge.keys.set(service, SAMPLE_KEYS[service]!));
  return missing.flatMap((service) => NAMES[service] ?? []);
}

async function addMeeting(
  session: Session,
  transcripts: Transcripts,
  { id, startedAt, lines }: EarlierMeeting,
  mayAskModel: boolean,
): Promise<void> {
  const { account } = session;
  const start = startedAt.getTime();
  const spokenLines = lines.map(([speaker, text], index) => {
    const mine = speaker === MIRA.name && account.name !== TOMAS.name;
    return { speaker: mine ? account.name : speaker, text, mine, atMs: start + index * LINE_MS };
  });
  const meeting: Meeting = {
    id,
    startedAt: start,
    endedAt: start + spokenLines.length * LINE_MS,
    event: SAMPLE_EVENT,
    parts: [{ startMs: start, lines: spokenLines }],
  };
  // Lines can only be added, and an earlier attempt that was cut short may have got this far.
  const isNew =
    !(await hasSummary(session, id)) &&
    (await summarise(session, meeting)).stage === 'empty_transcript';
  if (isNew) await addWords(session, meeting);
  // Before its summary, which would otherwise be listed without a title.
  transcripts.save(meeting);
  if (isNew && mayAskModel) await summarise(session, meeting);
}
