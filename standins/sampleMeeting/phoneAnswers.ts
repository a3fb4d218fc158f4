/*
 * Answers a question from the phone in turns: a topic is chosen by the words of the question, its
 * lookups are called until it needs no more, and then the answer goes out through the emit tool.
 * Nothing is remembered between turns, so each one derives its state again from the prompt and all
 * tool results so far. Once the answer is delivered, an empty text ends the exchange.
 */
import { asRecord, parseJson, recordsOf, textField } from '../../src/shared/input.ts';
import { DASHBOARD_URL } from '../browser/dashboard.ts';
import { weekName } from '../browser/dashboardPages.ts';
import type { ModelAnswer, PreparedAnswer, ToolCall } from '../models/answers.ts';
import { NO_MODEL } from '../models/preparedAnswers.ts';
import { dayName } from '../services/people.ts';
import { meetingPageIn, meetingToRead } from './chatAnswers.ts';

interface PhoneAnswer {
  readonly spokenAnswer: string;
  readonly answerMarkdown: string;
  readonly freshnessNote: string;
}

/** What can be asked on the phone after the sample meeting: one or more lookups, then an answer. */
interface Topic {
  readonly question: RegExp;
  /** Returns the calls of the next turn, based on earlier results. Empty if it can answer. */
  lookUp(results: readonly string[], prompt: string): readonly ToolCall[];
  /**
   * Must cope with empty results, since lookups are skipped if their tool isn't offered or the
   * answer is forced.
   */
  answer(results: readonly string[], prompt: string): PhoneAnswer;
}

const LIVE = 'answered live from your desktop just now';

/**
 * Captures the time of the snapshot and its JSON, which has to stand on a single line because a
 * dot matches no line break.
 */
const SCHEDULE = /## Your upcoming schedule \(.*as of (.+)\)\n\n(\{.+\})/;

/**
 * The first match wins, so the order matters. `Which orders were sent twice?` fits the first two
 * topics and belongs to the dashboard.
 */
