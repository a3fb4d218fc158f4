import type { MemoryDb } from '../../data/memory/database.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { prepared } from '../../shared/sqlite.ts';
import {
  bestPartner,
  CORROBORATION_MIN_COS,
  deleteEverythingOf,
  deleteParts,
  foldPart,
  meetingsOf,
  NOW,
  OF_PERSON,
  type PersonKey,
  readPerson,
  rebuild,
  recorroborate,
  saveMeeting,
  savePerson,
} from './voiceprintRows.ts';
import { dotProduct, toUnitLength } from './voiceVectors.ts';

/** Seconds that one voice must have spoken in a meeting: a wrong name harms a short print most. */
export const ENROLMENT_MIN_SECONDS = 21.5;

/**
 * What became of a name that the engineer gave to a voice.
 * - `below_bar`, `declined`, `rejected_voice`: nothing was stored, since the voice spoke too little,
 *   the name was declined for good, or the voice isn't that of the confirmed person.
 * - `pending_corroboration`: another meeting has yet to name the same voice.
 * - `awaiting_confirm`: two meetings agree; the engineer has yet to confirm.
 * - `enrolled`: the voice is part of a confirmed voiceprint.
 */
export type EnrolmentVerdict =
  | 'below_bar'
  | 'declined'
  | 'rejected_voice'
  | 'pending_corroboration'
  | 'awaiting_confirm'
  | 'enrolled';

/** A name that the engineer gave to a voice of a meeting. */
export interface EnrolmentRequest extends PersonKey {
  readonly meetingId: MeetingId;
  readonly vec: Float32Array;
  readonly seconds: number;
  /** Which of the meeting's voices. Without it the voice replaces all that the meeting holds. */
  readonly partKey?: string | undefined;
}

export function proposeEnrolment(db: MemoryDb, request: EnrolmentRequest): EnrolmentVerdict {
  const { userId, name, meetingId, seconds, partKey } = request;
  const key = { userId, name };
  if (!(seconds >= ENROLMENT_MIN_SECONDS)) return 'below_bar';
  if (isDeclined(db, key)) return 'declined';

  const voice = { vec: toUnitLength(request.vec), seconds };
  const meeting = { ...key, meetingId };
  const person = readPerson(db, key);
  if (person?.isConfirmed) {
    // The voice alone: right ones that the meeting already holds must not help a wrong one in.
    if (!(dotProduct(person.centroid, voice.vec) >= CORROBORATION_MIN_COS)) return 'rejected_voice';
    saveMeeting(db, 'voiceprint_contribution', meeting, foldPart(db, meeting, voice, partKey));
    rebuild(db, key);
    return 'enrolled';
  }

  const speech = foldPart(db, meeting, voice, partKey);
  saveMeeting(db, 'voiceprint_proposal', meeting, speech);
  const others = meetingsOf(db, 'voiceprint_proposal', key).filter(
    (proposal) => proposal.meetingId !== meetingId,
  );
  const partner = bestPartner(speech, others);
  if (!partner) return 'pending_corroboration';
  savePerson(db, key, [speech, partner.speech]);
  return 'awaiting_confirm';
}

/** The engineer's one confirmation of a person, after which the voice speaks in live meetings. */
export function confirmEnrolment(db: MemoryDb, key: PersonKey): EnrolmentVerdict {
  const person = readPerson(db, key);
  if (!person) return 'pending_corroboration';
  if (person.isConfirmed) return 'enrolled';

  const proposals = meetingsOf(db, 'voiceprint_proposal', key);
  const agrees = ({ vec }: { vec: Float32Array }): boolean =>
    dotProduct(vec, person.centroid) >= CORROBORATION_MIN_COS;
  if (!proposals.some(agrees)) {
    // The meetings that spoke for the person changed since. What they hold now stays a proposal.
    recorroborate(db, key);
    return 'pending_corroboration';
  }
  for (const proposal of proposals) {
    const meeting = { ...key, meetingId: proposal.meetingId };
    if (agrees(proposal)) saveMeeting(db, 'voiceprint_contribution', meeting, proposal);
    // Left behind, a wrong voice would join the voiceprint with the meeting's next naming.
    else deleteParts(db, meeting);
  }
  prepared(db, `DELETE FROM voiceprint_proposal ${OF_PERSON}`).run(key);
  prepared(db, `UPDATE voiceprint_person SET confirmed_at = ${NOW} ${OF_PERSON}`).run(key);
  rebuild(db, key);
  return 'enrolled';
}

/** Erases the name and refuses it from then on. */
export function rejectEnrolment(db: MemoryDb, key: PersonKey): void {
  deleteEverythingOf(db, key);
  prepared(
    db,
    `INSERT OR IGNORE INTO voiceprint_declined (user_id, name, declined_at)
     VALUES (@userId, @name, ${NOW})`,
  ).run(key);
}

function isDeclined(db: MemoryDb, key: PersonKey): boolean {
  return prepared(db, `SELECT 1 FROM voiceprint_declined ${OF_PERSON}`).get(key) !== undefined;
}
