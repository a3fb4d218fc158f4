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

/**
 * How many seconds a voice must have spoken in a meeting. A wrong name does the most harm to a short
 * voiceprint.
 */
export const ENROLMENT_MIN_SECONDS = 21.5;

/**
 * The result of naming a voice.
 * - `below_bar`, `declined`, `rejected_voice`: nothing was stored, because the voice spoke too little,
 * the name was permanently declined, or the voice isn't that of the confirmed person.
 * - `pending_corroboration`: the same voice must also be named in another meeting.
 * - `awaiting_confirm`: two meetings agree, and the engineer has yet to confirm.
 * - `enrolled`: the voice is part of a confirmed voiceprint.
 */
export type EnrolmentVerdict =
  | 'below_bar'
  | 'declined'
  | 'rejected_voice'
  | 'pending_corroboration'
  | 'awaiting_confirm'
  | 'enrolled';

/** A name that the engineer assigned to a voice in a meeting. */
export interface EnrolmentRequest extends PersonKey {
  readonly meetingId: MeetingId;
  readonly vec: Float32Array;
  readonly seconds: number;
  /**
   * Which of the meeting's voices it is. Without this, the voice replaces everything that the meeting
   * holds.
   */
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
    // Judges this voice alone: correct voices from the same meeting must not help a wrong one in.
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

/**
 * Records that the engineer has confirmed a person. From then on, live meetings recognise the voice.
 */
export function confirmEnrolment(db: MemoryDb, key: PersonKey): EnrolmentVerdict {
  const person = readPerson(db, key);
  if (!person) return 'pending_corroboration';
  if (person.isConfirmed) return 'enrolled';

  const proposals = meetingsOf(db, 'voiceprint_proposal', key);
  const agrees = ({ vec }: { vec: Float32Array }): boolean =>
    dotProduct(vec, person.centroid) >= CORROBORATION_MIN_COS;
  if (!proposals.some(agrees)) {
    // The meetings that supported this person have changed since. What they hold now remains a
    // proposal.
    recorroborate(db, key);
    return 'pending_corroboration';
  }
  for (const proposal of proposals) {
    const meeting = { ...key, meetingId: proposal.meetingId };
    if (agrees(proposal)) saveMeeting(db, 'voiceprint_contribution', meeting, proposal);
    // If it stayed, a wrong voice would join the voiceprint the next time somebody is named in that
    // meeting.
    else deleteParts(db, meeting);
  }
  prepared(db, `DELETE FROM voiceprint_proposal ${OF_PERSON}`).run(key);
  prepared(db, `UPDATE voiceprint_person SET confirmed_at = ${NOW} ${OF_PERSON}`).run(key);
  rebuild(db, key);
  return 'enrolled';
}

/** Deletes the name and refuses it from then on. */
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
