import type { ModelAsk, PreparedAnswer } from './answers.ts';
import { anthropicAnswer, anthropicStream, readAnthropic } from './anthropic.ts';
import { geminiAnswer, readGemini } from './gemini.ts';
import { llamaAnswer, llamaHealthy, readChatCompletion } from './llamaServer.ts';
import {
  openaiAnswer,
  openaiTranscript,
  readOpenAI,
  readTranscription,
  segmentsIn,
} from './openai.ts';
import { answerTo } from './preparedAnswers.ts';
import {
  type HttpReply,
  type ScriptedServer,
  type SeenRequest,
  startScriptedServer,
} from './scriptedServer.ts';

export interface ModelStandinsOptions {
  /** Asked in order before the built-in answers. */
  readonly prepared?: readonly PreparedAnswer[];
  /** Off for a long run: requests carry minutes of audio. */
  readonly record?: boolean;
}

/**
 * One server for each vendor's interface, for the vendors' own clients to talk to. What the script
 * of a server doesn't answer gets a sensible answer.
 */
export interface ModelStandins {
  /** Base address of the client: `url`. */
  readonly google: ScriptedServer;
  /** Base address of the client: `url` and `/v1`. */
  readonly openai: ScriptedServer;
  /** Base address of the client: `url`. */
  readonly anthropic: ScriptedServer;
  /** A llama-server. Base address of the client: `url` and `/v1`. */
  readonly local: ScriptedServer;
  close(): Promise<void>;
}

export async function startModelStandins({
  prepared = [],
  record = true,
}: ModelStandinsOptions = {}): Promise<ModelStandins> {
  const answer = (ask: ModelAsk | undefined) => ask && answerTo(ask, prepared);
  const start = (route: (request: SeenRequest) => HttpReply | undefined): Promise<ScriptedServer> =>
    startScriptedServer({
      record,
      usually: (request) =>
        route(request) ?? { status: 404, body: { error: { message: 'Not found', code: 404 } } },
    });

  const [google, openai, anthropic, local] = await Promise.all([
    start((request) => {
      const said = answer(readGemini(request));
      return said && geminiAnswer(said);
    }),
    start((request) => {
      const heard = answer(readTranscription(request));
      if (heard) return openaiTranscript(segmentsIn(heard));
      const said = answer(readOpenAI(request));
      return said && openaiAnswer(said);
    }),
    start((request) => {
      const said = answer(readAnthropic(request));
      const reply = said && anthropicAnswer(said);
      return reply && request.json?.stream ? anthropicStream(reply) : reply;
    }),
    start((request) => {
      if (request.path === '/health') return llamaHealthy();
      const chat = answer(readChatCompletion(request));
      if (chat) return llamaAnswer(chat);
      const said = answer(readOpenAI(request));
      return said && openaiAnswer(said);
    }),
  ]);
  return {
    google,
    openai,
    anthropic,
    local,
    async close() {
      await Promise.all([google.close(), openai.close(), anthropic.close(), local.close()]);
    },
  };
}
