/*
 * Plays the model for the sample meeting by recognising phrases in the prompt. A request for
 * detection gets a verdict, a question asked out loud gets a short spoken answer, and a request
 * for a card goes to gather. That takes several turns: it calls the card's look-ups, turns their
 * results into sections and hands the card to the tool that shows it. Nothing is remembered
 * between calls; the tool results in the request tell which turn it is.
 */
import { asRecord, parseJson, recordsOf, textField } from '../../src/shared/input.ts';
import type { ModelAnswer, ModelAsk, PreparedAnswer } from '../models/answers.ts';
import { NO_MODEL_SECTION } from '../models/preparedAnswers.ts';
import { dayName } from '../services/people.ts';
import { statusOf } from './chatAnswers.ts';
import { ANSWER_LINE, QUESTION, QUESTION_LINE, type ScriptLine, TOPIC_LINE } from './script.ts';
import { ASKED, NOTHING_DETECTED, OVERHEARD, TOPIC } from './verdicts.ts';
import { EARLIER_SUMMARIES } from './writeUps.ts';

interface Section {
  readonly heading?: string;
  readonly items: readonly string[];
  readonly source: string;
}

/**
 * One look into a source, and what a card says about the result. Undefined if the source wasn't used.
 */
interface LookUp {
  /**
   * The end of the tool's name, since gather accepts any prefix before it.
   */
  readonly tool: string;
  readonly args: Readonly<Record<string, string>>;
  readonly heading: string;
  readonly source: string;
  /**
   * Gets every result of the run, also those of other tools, so it has to return an empty list for
   * text in a format that isn't its own. For the same reason, a card with two look-ups of one kind
   * would show the same items twice.
   */
  read(result: string): readonly string[];
}

/** A card about the sample meeting. */
interface SampleCard {
  /** Part of the prompt that requests it. */
  readonly about: string | RegExp;
  readonly type: string;
  readonly title: string;
  readonly opening: readonly Section[];
  readonly lookUps: readonly LookUp[];
}

const tickets = (query: string): LookUp => ({
  tool: 'search_jira',
  args: { query },
  heading: 'Tickets',
  source: 'jira',
  read: (result) =>
    recordsOf(asRecord(parseJson(result))['tickets']).map((ticket) => {
      return `**${textField(ticket, 'key')}** ${textField(ticket, 'summary')}. ${statusOf(ticket)}.`;
    }),
});

const pages = (query: string): LookUp => ({
  tool: 'search_confluence',
  args: { query },
  heading: 'Written down',
  source: 'confluence',
  // Tickets arrive under the key tickets and pages under documents. This key is what keeps the two
  // readers from taking each other's results.
  read: (result) =>
    recordsOf(asRecord(parseJson(result))['documents']).map(
      (page) => `There is a page on it: “${textField(page, 'title')}”.`,
    ),
});

/** What lines in the sample people's repository mean. */
const MEANINGS: readonly (readonly [RegExp, (value?: string) => string])[] = [
  [
    /^delaySeconds: (\d+)/,
    (delay) => `The worker waits **${delay} seconds** before it tries again`,
  ],
  [/^request_id +text/, () => 'The new table has the column `request_id`, which isn’t unique yet'],
];

const code = (pattern: string): LookUp => ({
  tool: 'grep',
  args: { pattern, output_mode: 'content' },
  heading: 'In the code',
  source: 'repo',
  // "path:line:text"
  read: (result) =>
    [...result.matchAll(/^(\S+?):(\d+):\s*(.+)$/gm)].flatMap(([, path, line, text = '']) =>
      MEANINGS.flatMap(([known, explain]) => {
        // From src/retrySettings.ts:4:  delaySeconds: 30, the pattern above takes the path, the 4
        // and the text without its indent, and the item says that the worker waits 30 seconds. The
        // same search also finds await wait(RETRY.delaySeconds); in the worker, but that yields
        // nothing, because MEANINGS looks only at the start of the text.
        const found = known.exec(text);
        return found ? [`${explain(found[1])}: \`${path}\`, line ${line}.`] : [];
      }),
    ),
});

