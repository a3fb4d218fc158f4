import { expect, test } from 'vitest';

import { detectDirectAddress, detectSelfIntroduction } from './heardNames.ts';
import { nameTranscript, resolveRoster } from './namedTranscript.ts';
import { inferSpeakerNames, type NamingOptions } from './speakerNames.ts';

test.each([
  ["Hi, I'm Ilse, and I can lead auth", 'Ilse'],
  ['This is Oskar from platform', 'Oskar'],
  ['Hello. This is Ilse', 'Ilse'],
  ["Hi,I'm Ilse", undefined],
  ["my name's Oskar", 'Oskar'],
  ['Monday here, the plan', undefined],
  // The first match of a pattern decides, even if it isn't a name.
  ['Sprint here, Ilse speaking', undefined],
  ["hi i'm ilse. Oskar here", 'ilse'],
  ['I’m Ilse', undefined],
  ["Hi, I'm Bruña", 'Bru'],
  ["Hi, I'm D'Oskar", undefined],
  ["Hello, it's Ilse, sorry I'm late", 'Ilse'],
  ["Morning, it's Ilse speaking", 'Ilse'],
  ['Good morning all, Ilse here from platform', 'Ilse'],
  ["It's Postgres, right?", undefined],
  ['We run Postgres here.', undefined],
  ['Postgres here would be slow', undefined],
  ['This is Grafana from last night.', undefined],
  ['This is Redis with the new index', undefined],
  ['This is Redis with replication', undefined],
  ['This is Ana with the data team.', 'Ana'],
  ['This is Ana at our Lisbon office and I have news', 'Ana'],
  ['This is Redis with the team’s new index', undefined],
  ['This is Grafana with the data team dashboard', undefined],
  ['This is Ilse from the platform team', 'Ilse'],
  ['This is Oskar with Northwind', 'Oskar'],
  ['This is Oskar at Škoda', 'Oskar'],
  ['Everyone here?', undefined],
  ['Same here.', undefined],
  ['Generally speaking, yes', undefined],
])('%s introduces %s', (text, name) => {
  expect(detectSelfIntroduction(text)).toBe(name);
});

test.each([
  ['Ilse, can you take the spike?', 'Ilse'],
  ['Thanks Oskar for the update', 'Oskar'],
  ['thanks Bruna', undefined],
  ['Okay, can you', undefined],
  ['What do you think, Ilse?', 'Ilse'],
  ['Frankly, your turnover is high', undefined],
])('%s addresses %s', (text, name) => {
  expect(detectDirectAddress(text)).toBe(name);
});

type Said = readonly [speaker: string, text: string, atMs?: number, channel?: string | number];

function namesOf(said: readonly Said[], options?: NamingOptions): Record<string, string> {
  const lines = said.map(([speaker, text, atMs = 0, channel]) => ({
    speaker,
    text,
    channel,
    timestamp: new Date(atMs).toISOString(),
  }));
  const map = inferSpeakerNames(lines, options);
  return Object.fromEntries(
    Object.entries(map).map(([label, { name, source }]) => [label, `${name} ${source}`]),
  );
}

