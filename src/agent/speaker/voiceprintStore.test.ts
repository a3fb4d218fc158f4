/*
 * Drives the voiceprint store against a new in-memory database for each test. Voices are unit
 * vectors in one plane, so a merged voice can be predicted from angles weighted by seconds, and
 * the cosine limit becomes an angle. Namings are collected as proposals until two meetings agree,
 * and a confirmation turns them into contributions. Later tests correct or withdraw namings and
 * check the rows derived from them. Comparing raw rows shows where nothing may have changed.
 */
import { beforeEach, describe, expect, it } from 'vitest';

import { type MemoryDb, openDatabase } from '../../data/memory/database.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { createVoiceprintStore, type VoiceprintStore } from './voiceprintStore.ts';
import { dotProduct } from './voiceVectors.ts';

let db: MemoryDb;
let store: VoiceprintStore;
beforeEach(() => {
  db = openDatabase(':memory:');
  store = createVoiceprintStore(db);
});

/** Returns a voice at this angle. Two voices match if they are at most 60 degrees apart. */
function voiceAt(degrees: number): Float32Array {
  const vec = new Float32Array(192);
  vec[0] = Math.cos((degrees * Math.PI) / 180);
  vec[1] = Math.sin((degrees * Math.PI) / 180);
  return vec;
}

/**
 * A missing vector gives NaN instead of 0, so it can't pass for a voice at 0 degrees.
 */
function angleOf(vec: Float32Array | undefined): number {
  return Math.round((Math.atan2(vec?.[1] ?? NaN, vec?.[0] ?? NaN) * 180) / Math.PI);
}

/**
 * Without a partKey in more, the voice replaces whatever the meeting held for the name. Tests that
 * need several voices in one meeting must pass one.
 */
function name(meetingId: MeetingId, degrees: number, more: object = {}) {
  const vec = voiceAt(degrees);
  return store.proposeEnrolment({
    userId: 'u',
    name: 'Dora',
    meetingId,
    vec,
    seconds: 30,
    ...more,
  });
}

/** Returns all rows of all tables without their times. */
function rows(): unknown[] {
  return ['person', 'contribution', 'proposal', 'part', 'declined'].map((table) =>
    db
      .prepare<[], Record<string, unknown>>(`SELECT * FROM voiceprint_${table}`)
      .all()
      .map((row) =>
        Object.fromEntries(Object.entries(row).filter(([column]) => !column.endsWith('_at'))),
      ),
  );
}

/**
 * One empty list for each table that rows() reads.
 */
const NOTHING = [[], [], [], [], []];
const dora = () => store.listPeople('u')[0];

