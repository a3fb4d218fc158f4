/*
 * Follows the audio that a session receives by finding each second of it in the known recording,
 * not by recognising speech. Incoming pieces are collected up to a second, located, and answered
 * with the script lines that have ended by then, plus a card for two of them. The decoded
 * recording is shared by all sessions, while the collected audio and the position belong to one.
 */
import { readWav } from '../../src/agent/asr/audio/wav.ts';
import { decodeWav, downmixToMono } from '../../src/devTools/recordings/corpusWav.ts';
import { encodeWav } from '../../src/shared/encodeWav.ts';
import { asRecord, textField } from '../../src/shared/input.ts';
import type { LiveBehaviour } from '../models/geminiLive.ts';
import { findInRecording } from './findInRecording.ts';
import { SAMPLE_STEP } from './recording.ts';
import { QUESTION_LINE, SCRIPT, type ScriptLine, TOPIC_LINE } from './script.ts';
import { ASKED, TOPIC } from './verdicts.ts';

/**
 * 16,000 samples of two bytes each, in one channel.
 */
const BYTES_A_SECOND = 16_000 * 2;

/**
 * Looked up by identity, so the keys must be the very objects that `SCRIPT` contains.
 */
const CARDS = new Map<ScriptLine, typeof TOPIC>([
  [TOPIC_LINE, TOPIC],
  [QUESTION_LINE, ASKED],
]);

/** A live session that follows the sample meeting in a single channel and surfaces what matters. */
export function sampleLiveMeeting(recording: Buffer): LiveBehaviour {
  const { sampleRate, ...audio } = decodeWav(recording);
  const toMono = (samples: Int16Array) => readWav(encodeWav({ samples, sampleRate, channels: 1 }));
  const whole = toMono(downmixToMono({ ...audio, sampleRate }));
  return (session) => {
    let heard = Buffer.alloc(0);
    let until = 0;
    return (message) => {
      const sent = textField(asRecord(message['realtimeInput'])['audio'], 'data');
      if (sent === undefined) return;
      heard = Buffer.concat([heard, Buffer.from(sent, 'base64')]);
      if (heard.length < BYTES_A_SECOND) return;
      // The copy starts at byte 0 of a buffer of its own. A `Buffer` may be part of a larger pool,
      // whose `buffer` would bring in foreign bytes.
      const second = toMono(new Int16Array(Uint8Array.from(heard).buffer));
      heard = Buffer.alloc(0);
      // The mean of two channels halves the step.
      const at = whole && second && findInRecording(whole, second, SAMPLE_STEP / 2);
      // Position 0 is a valid find, so a check for falsy values would lose the start.
      if (typeof at !== 'number') return;
      const lines = SCRIPT.filter(({ to }) => to > until && to <= at + 1);
      // Never moves back, so replayed audio doesn't repeat lines. After a second that wasn't
      // found, the lines missed are sent with the next one that is.
      until = Math.max(until, at + 1);
      for (const line of lines) {
        session.send({ serverContent: { inputTranscription: { text: line.text } } });
        session.send({ usageMetadata: { promptTokenCount: 300, responseTokenCount: 20 } });
        const card = CARDS.get(line);
        if (!card) continue;
        const sections = [{ items: [line.text], source: 'transcript' }];
        const args = { type: card.type, title: card.topic, sections };
        const functionCalls = [{ id: `card-${line.from}`, name: 'emit_card', args }];
        session.send({ toolCall: { functionCalls } });
      }
    };
  };
}
