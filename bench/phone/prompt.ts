/*
 * Asks two unrelated phone questions and reports which share of the second prompt matches the
 * start of the first. A scripted server plays the model, records the requests and gives the same
 * answer to each. Meetings, calendar and notes are in place beforehand, and forty earlier
 * exchanges are stored without asking the model, so that both questions have a history behind
 * them.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { createMobileAnswerRunAnswer } from '../../src/agent/mobile/answer/answerQuestion.ts';
import { createCalendarWarmer } from '../../src/agent/mobile/context/calendarSnapshot.ts';
import { keepExchange } from '../../src/agent/mobile/questions/qaCards.ts';
import { newTestContext } from '../../src/core/context/testContext.ts';
import { newTestArchive } from '../../src/core/meetings/testArchive.ts';
import { toCalendarEvent } from '../../src/data/outlookBridge/calendarEvent.ts';
import { asMeetingId, type UserId } from '../../src/shared/ids.ts';
import { geminiAnswer } from '../../standins/models/gemini.ts';
import { type SeenRequest, startScriptedServer } from '../../standins/models/scriptedServer.ts';
import { SAMPLE_KEYS } from '../../standins/services/sampleKeys.ts';
import type { Report } from '../report.ts';

const QUESTIONS = ['What is my next meeting?', 'Any update on the billing migration?'];
const HOUR_MS = 3_600_000;
const briefDate = '2026-12-30';

/** Two unrelated questions: a server can reuse the common start of their prompts. */
export async function benchPrompt(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-phone-'));
  const args = { spokenAnswer: 'Soon.', answerMarkdown: 'Soon. '.repeat(50), freshnessNote: '' };
  const model = await startScriptedServer({
    usually: () => geminiAnswer({ calls: [{ name: 'emit_mobile_answer', args }] }),
  });
  // Set before the desk is opened, so that the model's client finds the local server.
  process.env['GOOGLE_GEMINI_BASE_URL'] = model.url;
  try {
    const { deps: user, analyse } = newTestArchive();
    const ask = await openDesk(folder, user.userId);
    for (let index = 0; index < 5; index += 1) {
      await analyse(asMeetingId(`m${index}`), {
        shortSummary: 'What was said of the retries. '.repeat(4),
      });
    }
    const earlier = Array.from({ length: 40 }, (_, index) => `What became of topic ${index}?`);
    const now = Date.now();
    for (const [index, question] of [...earlier, ...QUESTIONS].entries()) {
      const id = `q${index}`;
      // One hour apart: the oldest exchange is 40 hours old, and index 40, the first question that
      // is really asked, falls on the present moment.
      const at = new Date(now - (earlier.length - index) * HOUR_MS).toISOString();
      // The earlier questions skip the model, so they leave no requests among those compared
      // below.
      if (index >= earlier.length) {
        const result = await ask({ id, at, question, briefDate }, user, {
          onToolStart: () => undefined,
          isCancelled: () => false,
        });
        if (!result.ok) throw new Error(result.errorCode);
      }
      // Stored only after the answer, so that a question isn't part of its own history, while the
      // first one can already be part of the second's.
      keepExchange(user, { ...args, id, at, question, briefDate, deferToDesktop: false });
    }
    // Takes the first two requests as the prompts of the two questions, which holds as long as
    // each question causes a single request.
    const [first = '', second = ''] = model.requests.map(promptOf);
    let shared = 0;
    // Stops at the first difference: "abcd" and "abxy" share 2 of 4 characters, so 0.5. If the
    // first prompt is shorter, its missing character differs too and ends the loop. Without a
    // second request, the result is 0 / 0, NaN.
    while (shared < second.length && first[shared] === second[shared]) shared += 1;
    report('prompt.shared', shared / second.length);
  } finally {
    await model.close();
    await rm(folder, { recursive: true, force: true });
  }
}

/** Opens the desk of an engineer with a week of meetings and as many notes as fit into a prompt. */
async function openDesk(folder: string, userId: UserId) {
  const event = (index: number) => {
    // One meeting every four hours from now on, each an hour long; the last of the twenty starts
    // in 76 hours.
    const start = new Date(Date.now() + index * 4 * HOUR_MS);
    const times = { start, end: new Date(start.getTime() + HOUR_MS) };
    const body = 'Please read the page before we meet.';
    const id = String(index);
    return toCalendarEvent({
      ...times,
      id,
      title: `Sync ${id}`,
      isAllDay: false,
      seriesMasterId: null,
      body,
    });
  };
  const calendarWarmer = createCalendarWarmer({
    // Ignores which range is requested and returns the same twenty meetings.
    listRange: async () => Array.from({ length: 20 }, (_, index) => event(index)),
  });
  // Finished before the first question, so that no answer has to wait for the calendar.
  await calendarWarmer.warm();
  const { context } = newTestContext(folder, 'google', { ...SAMPLE_KEYS, google: 'a-key' });
  const note = '- [2026-11-02] Orders reach the warehouse through one queue.\n';
  // `begin` returns the function that takes the warmed content, hence the two calls. Each note has
  // 61 characters, so 390 of them make 23,790.
  context.warmed.begin(userId)({
    head: '',
    consultHead: note.repeat(390),
    repoMap: '',
    identity: null,
  });
  return createMobileAnswerRunAnswer(context, {
    calendarWarmer,
    repoWarmer: { read: () => ({ manifest: '', compactRepoMap: '' }) },
    getCodingSessions: () => undefined,
    getBrowse: () => undefined,
    onMemoryChanged: async () => undefined,
  });
}

/** Returns the instructions, the tools and the message in the order in which a vendor reads them. */
function promptOf({ json }: SeenRequest): string {
  // The order decides the result: a difference in the instructions ends the common start, even if
  // the tools after them are identical.
  return JSON.stringify([json.systemInstruction, json.tools, json.contents[0].parts[0].text]);
}
