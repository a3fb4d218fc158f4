/** Words before "here", "can you" and the like that aren't names. In lower case. */
const NAME_BLOCKLIST = new Set(
  (
    'the this that what when where how why who can could would should will just also maybe ' +
    'actually really basically literally probably definitely about for with from into over under ' +
    'after before weekly daily monthly yearly monday tuesday wednesday thursday friday saturday ' +
    'sunday january february march april may june july august september october november december ' +
    'sprint slack zoom teams jira github figma yeah yes no okay sure right well now here ' +
    'everyone everybody anyone anybody someone somebody nobody everything anything something nothing ' +
    'people folks guys all same still not back new done good fine works there ' +
    'generally strictly broadly roughly technically practically relatively honestly frankly personally'
  ).split(' '),
);

const NAME = '([a-z]{3,})';

const TIME = String.raw`(?:\d|(?:last|this|earlier|before|now|tonight|\w+day)\b)`;
/** For example "the data team", but not "the team dashboard". */
const TEAM = String.raw`(?:the|an?|our|my|your)\s+(?:[\w-]+\s+){0,2}(?:team|squad|department|office)(?=\s*(?:[,.!?:;–—-]|$)|\s+(?:and|at|here|i|in|so|today|we)\b)`;

/** Tried in order; the group is the name. */
const patterns = (...sources: string[]): RegExp[] =>
  sources.map((source) => new RegExp(source.replace('NAME', NAME), 'i'));

/**
 * "It's Postgres, right?" and "We run Redis here" are about things. So "it's" followed by at most a
 * comma needs a greeting, and the word before "here" is a name only if the two form a separate clause.
 * "This is Grafana from last night" and "This is Redis with the new index" present something: people
 * are from a place, and at or with a team or something that has a name. Only its capital letter tells
 * "with Northwind" from "with replication".
 */
const SELF_INTRO_PATTERNS = [
  ...patterns(
    String.raw`\b(?:hi|hey|hello)[,.]?\s+(?:i'm|i am|this is)\s+NAME`,
    String.raw`\b(?:hi|hey|hello)[,.]?\s+(?:it's|it is)\s+NAME,`,
    String.raw`(?:^|[,.!?]\s+|\b(?:it's|it is|hi|hey|hello)\s+)NAME\s+(?:here|speaking)(?=\s*(?:[,.!:;–—-]|$)|\s+from\b)`,
    String.raw`\bmy name(?:'s| is)\s+NAME`,
  ),
  new RegExp(
    String.raw`\b[Tt]his is\s+([A-Z][a-z]{2,})\s+(?:from\b(?!\s+${TIME})|(?:at|with)\s+(?:${TEAM}|\p{Lu}))`,
    'u',
  ),
  ...patterns(String.raw`\b(?:i'm|i am)\s+NAME[,.]?\s+(?:and i|i'll|i will|i can)`),
];

const DIRECT_ADDRESS_PATTERNS = patterns(
  String.raw`\bNAME,\s+(?:what do you|can you|could you|would you|do you)\b`,
  String.raw`\bNAME,\s+(?:thoughts|any thoughts|your thoughts)\b`,
  String.raw`\bwhat do you think,?\s+NAME\b`,
  String.raw`\bNAME,\s+(?:go ahead|you're up|your turn|over to you)\b`,
  String.raw`\b(?:thanks|thank you),?\s+NAME\s+for\b`,
  String.raw`\b(?:thanks|thank you),\s+NAME\b`,
  String.raw`\bNAME,\s+(?:are you there|you there|can you hear)\b`,
  String.raw`\bhey\s+NAME,\s`,
);

/** Returns the name with which somebody introduces themselves, as written. */
export function detectSelfIntroduction(text: string): string | undefined {
  return detectName(text, SELF_INTRO_PATTERNS);
}

/** Returns the name of the person who is being spoken to. */
export function detectDirectAddress(text: string): string | undefined {
  return detectName(text, DIRECT_ADDRESS_PATTERNS);
}

function detectName(text: string, tried: readonly RegExp[]): string | undefined {
  for (const pattern of tried) {
    const name = pattern.exec(text)?.[1];
    if (name !== undefined && !NAME_BLOCKLIST.has(name.toLowerCase())) return name;
  }
  return undefined;
}

/** Returns whether the word is written like a first name. */
export function isFirstName(word: string): boolean {
  return word.length <= 20 && /^[A-Z][a-z]+$/.test(word) && !NAME_BLOCKLIST.has(word.toLowerCase());
}
