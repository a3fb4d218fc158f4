import type { SeenRequest } from '../../standins/models/scriptedServer.ts';
import type { Report } from '../report.ts';
import { openBenchMeeting } from './benchMeeting.ts';

/** The start of every prompt in a meeting. Vendors cache it for as long as no byte changes. */
export async function benchHead(report: Report): Promise<void> {
  const meeting = await openBenchMeeting(() => ({ text: 'NO_TOPIC' }));
  meeting.context.warmed.begin('mira')({
    head: 'services/ holds the API.',
    consultHead: '',
    repoMap: '',
    identity: { origin: 'override', dominant: null, historical: [], overrideText: 'ORD' },
  });
  await meeting.run({ topic: 'Key cache' });
  await meeting.run({ topic: 'Retries', directedQuestion: 'Why?' });
  const [first = '', second = ''] = meeting.model.requests
    .filter(({ json }) => json.tools)
    .map(headOf);
  await meeting.close();
  let same = 0;
  while (same < first.length && first[same] === second[same]) same += 1;
  if (!first.includes('ORD')) throw new Error('The head is empty.');
  report('head.changed', Buffer.byteLength(first.slice(same) || second.slice(same)), 'B');
}

/** Returns the instructions, the tools and the part of the prompt before what was said. */
function headOf({ json }: SeenRequest): string {
  const prompt: string = json.contents[0].parts[0].text;
  const [head = ''] = prompt.split('Recent meeting transcript');
  return JSON.stringify([json.systemInstruction, json.tools, head]);
}
