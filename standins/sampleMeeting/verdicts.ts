import { QUESTION, TOPIC_LINE } from './script.ts';

// What a model says that looks for topics in the sample meeting.

export const NOTHING_DETECTED = {
  detected: false,
  topic: '',
  type: 'context',
  triggerPhrase: '',
  materiality: 'low',
  affectsUser: false,
  directedQuestion: '',
};

export const TOPIC = {
  detected: true,
  topic: 'Longer retry delay or idempotency keys for orders',
  type: 'comparison',
  triggerPhrase: TOPIC_LINE.text,
  materiality: 'high',
  affectsUser: true,
  directedQuestion: '',
};

export const ASKED = {
  detected: true,
  topic: 'Idempotency key in the retry worker’s new database',
  type: 'investigation',
  triggerPhrase: QUESTION,
  materiality: 'high',
  affectsUser: true,
  directedQuestion: QUESTION,
};

/** The verdict for somebody who only overhears the question to another person. */
export const OVERHEARD = {
  ...ASKED,
  materiality: 'medium',
  affectsUser: false,
  directedQuestion: '',
};
