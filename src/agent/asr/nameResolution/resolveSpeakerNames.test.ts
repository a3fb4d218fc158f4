import { expect, test, vi } from 'vitest';

import type { AsrUtterance } from '../types.ts';
import { createOpenAINameResolveFromClient } from './openaiNameResolve.ts';
import { resolveSpeakerNames } from './resolveSpeakerNames.ts';

function said(...speakers: string[]): AsrUtterance[] {
  return speakers.map((speaker) => ({ speaker, text: 'Hello.', isZarn: false, tsMs: 0 }));
}

const FRAME = '/9j/4AAQ';
/**
 * Four distinct labels need a name: A, B, speaker 2 and OTHER-1. The empty label can't be asked
 * about, and Anna Berg is a name already.
 */
const UTTERANCES = said('A', 'Anna Berg', ' B ', 'A', '', 'speaker 2', 'OTHER-1');

function assign(...pairs: [label: string, name: unknown][]): string {
  return JSON.stringify({ assignments: pairs.map(([label, name]) => ({ label, name })) });
}

// In the first answer, the braces and the escaped quote in Tom's name must not end the object, the
// first name for A wins over Late, and the brace after the code fence is never reached. In the
// second, no pair counts: Anna Berg, the empty label and the lower-case b weren't asked about,
// while B, a blank and the number 3 aren't names.
test.each([
  {
    what: 'a mapping in prose',
    answer: `Here: \`\`\`json\n${assign(['A', 'Tom {"Reed}'], ['A', 'Late'], ['speaker 2', ' Li '])}\`\`\` {`,
    speakers: ['Tom {"Reed}', 'Anna Berg', ' B ', 'Tom {"Reed}', '', 'Li', 'OTHER-1'],
  },
  {
    what: 'labels that were not asked about, and names that are none',
    answer: assign(
      ['Anna Berg', 'Li'],
      ['A', 'B'],
      ['B', ' '],
      ['OTHER-1', 3],
      ['', 'Li'],
      ['b', 'Li'],
    ),
    speakers: undefined,
  },
  { what: 'a first object that is cut off', answer: '{"assignments": [{', speakers: undefined },
  { what: 'no object', answer: 'I cannot tell.', speakers: undefined },
])('reads an answer with $what', async ({ answer, speakers }) => {
  const input = { utterances: UTTERANCES, frameJpegBase64: FRAME };
  const named = await resolveSpeakerNames(input, { complete: () => Promise.resolve(answer) });
  if (speakers) expect(named.map(({ speaker }) => speaker)).toEqual(speakers);
  else expect(named).toBe(UTTERANCES);
});

test('without a frame or an anonymous label no model is asked, and a failure changes nothing', async () => {
  const complete = vi.fn(() => Promise.reject(new Error('offline')));
  const named = said('Anna Berg', '');
  expect(await resolveSpeakerNames({ utterances: UTTERANCES }, { complete })).toBe(UTTERANCES);
  expect(
    await resolveSpeakerNames({ utterances: named, frameJpegBase64: FRAME }, { complete }),
  ).toBe(named);
  expect(complete).not.toHaveBeenCalled();
  expect(
    await resolveSpeakerNames({ utterances: UTTERANCES, frameJpegBase64: FRAME }, { complete }),
  ).toBe(UTTERANCES);
  // Both earlier calls returned before asking, so the one call counted here is the last one, whose
  // rejection left the utterances as they were.
  expect(complete).toHaveBeenCalledOnce();
});

test('asks the Responses API with the roster, the transcript and the frame', async () => {
  const create = vi.fn().mockResolvedValue({ output_text: assign(['A', 'Tom Reed']) });
  const named = await resolveSpeakerNames(
    {
      utterances: said('A', ''),
      frameJpegBase64: FRAME,
      names: ['Tom Reed', ' '],
      selfName: 'Zoe',
    },
    { complete: createOpenAINameResolveFromClient({ responses: { create } }) },
  );
  expect(named[0]?.speaker).toBe('Tom Reed');
  // toMatchObject ignores extra properties but compares the lengths of arrays, so the content must
  // have exactly these two parts, in this order.
  expect(create.mock.lastCall?.[0]).toMatchObject({
    model: 'gpt-5.6-luna',
    input: [
      {
        content: [
          {
            text: `Known attendee roster (canonical spellings — reuse EXACTLY on a match): Tom Reed.

The engineer this serves is "Zoe" — their own tile carries that name; identify their label if they speak.

Anonymous diarized transcript for this window — resolve these speaker labels using the screenshot:
"""
A: Hello.
Speaker: Hello.
"""

Return the JSON mapping. Include ONLY labels you can confidently identify from the screenshot; omit the rest.`,
          },
          { image_url: `data:image/jpeg;base64,${FRAME}` },
        ],
      },
    ],
    text: { format: { name: 'speaker_name_assignments', strict: true } },
  });
});