const meetings = (query: string): LookUp => ({
  tool: 'search_past_meetings',
  args: { query },
  heading: 'Earlier meetings',
  source: 'archive',
  // Newest first: days written as year, month and day sort correctly as text.
  read: (result) =>
    [...result.matchAll(/^- \[(\S+)\] .* \(meetingId: (.+)\)$/gm)]
      .toSorted(([, one = ''], [, other = '']) => other.localeCompare(one))
      // A title alone says nothing: each time that somebody has played the sample, it is the same.
      .flatMap(([, day, id = '']) => {
        const summary = EARLIER_SUMMARIES.get(id);
        // Noon without a zone is local time. A bare date would count as midnight in UTC, which is
        // still the day before in zones west of it.
        return summary === undefined ? [] : `${dayName(new Date(`${day}T12:00`))}: ${summary}`;
      }),
});

const EVERY_SOURCE = [
  tickets('idempotency key'),
  pages('idempotency keys'),
  code('delaySeconds'),
  meetings('idempotency key'),
];

/**
 * Also tells detectIn that the question already has its card, so the cards for it and that check
 * must share this title.
 */
const ANSWER_TITLE = 'Idempotency key in the same change';
const ANSWER_PICTURE: Section = {
  heading: 'High-level picture',
  items: [
    'All attempts of an order carry the same **request id**. A unique column turns the second attempt away, as a cloakroom does with a ticket that it has seen. It can’t be added while *duplicates* are in the table.',
  ],
  source: 'inferred',
};
const CHOICE_TITLE = 'Longer retry delay or idempotency keys';

/**
 * The first entry whose about fits the prompt wins, so an entry with a wide pattern belongs below
 * the narrower ones.
 */
const CARDS: readonly SampleCard[] = [
  {
    about: /^The engineer just hit record .*"Order service"/m,
    type: 'context',
    title: 'Order service: orders sent twice last night',
    opening: [
      {
        items: ['The retry worker doubled forty orders last night; no customer was charged twice.'],
        source: 'inferred',
      },
      {
        heading: 'High-level picture',
        items: [
          'The worker tries again after **30 seconds**, while the warehouse may still be at work on the first attempt. It can’t tell the two apart, so it packs both.',
        ],
        source: 'inferred',
      },
    ],
    lookUps: [tickets('retry worker'), code('delaySeconds'), meetings('retry worker')],
  },
  {
    about: /^The engineer asked you directly: ".*\b(?:retry|retries|idempoten|duplicate)/im,
    type: 'context',
    title: 'Idempotency key for orders',
    opening: [
      {
        items: ['A request keeps its id over all attempts, so that the second one can be ignored.'],
        source: 'inferred',
      },
    ],
    lookUps: EVERY_SOURCE,
  },
  {
    about: `Another participant just asked the engineer directly: "${QUESTION}"`,
    type: 'investigation',
    title: ANSWER_TITLE,
    opening: [
      {
        items: ['Yes. The new table has a column for the request; it only has to become unique.'],
        source: 'inferred',
      },
      ANSWER_PICTURE,
    ],
    lookUps: [tickets('duplicate'), code('request_id')],
  },
  {
    about: `already been detected in this window: "${OVERHEARD.topic}"`,
    type: 'investigation',
    title: ANSWER_TITLE,
    opening: [
      {
        items: ['Mira can add it: the new table has a column for the request.'],
        source: 'transcript',
      },
      ANSWER_PICTURE,
    ],
    lookUps: [tickets('duplicate'), code('request_id')],
  },
  {
    about: `already been detected in this window: "${TOPIC.topic}"`,
    type: 'comparison',
    title: CHOICE_TITLE,
    opening: [
      {
        heading: 'The choice',
        items: [
          '**Longer delay:** no new code, but every real outage gets worse for the shops.',
          '**Idempotency key:** the warehouse ignores a second attempt.',
        ],
        source: 'transcript',
      },
    ],
    lookUps: EVERY_SOURCE,
  },
];

