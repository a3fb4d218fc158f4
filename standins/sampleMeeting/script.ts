import { MIRA, TOMAS } from '../services/people.ts';

/** Who said what in the sample meeting, and when. The recording is made from this. */
export interface ScriptLine {
  readonly speaker: string;
  /** 0 is the far end, 1 the engineer's microphone. */
  readonly channel: 0 | 1;
  /** Seconds from the start of the recording, like `to`. */
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

const person =
  (speaker: string, channel: 0 | 1) =>
  (from: number, to: number, text: string): ScriptLine => ({ speaker, channel, from, to, text });

const henrik = person('Henrik Dahl', 0);
const callum = person('Callum Reid', 0);
const mira = person(MIRA.name, 1);

/** What Kelvo should notice: first a topic, then a question to the engineer. */
export const TOPIC_LINE = henrik(
  21.5,
  27.7,
  'So we either raise the retry delay to sixty seconds, or we give each order an idempotency key.',
);
export const QUESTION = 'Could the idempotency key go into the same change?';
export const QUESTION_LINE = henrik(
  31.8,
  38.9,
  `Mira, you are moving the retry worker off the shared database. ${QUESTION}`,
);

export const ANSWER_LINE = mira(
  39.4,
  46.8,
  'Yes, I think so. The new table already has a column for the request. If I make it unique, the second attempt is simply ignored.',
);

/** By now, the idempotency key is chosen. */
export const KEY_CHOSEN_LINE = mira(
  49.6,
  53.8,
  'Right. But I want to count the duplicates that are in there before I add the constraint.',
);
/** By now, it is also clear when it is released. */
export const RELEASE_LINE = mira(
  57.4,
  60.6,
  'The column, yes. The clean-up may take until Thursday.',
);

export const SCRIPT: readonly ScriptLine[] = [
  henrik(
    0.3,
    6.1,
    'Morning, everyone. Let’s start with the order service. Callum, what happened last night?',
  ),
  callum(
    6.5,
    13.1,
    'The retry worker sent forty orders to the warehouse twice. It tries again before the first attempt has timed out.',
  ),
  henrik(13.4, 15.3, 'Was any customer charged twice?'),
  callum(
    15.6,
    21.1,
    'No, the payment module noticed. But the warehouse packed eleven boxes that nobody had ordered.',
  ),
  TOPIC_LINE,
  callum(28.1, 31.4, 'A longer delay would make every real outage worse for the shops.'),
  QUESTION_LINE,
  ANSWER_LINE,
  callum(47.3, 49.2, 'Then the delay can stay as it is.'),
  KEY_CHOSEN_LINE,
  henrik(54.4, 56.9, 'It should go out with Tuesday’s release.'),
  RELEASE_LINE,
  henrik(61.1, 64.4, 'Good. Then we do it that way. Thanks, both of you.'),
];

export const MEETING_SECONDS = 64.8;

/** Returns who says the line if this engineer is signed in. */
export function speakerOf({ speaker, channel }: ScriptLine, engineer: string): string {
  return channel === 1 && engineer !== TOMAS.name ? engineer : speaker;
}

/** Returns everybody in the meeting if this engineer is signed in. */
export function peopleWith(engineer: string): string[] {
  return [...new Set([...SCRIPT.map((line) => speakerOf(line, engineer)), engineer])];
}
