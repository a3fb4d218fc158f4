/**
 * A model that answers immediately, in a separate process, so that its work doesn't count as the
 * program's.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

import { geminiAnswer } from '../../standins/models/gemini.ts';

/**
 * With twelve lines, the first, fourth, seventh and tenth go to Sam Holt as isSelf, and the starts
 * lie 2,500 ms apart, from 0 to 27,500.
 */
const LINES = 12;

const utterances = Array.from({ length: LINES }, (_, line) => ({
  speaker: line % 3 === 0 ? 'Sam Holt' : 'Ana Ruiz',
  text: `Line ${line} of what was said about the release`,
  isSelf: line % 3 === 0,
  offsetMs: (line * 30_000) / LINES,
}));
const { status, body } = geminiAnswer({
  text: JSON.stringify({
    tileNames: ['Sam Holt', 'Ana Ruiz'],
    utterances,
    detect: { detected: false, topic: '' },
  }),
  usage: { input: 1500, output: 400 },
});

const server = createServer((request, response) => {
  // The answer waits for the end of the request, which only comes if the body is read, hence
  // resume.
  request.resume().on('end', () => {
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(JSON.stringify(body));
  });
});
// The listening server would otherwise keep this process alive after its parent has gone.
process.on('disconnect', () => process.exit());
server.listen(0, '127.0.0.1', () => {
  process.send?.(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
});
