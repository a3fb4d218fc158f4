import {
  type HttpReply,
  type ScriptedServer,
  type SeenRequest,
  startScriptedServer,
} from '../models/scriptedServer.ts';
import { answerChat } from './chat.ts';
import { answerDatabaseSignIn } from './databaseSignIn.ts';
import { answerDesignFiles } from './designFiles.ts';
import { answerTracker } from './tracker.ts';
import { answerWebSearch } from './webSearch.ts';
import { answerWiki } from './wiki.ts';

/** Their paths differ, so one server is enough for all of them. */
const SERVICES = [
  { answer: answerDatabaseSignIn, callsPerMinute: 100 },
  { answer: answerTracker, callsPerMinute: 100 },
  { answer: answerWiki, callsPerMinute: 100 },
  { answer: answerDesignFiles, callsPerMinute: 60 },
  { answer: answerChat, callsPerMinute: 20 },
  { answer: answerWebSearch, callsPerMinute: 60 },
];

/**
 * The issue tracker, the wiki, the design files, the team chat, the web search and the sign-in of the
 * realtime database, with the APIs of the real ones.
 */
export function startServiceStandins({ record = true } = {}): Promise<ScriptedServer> {
  const services = SERVICES.map(({ answer, callsPerMinute }) => ({
    answer,
    isTooFast: rateLimit(callsPerMinute),
  }));
  return startScriptedServer({
    record,
    async usually(request: SeenRequest): Promise<HttpReply> {
      for (const { answer, isTooFast } of services) {
        const reply = await answer(request);
        if (!reply) continue;
        if (!isTooFast()) return reply;
        return { status: 429, headers: { 'retry-after': '60' }, body: 'Too many requests' };
      }
      return { status: 404, body: 'Not found' };
    },
  });
}

function rateLimit(callsPerMinute: number): () => boolean {
  let calls: number[] = [];
  return () => {
    const now = Date.now();
    calls = [...calls.filter((at) => at > now - 60_000), now];
    return calls.length > callsPerMinute;
  };
}