describe('a name', () => {
  it('is enrolled after two matching meetings and one confirmation', () => {
    expect(name('a', 0)).toBe('pending_corroboration');
    // One meeting creates no person row, so there is nothing to confirm yet.
    expect(store.confirmEnrolment('u', 'Dora')).toBe('pending_corroboration');
    expect(name('b', 50, { seconds: 60 })).toBe('awaiting_confirm');
    expect(store.identify('u', voiceAt(0))).toBeNull();
    const [pending] = store.pendingConfirmations('u');
    expect(pending).toMatchObject({ name: 'Dora', seconds: 90, meetings: 2 });
    // The 60 seconds at 50 degrees outweigh the 30 at 0, which puts the merged voice at about 34
    // degrees. The agreement is that of the meeting farther from it: 34 degrees against 16.
    expect(pending?.agreement).toBeCloseTo(Math.cos((34 * Math.PI) / 180), 2);

    expect(store.confirmEnrolment('u', 'Dora')).toBe('enrolled');
    expect(store.confirmEnrolment('u', 'Dora')).toBe('enrolled');
    expect([dora()?.seconds, dora()?.meetings, angleOf(dora()?.centroid)]).toEqual([90, 2, 34]);
    // 124 degrees is at a right angle to the voiceprint. The store still returns the closest
    // person with a cosine near 0, so callers must apply their own threshold.
    expect(store.identify('u', voiceAt(124))).toEqual({ name: 'Dora', cos: expect.closeTo(0, 2) });
    expect(store.identify('them', voiceAt(0))).toBeNull();
    expect([store.proposalCount('u'), store.contributionCount('u')]).toEqual([0, 2]);
  });

  it.each([
    ['other voice', 'Dora', 61],
    ['other spelling', 'dora', 0],
  ])('with an %s in the second meeting waits for a third', (_what, spelling, degrees) => {
    name('a', 0);
    expect(name('b', degrees, { name: spelling })).toBe('pending_corroboration');
    expect(store.pendingConfirmations('u')).toEqual([]);
  });

  it('is never stored for a voice that hardly spoke', () => {
    expect(name('a', 0, { seconds: 21.4 })).toBe('below_bar');
    expect(rows()).toEqual(NOTHING);
    // The minimum itself is enough.
    expect(name('a', 0, { seconds: 21.5 })).toBe('pending_corroboration');
  });

  it('of a confirmed person accepts only their voice, whatever else the meeting holds', () => {
    for (const meeting of ['a', 'b'] as const) name(meeting, 0);
    store.confirmEnrolment('u', 'Dora');
    // The long voice pulls the voiceprint from 0 to about 47 degrees.
    expect(name('c', 55, { partKey: '1', seconds: 300 })).toBe('enrolled');
    expect([dora()?.meetings, dora()?.seconds]).toEqual([3, 360]);
    const before = rows();
    // At -30 degrees this voice is about 77 away from the voiceprint. Merged with the 300 seconds
    // that the meeting already holds, it would land near 49 degrees and be let in.
    expect(name('c', -30, { partKey: '2' })).toBe('rejected_voice');
    expect(rows()).toEqual(before);
  });

  it('that was declined is refused permanently', () => {
    for (const meeting of ['a', 'b'] as const) name(meeting, 0);
    store.rejectEnrolment('u', 'Dora');
    store.rejectEnrolment('u', 'Dora');
    store.forgetPerson('u', 'Dora');
    expect(rows()).toEqual([[], [], [], [], [{ user_id: 'u', name: 'Dora' }]]);
    // The length is checked before the name, so a short voice of a declined name is below_bar.
    expect([name('c', 0), name('c', 0, { seconds: 5 })]).toEqual(['declined', 'below_bar']);
  });
});

describe('a confirmation', () => {
  it('leaves out a meeting whose voice disagrees, with everything named there', () => {
    name('a', 0, { partKey: '1' });
    name('wrong', 120, { partKey: '1' });
    name('b', 10, { partKey: '1' });
    // Meetings a and b put the person at 5 degrees. The third proposal is 115 degrees away, and
    // its negative cosine shows although it isn't part of the person.
    expect(store.pendingConfirmations('u')[0]?.agreement).toBeLessThan(0);
    store.confirmEnrolment('u', 'Dora');
    expect([dora()?.meetings, angleOf(dora()?.centroid)]).toEqual([2, 5]);
    // The wrong voice must not come back when the next one is named in that meeting.
    expect(name('wrong', 5, { partKey: '2' })).toBe('enrolled');
    // Three meetings of 30 seconds at 0, 10 and 5 degrees. With the old voice left in place, the
    // total would be 120.
    expect([dora()?.seconds, angleOf(dora()?.centroid)]).toEqual([90, 5]);
  });

  it('keeps the proposals if none of them resembles the person any more', () => {
    name('a', 0, { partKey: '1' });
    name('b', 0, { partKey: '1' });
    // Naming the same voices again moves the proposals to 100 and 180 degrees. No partner is found
    // either time, so the person row stays at 0 until the confirmation compares it with them.
    name('a', 100, { partKey: '1' });
    name('b', 180, { partKey: '1' });
    expect(store.confirmEnrolment('u', 'Dora')).toBe('pending_corroboration');
    expect([store.proposalCount('u'), store.pendingConfirmations('u')]).toEqual([2, []]);
    // 140 degrees is 40 away from both remaining proposals, which are 80 apart and can't support
    // each other.
    expect(name('c', 140, { partKey: '1' })).toBe('awaiting_confirm');
  });
});