/** What a model would make of the sample meeting's text: a topic, a first answer, a card. */
export const cardAnswers: PreparedAnswer = (ask) => {
  // Its beginning may be in a separate text, which is cached.
  const prompt = ask.userTexts.join('\n');
  // A schema with triggerPhrase marks a request for detection. Object() keeps the in operator from
  // throwing if the properties aren't an object.
  if (ask.schema?.['properties'] && 'triggerPhrase' in Object(ask.schema['properties'])) {
    const verdict = JSON.stringify(detectIn(prompt));
    return ask.audio.length > 0 ? undefined : { text: verdict, usage: { input: 1400, output: 90 } };
  }
  // The prompt for the spoken answer says "out loud". The one for the card says "directly" and is
  // found in CARDS.
  if (prompt.startsWith('Another participant just asked the engineer out loud')) {
    return { text: 'Yes. The new table has a column for the request already.' };
  }
  const card = CARDS.find(({ about }) =>
    typeof about === 'string' ? prompt.includes(about) : about.test(prompt),
  );
  return card && gather(card, ask);
};

/** The latest thing that was said counts, unless it already has its card. */
function detectIn(prompt: string) {
  // If the prompt lacks that phrase, surfaced is empty and nothing counts as shown yet.
  const [transcript = '', surfaced = ''] = prompt.split('Already surfaced earlier this meeting');
  const isNew = (line: ScriptLine, ...titles: string[]) =>
    transcript.includes(line.text) && !titles.some((title) => surfaced.includes(title));
  // Somebody who only listens has no line in the script.
  const isOverheard =
    transcript.includes(`: ${ANSWER_LINE.text.slice(0, 12)}`) &&
    !transcript.includes(' (engineer): ');
  // With both lines in the transcript, the question goes first. Once ANSWER_TITLE is listed as
  // surfaced, the topic gets its turn, and once CHOICE_TITLE is there too, nothing is detected.
  if (isNew(QUESTION_LINE, QUESTION, ANSWER_TITLE)) return isOverheard ? OVERHEARD : ASKED;
  return isNew(TOPIC_LINE, CHOICE_TITLE) ? TOPIC : NOTHING_DETECTED;
}

const USAGE = { input: 6200, output: 380 };

/** Queries every available source in one turn, then writes the card from the results. */
function gather(
  card: SampleCard,
  { tools, userTexts, toolResults }: ModelAsk,
): ModelAnswer | undefined {
  const named = (tool: string) => tools.find((name) => name.endsWith(tool));
  const emit = named('emit_surfacing_card');
  if (!emit) return undefined;
  const { type, title, opening, lookUps } = card;
  if (toolResults.length === 0) {
    // Needed as soon as the engineer has connected another repository.
    const [, repoId] = /^- order-service \(id: ([^,)]+)/m.exec(userTexts.join('\n')) ?? [];
    // Sources whose tool isn't offered drop out. Only the look-up in the repository gets the id:
    // "- order-service (id: r1, main)" in the prompt adds the repoId r1 to its arguments.
    const calls = lookUps.flatMap(({ tool, args, source }) => {
      const name = named(tool);
      return name ? [{ name, args: source === 'repo' && repoId ? { ...args, repoId } : args }] : [];
    });
    return { calls, usage: USAGE };
  }
  // Only Anthropic's models learn what happened to their card.
  if (toolResults.some((result) => result.startsWith('Surfaced'))) return { text: 'Done.' };
  const found = lookUps.flatMap(({ heading, source, read }) => {
    // Not every vendor's client keeps the calls in order.
    const items = toolResults.flatMap(read);
    // A source that found nothing gets no heading. If only the code has something to say for the
    // card about QUESTION, four sections remain: two from opening, "In the code", and the last
    // one.
    return items.length > 0 ? [{ heading, items, source }] : [];
  });
  const last = { ...NO_MODEL_SECTION, source: 'inferred' };
  const args = { type, title, sections: [...opening, ...found, last] };
  return { calls: [{ name: emit, args }], usage: USAGE };
}
