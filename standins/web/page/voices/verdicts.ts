import type { EnrolmentVerdict } from '../../../../src/agent/speaker/voiceprintEnrolment.ts';

/** The result of naming a voice. */
export const VERDICTS: Readonly<Record<EnrolmentVerdict, string>> = {
  below_bar: 'There is too little speech to learn this voice.',
  declined: 'You declined this name before, so it isn’t learnt.',
  rejected_voice: 'This doesn’t sound like the person of that name. Nothing was changed.',
  enrolled: 'Learnt. Kelvo knows this voice from now on.',
  pending_corroboration: 'Noted. Name the voice in one more meeting, and Kelvo will know it.',
  awaiting_confirm: 'Two meetings agree. Confirm the voice below, and Kelvo will know it.',
};