describe('voices with the same name in one meeting', () => {
  it('count together, but each only once', () => {
    name('a', 0, { partKey: '1' });
    name('a', 90, { partKey: '2', seconds: 40 });
    // The same key replaces the 40 seconds, so the meeting holds 30 + 30 and not 100.
    name('a', 90, { partKey: '2', seconds: 30 });
    expect(store.meetingMass('u', 'Dora', 'a')).toBe(60);
    // The meeting's two voices, at 0 and 90 degrees with equal weight, merge to 45, which is
    // exactly this voice.
    name('b', 45);
    expect(store.pendingConfirmations('u')[0]).toMatchObject({
      agreement: expect.closeTo(1, 5),
      seconds: 90,
    });
    // Without a key, the voice replaces everything that the meeting holds.
    name('a', 0, { seconds: 25 });
    expect(store.meetingMass('u', 'Dora', 'a')).toBe(25);
  });

  it('are added to what a meeting held before its voices were stored separately', () => {
    name('a', 0);
    // Leaves the proposal without its parts, as in a meeting stored before parts existed.
    db.exec('DELETE FROM voiceprint_part');
    // Without a key, the part was stored under the meeting's id. That row is gone, so nothing is
    // withdrawn and the proposal must survive.
    expect(store.forgetPart('u', 'Dora', 'a', 'a')).toBe(false);
    name('a', 90, { partKey: '2' });
    expect(store.meetingMass('u', 'Dora', 'a')).toBe(60);
    expect(store.forgetPart('u', 'Dora', 'a', '2')).toBe(true);
    expect(store.meetingMass('u', 'Dora', 'a')).toBe(30);
  });
});

describe('a voice that is named again', () => {
  it('has no other name in that meeting, and the mistaken person can’t be confirmed', () => {
    name('a', 0, { partKey: '1', name: 'Mika' });
    expect(name('b', 0, { partKey: '1', name: 'Mika' })).toBe('awaiting_confirm');
    name('b', 90, { partKey: '2', name: 'Mika' });
    // Takes the voice at 0 degrees away from Mika. Her meeting b is left with the one at 90, which
    // no longer matches meeting a, so her person row disappears.
    name('b', 0, { partKey: '1' });
    expect(store.namedParts('u', 'b')).toEqual([
      { name: 'Dora', partKey: '1', seconds: 30 },
      { name: 'Mika', partKey: '2', seconds: 30 },
    ]);
    expect(store.pendingConfirmations('u')).toEqual([]);
    expect(name('a', 0, { partKey: '1' })).toBe('awaiting_confirm');
    expect(store.confirmEnrolment('u', 'Mika')).toBe('pending_corroboration');
    expect(store.confirmEnrolment('u', 'Dora')).toBe('enrolled');
  });

  it('leaves a confirmed person unchanged if the voice was only mistaken for theirs', () => {
    for (const meetingId of ['a', 'b', 'c'] as const) name(meetingId, 0, { partKey: '1' });
    store.confirmEnrolment('u', 'Dora');
    name('c', 0, { partKey: '1', name: 'Mika' });
    // The third meeting had only this voice, so its contribution goes too, and the person is
    // rebuilt from the other two.
    expect(dora()).toMatchObject({ seconds: 60, meetings: 2 });
  });

  it('keeps its name if the new one is refused', () => {
    name('a', 0, { partKey: '1' });
    const before = rows();
    store.rejectEnrolment('u', 'Mika');
    // Both refusals must come before the voice is taken from its old name, or it would end up with
    // none.
    expect(name('a', 0, { partKey: '1', name: 'Mika' })).toBe('declined');
    expect(name('a', 0, { partKey: '1', name: 'Rob', seconds: 9 })).toBe('below_bar');
    expect(store.namedParts('u', 'a')).toHaveLength(1);
    expect(rows().slice(0, 4)).toEqual(before.slice(0, 4));
  });
});