const TOPICS: readonly Topic[] = [
  {
    question: /\bsent twice\b|\border desk\b/i,
    lookUp: (results) =>
      results.length === 0
        ? [
            {
              name: 'browse_business_tool',
              args: {
                question: `How many orders were sent twice, ${weekName(1)}?`,
                url: DASHBOARD_URL,
              },
            },
          ]
        : [],
    answer([page = '']) {
      const answer = /^ANSWER: (.+)/m.exec(page)?.[1];
      // A source of exactly `none` counts as no source.
      const source = /^SOURCE: (?!none$)(.+)/m.exec(page)?.[1];
      // Keeps the sentence up to `allowed it.` and drops what follows on that line.
      const reason = /^NOT ALLOWED: (.+ allowed it\.)/m.exec(page)?.[1];
      const found =
        answer ??
        'I couldn’t look it up. Under Settings, Computer use, choose Read and open the sample browser.';
      const spokenAnswer = reason ? `${found} ${reason}` : found;
      const answerMarkdown = source ? `${spokenAnswer}\n\n- ${source}` : spokenAnswer;
      return { spokenAnswer, answerMarkdown, freshnessNote: LIVE };
    },
  },
  {
    question: /\b(?:retry|retries|orders?|duplicates?|decided?)\b/i,
    lookUp(results) {
      if (results.length === 0) {
        return [
          { name: 'search_past_meetings', args: { query: 'idempotency key retries' } },
          { name: 'search_jira', args: { query: 'idempotency key' } },
        ];
      }
      // Reads one page a turn, from the newest meeting back, until a page has decisions or no
      // meeting is left.
      const meetingId = meetingToRead(results);
      return meetingId ? [{ name: 'get_meeting_detail', args: { meetingId } }] : [];
    },
    answer(results) {
      const page = meetingPageIn(results) ?? '';
      const [, title] = /^# (.+)/.exec(page) ?? [];
      // Takes only the first decision, without its reason or its author: `- Keep the delay — it
      // works` gives `Keep the delay`.
      const [, decision] = /^## Decisions.*\n- (.+?)(?: — .+| \(by: .+)?$/m.exec(page) ?? [];
      if (!title || !decision) {
        const spokenAnswer = title
          ? `You last talked about it in “${title}”, and decided nothing yet.`
          : 'I looked through your meetings and found nothing on that yet.';
        return { spokenAnswer, answerMarkdown: spokenAnswer, freshnessNote: LIVE };
      }
      const [, day] = /^Date: (\S+)/m.exec(page) ?? [];
      // Looks through all results instead of at a fixed place, since their number depends on the
      // tools offered and the pages read.
      const [ticket] = results.flatMap((result) =>
        recordsOf(asRecord(parseJson(result))['tickets']),
      );
      const key = textField(ticket, 'key');
      const status = textField(ticket, 'status');
      const written = key ? `\n- **${key}** ${textField(ticket, 'summary')}: ${status}` : '';
      return {
        spokenAnswer: `In “${title}” you settled this: ${decision}.${key ? ` The ticket is ${key}, and it says ${status}.` : ''}`,
        answerMarkdown: `**${title}**, ${dayName(new Date(`${day}T12:00`))}\n\n- ${decision}${written}`,
        freshnessNote: key ? 'Jira as of this lookup' : LIVE,
      };
    },
  },
  {
    question: /\b(?:next|today|tomorrow|calendar|meetings?)\b/i,
    // Right after the start, the question may arrive before the calendar's snapshot.
    lookUp: (results, prompt) =>
      results.length > 0 || SCHEDULE.test(prompt)
        ? []
        : [{ name: 'get_upcoming_meetings', args: {} }],
    answer([found = ''], prompt) {
      // The snapshot in the prompt comes first. The result of the lookup is used only if the
      // prompt has none.
      const [, asOf, snapshot = found] = SCHEDULE.exec(prompt) ?? [];
      // Takes the first later event in the order of the list, so this relies on the list being
      // sorted by start. An event without a start gives NaN, which is never greater, and is passed
      // over.
      const next = recordsOf(asRecord(parseJson(snapshot))['events']).find(
        (event) => Date.parse(textField(event, 'startAt') ?? '') > Date.now(),
      );
      if (!next) {
        const spokenAnswer = 'I see no further meeting in your calendar.';
        return { spokenAnswer, answerMarkdown: spokenAnswer, freshnessNote: LIVE };
      }
      const [title, day] = [textField(next, 'title'), textField(next, 'dayOfWeek')];
      // Cuts the time out of the ISO text, so `2030-01-02T09:30:00` gives `09:30`. The clock stays
      // as written, with no conversion to the local time zone.
      const clock = textField(next, 'startAt')?.slice(11, 16);
      return {
        spokenAnswer: `Next is “${title}”, ${day} at ${clock}.`,
        answerMarkdown: `**${title}**, ${day}, ${clock}`,
        freshnessNote: asOf ? `from your calendar snapshot, as of ${asOf}` : LIVE,
      };
    },
  },
];

/**
 * Answers questions from the phone about the sample meeting and the calendar, using what the tools
 * find.
 */
export const phoneAnswers: PreparedAnswer = ({
  tools,
  forcedTool,
  userTexts,
  toolResults,
}): ModelAnswer | undefined => {
  // Compares only the end of the name, because a tool may be offered with a prefix. The answer
  // must then use the full name found here.
  const emit = [...tools, forcedTool].find((name) => name?.endsWith('emit_mobile_answer'));
  if (!emit) return undefined;
  if (toolResults.at(-1)?.startsWith('Answer delivered')) return { text: '' };
  const prompt = userTexts.join('\n');
  const question = /## Question \(.*\)\n\n(.+)/.exec(prompt)?.[1] ?? '';
  const topic = TOPICS.find((one) => one.question.test(question));
  // A forced tool leaves no room for lookups, so the topic answers with what it has. A lookup
  // whose tool isn't offered disappears here instead of being called in vain.
  const lookUps = (forcedTool ? [] : (topic?.lookUp(toolResults, prompt) ?? [])).flatMap((call) =>
    tools.filter((name) => name.endsWith(call.name)).map((name) => ({ ...call, name })),
  );
  if (lookUps.length > 0) return { calls: lookUps };
  // Also reached without a question in the prompt, because the empty text fits no topic.
  const answer = topic?.answer(toolResults, prompt) ?? {
    spokenAnswer: `${NO_MODEL} Ask me about the retries, or about your next meeting.`,
    answerMarkdown: 'Ask about **the retries** or **your next meeting**.',
    freshnessNote: LIVE,
  };
  // The note is added to the written answer only, so it isn't read out after each spoken one.
  const args = { ...answer, answerMarkdown: `${answer.answerMarkdown}\n\n${NO_MODEL}` };
  return { calls: [{ name: emit, args }], usage: { input: 9000, output: 180 } };
};
