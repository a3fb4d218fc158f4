import { createReadStream, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';

import {
  type CardForm,
  contentPieces,
  leftOut,
  readContents,
} from '../../data/memory/cardContents.ts';
import { listCards, listMeetingIdsByNewestCard } from '../../data/memory/cardStore.ts';
import { typedQuestionLine } from '../../data/prompts/gatherPrompt.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { isRecord, meetingIdOf, parseJson, recordsOf, textField } from '../../shared/input.ts';
import { openDump } from '../recordings/captureDumpReader.ts';
import { snapshotMemory } from '../sources/memoryCopy.ts';
import type { MemoryTarget } from '../sources/memoryTarget.ts';
import type { AskedQuestion } from './chatMissedDetect.ts';
import type { ScorerCard, ScorerUtterance } from './spokeItAloud.ts';

/** Reads what the program leaves on disk, in the form that the scorers need. */

/** Returns the cards that came up in each meeting. */
export async function readCards(memory: MemoryTarget) {
  const snapshot = await snapshotMemory(memory);
  return await snapshot.withCopy(({ db, userId }) => {
    const meetings = listMeetingIdsByNewestCard(db, userId).map((meetingId) => {
      const cards = listCards(db, userId, meetingId).flatMap(
        ({ card, createdAt }): ScorerCard[] => {
          const { id, timestamp } = card;
          const surfacedTsMs = typeof timestamp === 'number' ? timestamp : Date.parse(createdAt);
          if (!Number.isFinite(surfacedTsMs)) return [];
          return [{ cardId: String(id), meetingId, surfacedTsMs, text: cardPayloadText(card) }];
        },
      );
      return [meetingId, cards] as const;
    });
    return Promise.resolve(new Map(meetings.filter(([, cards]) => cards.length > 0)));
  });
}

const READABLE: CardForm<string | undefined> = {
  sections: (sections) => sections.flatMap(({ heading, items }) => [heading, ...items]),
  // Read separately, since a label counts even if its drawing is missing.
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

/** Returns the readable text of a stored card, from any build and of any kind. */
export function cardPayloadText(payload: unknown): string {
  if (!isRecord(payload)) return '';
  const { title, answer, speakable, content, text, diagrams } = payload;
  const texts = [
    title,
    answer,
    speakable,
    content,
    text,
    ...contentPieces(readContents(payload), READABLE),
    ...recordsOf(diagrams).flatMap((diagram) => [diagram['label'], diagram['content']]),
  ];
  return texts.filter((one) => typeof one === 'string' && one.trim() !== '').join(' ');
}

/** Returns what was said in a recorded meeting. */
export function readDumpUtterances(file: string): ScorerUtterance[] {
  const dump = openDump(file);
  return dump.windows
    .filter(({ hasUtterances }) => hasUtterances)
    .flatMap((window) => recordsOf(dump.read(window).geminiUtterances))
    .flatMap(({ text, isZarn, tsMs }) =>
      typeof text === 'string' && text.trim() !== ''
        ? [{ text, isZarn: isZarn === true, tsMs: typeof tsMs === 'number' ? tsMs : 0 }]
        : [],
    );
}

/**
 * Returns what was asked about meetings. Reads line by line, because the records contain megabytes of
 * tool results.
 */
export async function readQuestions(
  folder: string,
  meetingId?: MeetingId,
): Promise<AskedQuestion[]> {
  const questions: AskedQuestion[] = [];
  for (const name of recordsIn(folder)) {
    const lines = createInterface({ input: createReadStream(join(folder, name)) });
    for await (const line of lines) {
      const record = parseJson(line);
      const ofMeeting = meetingIdOf(record);
      const questionText = textField(record, 'questionText');
      if (!ofMeeting || !questionText || (meetingId && ofMeeting !== meetingId)) continue;
      const surface = textField(record, 'surface') ?? 'unknown';
      // On this surface, most records are topics that detection did find.
      const wasDetected =
        surface === 'live_pump' &&
        !textField(record, 'userPrompt')?.includes(typedQuestionLine(questionText));
      if (wasDetected) continue;
      questions.push({
        runId: textField(record, 'runId') ?? '',
        meetingId: ofMeeting,
        questionText,
        surface,
      });
    }
  }
  return questions;
}

/** Returns the names of the record files, or none if nothing was recorded. */
export function recordsIn(folder: string): string[] {
  return existsSync(folder) ? namesIn(folder).filter((name) => name.endsWith('.jsonl')) : [];
}

const namesIn = (folder: string): string[] => readdirSync(folder).toSorted();
