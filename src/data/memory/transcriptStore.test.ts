import { describe, expect, it } from 'vitest';

import { openDatabase } from './database.ts';
import { createTranscriptStore, formatSegmentsForInsights } from './transcriptStore.ts';

const at = (second: number) => new Date(Date.UTC(2026, 5, 2, 10, 0, second)).toISOString();
const said = (text: string, second: number, more: object = {}) => ({
  text,
  timestamp: at(second),
  isFinal: true,
  ...more,
});

describe('the transcript store', () => {
  it('reads back the final segments of one meeting, sorted by time', async () => {
    const store = createTranscriptStore(openDatabase(':memory:'));
    await store.append('m1', [
      said('third', 3),
      said('interim', 1, { isFinal: false }),
      said('no flag', 1, { isFinal: undefined }),
      said('second', 2, { speaker: 'Ana', channel: 'right', confidence: 0, onset: 'kept out' }),
    ]);
    await store.append('m1', [said('third again', 3), said('first', 1)]);
    await store.append('m2', [said('elsewhere', 1)]);
    const plain = { speaker: null, channel: null, isFinal: true };
    expect(await store.getFinalSegments('m1')).toEqual([
      { ...plain, text: 'first', timestamp: at(1) },
      {
        text: 'second',
        timestamp: at(2),
        speaker: 'Ana',
        channel: 'right',
        confidence: 0,
        isFinal: true,
      },
      { ...plain, text: 'third', timestamp: at(3) },
      { ...plain, text: 'third again', timestamp: at(3) },
    ]);
    expect(await store.getFinalText('m2')).toBe('[Unknown]: elsewhere');
    expect(await store.getFinalText('m3')).toBe('');
  });

  it('stores the valid parts of a malformed batch', async () => {
    const store = createTranscriptStore(openDatabase(':memory:'));
    const odd = { speaker: { name: 'Ana' }, channel: true, confidence: '1' };
    await store.append('m', [null, 5, said('kept', 1, odd), { text: 5, timestamp: at(1) }]);
    expect(await store.getFinalSegments('m')).toEqual([
      { text: 'kept', speaker: null, channel: null, timestamp: at(1), isFinal: true },
    ]);
  });

  it('stores a batch of any length completely, or nothing of it', async () => {
    const db = openDatabase(':memory:');
    const store = createTranscriptStore(db);
    const batch = Array.from({ length: 10_000 }, (_, index) => said(`line ${index}`, 1));
    await store.append('m', batch);
    expect(await store.getFinalSegments('m')).toHaveLength(10_000);
    db.exec(`CREATE TRIGGER full BEFORE INSERT ON transcript_segments WHEN new.text = 'line 9'
             BEGIN SELECT raise(ABORT, 'disk full'); END`);
    await expect(store.append('other', batch)).rejects.toThrow('disk full');
    expect(await store.getFinalSegments('other')).toEqual([]);
  });
});

describe('formatSegmentsForInsights', () => {
  it('names the speaker if they are known', () => {
    const speakers = ['Ana ', '  ', '', null, undefined];
    expect(formatSegmentsForInsights(speakers.map((speaker) => ({ speaker, text: 'hi' })))).toBe(
      ['[Ana ]: hi', ...Array<string>(4).fill('[Unknown]: hi')].join('\n'),
    );
  });
});