test.each<[string, readonly Said[], Record<string, string>]>([
  [
    'an answer in time',
    [
      ['0.0', 'Ilse, can you?'],
      ['1.0', 'Sure.', 3000],
    ],
    { '1.0': 'Ilse direct_address' },
  ],
  [
    'an answer at ten seconds',
    [
      ['0.0', 'Ilse, can you?'],
      ['1.0', 'Sure.', 10_000],
    ],
    {},
  ],
  [
    'the person who asked speaks in between',
    [
      ['0.0', 'Ilse, can you?'],
      ['0.0', 'Hm.', 3000],
      ['1.0', 'Sure.', 8000],
    ],
    { '1.0': 'Ilse direct_address' },
  ],
  [
    'a second address before any answer',
    [
      ['0', 'Ilse, can you?'],
      ['0', 'Oskar, can you?', 1000],
      ['1', 'Sure.', 2000],
    ],
    { 1: 'Oskar direct_address' },
  ],
  [
    'an introduction counts more than an address',
    [
      ['0', "Hi, I'm Ilse"],
      ['2', 'Ilse, can you?', 1000],
      ['1', 'Sure.', 2000],
    ],
    { 0: 'Ilse self_intro' },
  ],
  [
    'two introductions count more than one',
    [
      ['0', "Hi, I'm Ilse"],
      ['1', "Hi, I'm Ilse"],
      ['1', 'Ilse here'],
      ['0', 'Oskar here'],
    ],
    { 1: 'Ilse self_intro', 0: 'Oskar self_intro' },
  ],
  [
    'the next best name already belongs to somebody else',
    [
      ['2', 'Oskar here'],
      ['0', "Hi, I'm Ilse"],
      ['1', "Hi, I'm Ilse"],
      ['1', 'Ilse here'],
      ['0', 'Oskar here'],
    ],
    { 1: 'Ilse self_intro', 2: 'Oskar self_intro' },
  ],
  [
    'labels that are names already, however they are written',
    ['Ana Costa', 'ANA COSTA', 'Dahl, Henrik', 'Ilse (Guest)', '李小龍', 'ana'].map(
      (label): Said => [label, "Hi, I'm Oskar"],
    ),
    {
      'Ana Costa': 'Ana Costa label',
      'ANA COSTA': 'ANA COSTA label',
      'Dahl, Henrik': 'Dahl, Henrik label',
      'Ilse (Guest)': 'Ilse (Guest) label',
      李小龍: '李小龍 label',
      ana: 'ana label',
    },
  ],
  [
    'placeholders for unnamed voices',
    ['Other', 'Other 2', 'Other-3', 'Speaker A', 'speaker_0', 'B', ' '].map((label): Said => [
      label,
      "Hi, I'm Oskar",
    ]),
    {},
  ],
])('%s', (_name, said, expected) => {
  expect(namesOf(said)).toEqual(expected);
});

test('the microphone is the engineer’s, even if somebody else claims the name', () => {
  const said: readonly Said[] = [
    ['2', "Hi, I'm Zarn", 0, 0],
    ['9', 'Morning.', 1000, 1],
    ['9', 'Right.', 2000, '1'],
  ];
  expect(namesOf(said, { localUserName: 'Zarn Brenlow' })).toEqual({ 9: 'Zarn local_user' });
  expect(namesOf(said, { localUserName: 'zarn' })).toEqual({ 2: 'Zarn self_intro' });
});

test('a placeholder from live transcription is a different person in each window', () => {
  const timestamp = new Date(0).toISOString();
  const segments = [
    { speaker: 'Other-1', text: "Hi, I'm Ilse", channel: 'left', timestamp },
    { speaker: 'Other-1', text: 'Sure, why not.', channel: 'left', timestamp },
    { speaker: 'A', text: 'Morning.', channel: 'right', timestamp },
    { speaker: 'José García', text: 'Right.', channel: 'right', timestamp },
    { speaker: '', text: 'I’ll do it today.', channel: 'right', timestamp },
    { speaker: 'Ana Costa', text: 'Thanks, Oskar', channel: 'left', timestamp },
    { speaker: '', text: 'Bye.', channel: 'left', timestamp },
  ];
  const { transcript, participants } = nameTranscript(segments, 'José García');
  expect(transcript.split('\n')).toEqual([
    "[Ilse]: Hi, I'm Ilse",
    '[Unknown]: Sure, why not.',
    '[José García]: Morning.',
    '[José García]: Right.',
    '[José García]: I’ll do it today.',
    '[Ana Costa]: Thanks, Oskar',
    '[Unknown]: Bye.',
  ]);
  expect(participants).toEqual(['Ilse', 'José García', 'Ana Costa']);
});

test('a roster contains each confirmed name once', () => {
  const entry = (name: string, confidence: number) => ({
    name,
    confidence,
    source: 'self_intro' as const,
  });
  const map = {
    0: entry(' Ilse ', 0.9),
    1: entry('ilse', 0.95),
    2: entry('Oskar', 0.6),
    3: entry('Speaker', 0.9),
    4: entry('Speaker 3', 0.9),
  };
  expect(resolveRoster(map)).toEqual(['Ilse']);
});
