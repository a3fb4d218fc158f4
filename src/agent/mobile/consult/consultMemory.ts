/*
 * Gathers the memory blocks for the prompt of one question. Three independent readers cover past
 * consults, recent meetings and dated notes; each returns only its own keys, and the results are
 * merged into one object. Past consults are loaded once and feed both the history and the
 * prediction of the next question.
 */
import type { MeetingsDeps } from '../../../core/meetings/archive.ts';
import { listRecentMeetingsImpl } from '../../../core/meetings/recentMeetings.ts';
import { readProjectMemory } from '../../../data/memory/projectMemory.ts';
import { cutText } from '../../../shared/text.ts';
import type { WarmedTexts } from '../prompts/userPrompt.ts';
import type { MobileQuestionV1 } from '../relay/protocol.ts';
import { QUESTION_MAX_CHARS } from './consultTexts.ts';
import { renderDatedNotes } from './datedNotes.ts';
import { renderLikelyNext } from './likelyNext.ts';
import { loadPastConsults } from './loadPastConsults.ts';
import { renderPastConsults } from './pastConsultsBlock.ts';

type ConsultBlocks = Pick<
  WarmedTexts,
  'pastConsults' | 'likelyNext' | 'recentMeetings' | 'datedNotes'
>;

const PRELOADED_RECENT_MEETINGS = 5;

/**
 * The new question and those of the conversation are cut alike, so that a long question still
 * equals its repetition.
 */
const compared = (question: string): string => cutText(question, QUESTION_MAX_CHARS);

/**
 * Returns what the engineer's memory contributes to a question. Leaves out everything that can't be
 * read, and never fails.
 */
export async function loadConsultMemory(
  { question, at, history = [] }: MobileQuestionV1,
  meetings: MeetingsDeps,
): Promise<ConsultBlocks> {
  const readers: (() => Promise<ConsultBlocks>)[] = [
    async () => {
      const consults = await loadPastConsults(meetings.db, meetings.userId);
      const conversation = {
        before: Date.parse(at) || Date.now(),
        inConversation: history.map((turn) => compared(turn.question)),
      };
      return {
        pastConsults: renderPastConsults(consults, conversation),
        likelyNext: renderLikelyNext(consults, compared(question), conversation),
      };
    },
    async () => {
      const recent = await listRecentMeetingsImpl({ limit: PRELOADED_RECENT_MEETINGS }, meetings);
      return recent.ok && recent.resultCount ? { recentMeetings: recent.text } : {};
    },
    async () => ({ datedNotes: renderDatedNotes(await readProjectMemory(meetings.db)) }),
  ];
  const blocks: ConsultBlocks[] = [];
  // One reader runs at a time. As they are async functions, even an error thrown at their start
  // becomes a rejection, and that reader adds nothing.
  for (const read of readers) blocks.push(await read().catch(() => ({})));
  return Object.assign({}, ...blocks) as ConsultBlocks;
}
