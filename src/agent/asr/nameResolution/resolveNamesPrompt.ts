/*
 * Builds what a model is asked when the anonymous labels of a window are to be named: fixed
 * instructions, a schema for the answer, and a user text made from the window. resolveSpeakerNames
 * passes on the instructions and the text, and the OpenAI call adds the schema. All of them must
 * agree with each other and with parseNameMap, which reads the answer.
 */
import { closedObject } from '../closedObject.ts';
import type { AsrUtterance } from '../types.ts';

export const RESOLVE_NAMES_SYSTEM = `You resolve the anonymous speaker labels of a meeting transcript to the participants' names, using a screenshot of the video-call gallery and a roster of known attendees.

You are given:
- the screenshot of the gallery: participant tiles, each with a name label; one of them may be highlighted as the active speaker;
- the attendee roster;
- a short transcript whose speakers are anonymous labels such as "A", "B" or "Speaker 2".

Rules:
- Map a label to a name only when the screenshot makes clear who speaks: their tile is the highlighted active speaker, or the content together with a single visible name leaves no doubt.
- On a roster match, reuse the roster's exact form of the name. The roster is a set of canonical forms, not a cast list: never give a label a roster name merely because it is available.
- Never invent, guess or infer a name. Leave out every label that you cannot identify with confidence: leaving one out is correct and expected, and a wrong name is worse than none.
- Return only the JSON object of the schema: an "assignments" list of label and name pairs, for the confident labels alone.`;

/**
 * parseNameMap looks for the properties "assignments", "label" and "name", so renaming one of them
 * here alone would lose the names in the answers.
 */
export const RESOLVE_NAMES_JSON_SCHEMA = {
  name: 'speaker_name_assignments',
  schema: closedObject({
    assignments: {
      type: 'array',
      description:
        'Confident anonymous-label → participant-name mappings. Omit any label you are unsure about.',
      items: closedObject({
        label: {
          type: 'string',
          description: 'The anonymous speaker label from the transcript, e.g. "A".',
        },
        name: {
          type: 'string',
          description: "The participant's real name (roster spelling on a match).",
        },
      }),
    },
  }),
};

export function buildResolveNamesPrompt(input: {
  readonly utterances: readonly AsrUtterance[];
  readonly names?: readonly string[] | undefined;
  readonly selfName?: string | undefined;
}): string {
  const roster = (input.names ?? []).map((name) => name.trim()).filter((name) => name !== '');
  const selfName = input.selfName?.trim();
  // A block that doesn't apply is false, undefined or an empty string, and the filter below
  // removes it, so it leaves no blank paragraph. Without a roster or the engineer's name, the text
  // consists of the last two blocks.
  const blocks = [
    roster.length > 0 &&
      `Known attendee roster (canonical spellings — reuse EXACTLY on a match): ${roster.join(', ')}.`,
    selfName &&
      `The engineer this serves is "${selfName}" — their own tile carries that name; identify their label if they speak.`,
    `Anonymous diarized transcript for this window — resolve these speaker labels using the screenshot:\n"""\n${renderAnonTranscript(input.utterances)}\n"""`,
    'Return the JSON mapping. Include ONLY labels you can confidently identify from the screenshot; omit the rest.',
  ];
  return blocks.filter(Boolean).join('\n\n');
}

/**
 * Lines without text are dropped. Labels are trimmed, as they are in applyNameMap, so that a label
 * in the answer can be matched to its lines. A line without a label is shown as "Speaker": an
 * empty speaker with the text " Hi " becomes "Speaker: Hi".
 */
export function renderAnonTranscript(
  utterances: readonly Pick<AsrUtterance, 'speaker' | 'text'>[],
): string {
  return utterances
    .filter(({ text }) => text.trim() !== '')
    .map(({ speaker, text }) => `${speaker.trim() || 'Speaker'}: ${text.trim()}`)
    .join('\n');
}
