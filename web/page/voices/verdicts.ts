import type { EnrolmentVerdict } from '../../../src/agent/speaker/voiceprintEnrolment.ts';

/** The result of naming a voice. */
export const VERDICTS: Readonly<Record<EnrolmentVerdict, string>> = {
  below_bar: 'There is too little speech to learn this voice.',
  declined: 'You declined this name before, so Kelvo won’t learn it.',
  rejected_voice: 'This doesn’t sound like the person of that name. Nothing was changed.',
  enrolled: 'Learnt. Kelvo will recognise this voice from now on.',
  pending_corroboration: 'Noted. Name the voice in one more meeting, and Kelvo will recognise it.',
  awaiting_confirm: 'Two meetings agree. Confirm the voice below, and Kelvo will recognise it.',
};
