/*
 * Carries a vocabulary of speaker names through several small windows, to check when a name is
 * accepted, how often it is counted and where the lists stop.
 */
import { expect, test } from 'vitest';

import {
  accumulateSpeakerNames,
  accumulateSpeakerVocab,
  EMPTY_SPEAKER_VOCAB,
} from './speakerVocab.ts';

const windowOf = (...speakers: string[]) => speakers.map((speaker) => ({ speaker }));

test('a name is accepted once two windows have heard it, in the second one’s spelling', () => {
  const windows = [
    windowOf('ana ruiz', 'Ana Ruiz', 'Ana Ruiz', 'Other-3', 'Unknown', 'Bo Li.', ''),
    windowOf(' ANA RUIZ ', 'Other-3', 'Unknown', 'Bo Li.', 'Cy Ott'),
    windowOf('Ana Ruiz', 'Dee Fox'),
  ];
  // The spread is shallow, so the first call gets the constant's own map. It must count in a copy,
  // or the last check of this test fails.
  const vocab = windows.reduce((known, window) => accumulateSpeakerVocab(known, window), {
    ...EMPTY_SPEAKER_VOCAB,
  });
  expect(vocab.names).toEqual(['ANA RUIZ']);
  // Three spellings of Ana Ruiz in the first window add only one to her count.
  expect(Object.fromEntries(vocab.windowsSeen)).toEqual({
    'ana ruiz': 3,
    'cy ott': 1,
    'dee fox': 1,
  });
  expect(EMPTY_SPEAKER_VOCAB).toEqual({ names: [], windowsSeen: new Map() });
});

test('no list grows beyond its limit', () => {
  const everybody = windowOf('Ana', 'Bo', 'Cy');
  const vocab = accumulateSpeakerVocab(EMPTY_SPEAKER_VOCAB, everybody, { max: 2, minWindows: 1 });
  expect(vocab.names).toEqual(['Ana', 'Bo']);
  expect(accumulateSpeakerNames(['bo'], everybody, 2)).toEqual(['bo', 'Ana']);
});
