import { createDetectComplete } from '../../src/agent/surfacing/detectComplete.ts';
import { percentile } from '../../src/shared/figures.ts';
import type { ModelAnswer } from '../../standins/models/answers.ts';
import type { SeenRequest } from '../../standins/models/scriptedServer.ts';
import type { Report } from '../report.ts';
import { CALL_MS, openBenchMeeting } from './benchMeeting.ts';

const TURNS = 6;
const ROUNDS = 20;

const CARD = {
  type: 'context',
  title: 'Key cache',
  sections: [{ heading: 'Tickets', items: ['ORD-421'], source: 'jira' }],
};

/** Looks up one ticket per turn, and writes the card in the last one. */
function answerTurn({ json }: SeenRequest): ModelAnswer {
  if (!json.tools) return { text: 'Yes, we should.' };
  const turn = (json.contents.length + 1) / 2;
  return turn < TURNS
    ? { calls: [{ name: 'get_jira_ticket', args: { key: 'ORD-421' } }] }
    : { calls: [{ name: 'emit_surfacing_card', args: CARD }] };
}

/** A card's path through the program, and the path of the first answer before it. */
export async function benchRun(report: Report): Promise<void> {
  const meeting = await openBenchMeeting(answerTurn);
  const timeTo = async (type: string, detect: object): Promise<number> => {
    const startedAt = performance.now();
    let ms = Number.NaN;
    await meeting.run(detect, (event) => {
      // A card is stored before the page receives it.
      if (event.type === type) ms = performance.now() - startedAt;
    });
    return ms;
  };
  const bare = async (): Promise<number> => {
    const startedAt = performance.now();
    const complete = createDetectComplete('google', 'a-key', 'gemini-3-flash-preview');
    await complete({ prompt: 'Should we?', maxTokens: 300 });
    return performance.now() - startedAt;
  };
  const topic = { topic: 'Key cache' };
  const asked = { ...topic, directedQuestion: 'Should we?' };
  await timeTo('surfaced', topic);
  await bare();

  const cardMs: number[] = [];
  const answerMs: number[] = [];
  const bareMs: number[] = [];
  // Alternating, so that all run under the same load.
  for (let round = 0; round < ROUNDS; round += 1) {
    cardMs.push((await timeTo('surfaced', topic)) - TURNS * CALL_MS - meeting.toolMs());
    answerMs.push(await timeTo('answer_first', asked));
    bareMs.push(await bare());
  }
  await meeting.close();
  report('card.overhead', percentile(cardMs, 0.5), 'ms');
  report('card.answerFirst', percentile(answerMs, 0.5) - percentile(bareMs, 0.5), 'ms');
}