describe('forgetting', () => {
  beforeEach(() => {
    name('a', 0, { partKey: '1' });
    // Meeting a merges to 30 degrees with 60 seconds, the same direction as meeting b.
    name('a', 60, { partKey: '2' });
    name('b', 30, { partKey: '1' });
    name('b', 30, { partKey: '2', name: 'Mika' });
  });

  it('a naming restores the voiceprint to what it was without it', () => {
    store.confirmEnrolment('u', 'Dora');
    expect(angleOf(dora()?.centroid)).toBe(30);
    expect(store.forgetPart('u', 'Dora', 'a', '3')).toBe(false);
    expect(store.forgetPart('u', 'Dora', 'a', '2')).toBe(true);
    // Without the voice at 60 degrees, meeting a is back at 0, and equal weights put the person
    // halfway to 30.
    expect([dora()?.seconds, angleOf(dora()?.centroid)]).toEqual([60, 15]);
    store.forgetPart('u', 'Dora', 'a', '1');
    // A confirmed person stays with a single meeting. Two are needed only to get there.
    expect([dora()?.seconds, dora()?.meetings]).toEqual([30, 1]);
    store.forgetPart('u', 'Dora', 'b', '1');
    store.forgetPerson('u', 'Mika');
    expect(rows()).toEqual(NOTHING);
  });

  it('a meeting leaves the two others that agree best', () => {
    for (const [meeting, degrees] of [
      ['c', 0],
      ['d', 50],
      ['e', 5],
    ] as const) {
      // Different lengths reveal which pair was chosen: c and e, 5 degrees apart, give 50 + 55 =
      // 105, while a pair with d would give 150 or more.
      name(meeting, degrees, { seconds: 50 + degrees });
    }
    expect(store.forgetMeeting('u', 'b')).toEqual(['Dora', 'Mika']);
    store.forgetMeeting('u', 'a');
    expect(store.pendingConfirmations('u')).toMatchObject([{ meetings: 2, seconds: 105 }]);
    expect(store.proposedNames('u')).toEqual(['Dora']);
    store.forgetMeeting('u', 'c');
    store.forgetMeeting('u', 'd');
    expect([store.pendingConfirmations('u'), store.proposalCount('u')]).toEqual([[], 1]);
    expect(store.forgetMeeting('u', 'unknown')).toEqual([]);
  });

  it('either completes or changes nothing', () => {
    store.confirmEnrolment('u', 'Dora');
    const before = rows();
    // The person row is written last, after parts and contributions have changed. Failing there
    // shows that the earlier writes are rolled back as well.
    db.exec(`CREATE TRIGGER full BEFORE UPDATE ON voiceprint_person
             BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    expect(() => store.forgetMeeting('u', 'a')).toThrow('disk full');
    expect(() => store.forgetPart('u', 'Dora', 'a', '1')).toThrow('disk full');
    expect(() => name('c', 30)).toThrow('disk full');
    expect(rows()).toEqual(before);
  });
});

it('a stored voice is identical after a restart', () => {
  // This vector has a length of about 9.8, so the checks for 1 below hold only if it is scaled
  // when stored and when looked up.
  const vec = Float32Array.from({ length: 192 }, (_, index) => Math.sin(index + 1));
  for (const meetingId of ['a', 'b'] as const) name(meetingId, 0, { vec });
  store.confirmEnrolment('u', 'Dora');
  const before = rows();
  const reopened = createVoiceprintStore(db);
  expect(rows()).toEqual(before);
  const [row] = db.prepare<[], { vec: Buffer }>('SELECT vec FROM voiceprint_part').all();
  // 192 components of 4 bytes each.
  expect(row?.vec).toHaveLength(768);
  const { centroid } = reopened.listPeople('u')[0] ?? { centroid: new Float32Array() };
  expect(dotProduct(centroid, centroid)).toBeCloseTo(1, 6);
  expect(reopened.identify('u', vec)?.cos).toBeCloseTo(1, 6);
});
