import type { ModelAsk, PreparedAnswer } from './answers.ts';
import { anthropicAnswer, anthropicStream, readAnthropic } from './anthropic.ts';
import { geminiAnswer, readGemini } from './gemini.ts';
import { createGeminiCaches } from './geminiCaches.ts';
import { interactionAnswer, readInteraction } from './geminiInteractions.ts';
import { createLiveSessions, type LiveBehaviour } from './geminiLive.ts';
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
  type ScriptedServerOptions,
  type SeenRequest,
  startScriptedServer,
} from './scriptedServer.ts';

interface ModelStandinsOptions {
  /** Tried in order before the built-in answers. */
  readonly prepared?: readonly PreparedAnswer[];
  /** Off for a long run, because requests contain minutes of audio. */
  readonly record?: boolean;
  /** What a live session with Google does. By default, it only listens. */
  readonly live?: LiveBehaviour;
}

/**
 * One server for each vendor's API, for use with the vendors' own clients. If a server's script doesn't
 * answer a request, it gets a sensible answer.
 */
export interface ModelStandins {
  /** The client's base address is `url`. */
  readonly google: ScriptedServer;
  /** The client's base address is `url` followed by `/v1`. */
  readonly openai: ScriptedServer;
  /** The client's base address is `url`. */
  readonly anthropic: ScriptedServer;
  /** A llama-server. The client's base address is `url` followed by `/v1`. */
  readonly local: ScriptedServer;
  close(): Promise<void>;
}

export async function startModelStandins({
  prepared = [],
  record = true,
  live,
}: ModelStandinsOptions = {}): Promise<ModelStandins> {
  const answer = (ask: ModelAsk | undefined) => ask && answerTo(ask, prepared);
  const caches = createGeminiCaches();
  const liveSessions = createLiveSessions(live);
  const start = (
    route: (request: SeenRequest) => HttpReply | undefined,
    more: Pick<ScriptedServerOptions, 'upgrade'> = {},
  ): Promise<ScriptedServer> =>
    startScriptedServer({
      ...more,
      record,
      usually: (request) =>
        route(request) ?? { status: 404, body: { error: { message: 'Not found', code: 404 } } },
    });

  const [google, openai, anthropic, local] = await Promise.all([
    start((sent) => {
      const browsing = answer(readInteraction(sent));
      if (browsing) return interactionAnswer(browsing);
      const { request, cached } = caches.fill(sent);
      const modelAnswer = answer(readGemini(request));
      if (!modelAnswer) return caches.answer(sent);
      const { usage } = modelAnswer;
      if (cached === 0) return geminiAnswer(modelAnswer);
      return geminiAnswer({
        ...modelAnswer,
        usage: { ...usage, input: (usage?.input ?? 0) + cached, cached },
      });
    }, liveSessions),
    start((request) => {
      const heard = answer(readTranscription(request));
      if (heard) return openaiTranscript(segmentsIn(heard));
      const modelAnswer = answer(readOpenAI(request));
      return modelAnswer && openaiAnswer(modelAnswer);
    }),
    start((request) => {
      const modelAnswer = answer(readAnthropic(request));
      const reply = modelAnswer && anthropicAnswer(modelAnswer);
      return reply && request.json?.stream ? anthropicStream(reply) : reply;
    }),
    start((request) => {
      if (request.path === '/health') return llamaHealthy();
      const chat = answer(readChatCompletion(request));
      if (chat) return llamaAnswer(chat);
      const modelAnswer = answer(readOpenAI(request));
      return modelAnswer && openaiAnswer(modelAnswer);
    }),
  ]);
  return {
    google,
    openai,
    anthropic,
    local,
    async close() {
      liveSessions.close();
      await Promise.all([google.close(), openai.close(), anthropic.close(), local.close()]);
    },
  };
}
