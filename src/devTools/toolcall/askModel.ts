import { LOCAL_LOW_REASONING_KWARGS } from '../../core/providers/local/client.ts';
import { loadPatientFetch } from '../../core/providers/vendorFetch.ts';
import { type KelvoTool, shortToolName } from '../../core/tools/toolTypes.ts';
import { toOpenAITools } from '../../core/tools/toOpenAITools.ts';
import { errorText } from '../../shared/errors.ts';
import { httpRequest } from '../../shared/http.ts';
import { asRecord, parseJson, recordsOf, textField } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';

const SYSTEM_PROMPT =
  'You are a work assistant. Use the provided tools to ground every factual claim. If two sources disagree, say so explicitly. Answer concisely.';
/** A model that hasn't answered by then has hung, even on a slow machine. */
const CALL_LIMIT_MS = 10 * 60_000;
const RESULT_CHARS = 6000;

interface ModelServer {
  readonly base: string;
  readonly model: string;
}

export interface ModelResult {
  readonly answer: string;
  /** The server refused or hung. The answer is then its error, which says nothing about the model. */
  readonly failed: boolean;
  readonly turns: number;
  readonly totalToolCalls: number;
  readonly maxCallsInOneTurn: number;
  /** Short names, in the order of the calls. */
  readonly called: readonly string[];
}

/**
 * Asks one question with these tools on offer. Each turn reads the whole prompt again, so the number of
 * turns is what matters. Throws if there is no model server at this address.
 */
export async function askModel(
  { base, model }: ModelServer,
  kelvoTools: readonly KelvoTool[],
  question: string,
  maxTurns: number,
): Promise<ModelResult> {
  // Chat completions expect a function's record one level deeper than responses do.
  const tools = toOpenAITools(kelvoTools).map(({ type, ...described }) => ({
    type,
    function: described,
  }));
  const messages: object[] = [
    { role: 'system', content: SYSTEM_PROMPT },
    { role: 'user', content: question },
  ];
  const patientFetch = await loadPatientFetch();
  const called: string[] = [];
  let turns = 0;
  let maxCallsInOneTurn = 0;
  const end = (answer: string, failed = false): ModelResult => ({
    answer,
    failed,
    turns,
    totalToolCalls: called.length,
    maxCallsInOneTurn,
    called,
  });
  while (turns < maxTurns) {
    const reply = await httpRequest(patientFetch, {
      url: `${base.replace(/(?<!\/)\/+$/, '')}/chat/completions`,
      method: 'POST',
      timeoutMs: CALL_LIMIT_MS,
      json: {
        model,
        messages,
        tools,
        max_tokens: 1400,
        chat_template_kwargs: LOCAL_LOW_REASONING_KWARGS,
      },
    });
    if ('reason' in reply) {
      if (reply.reason === 'timeout') return end('TIMEOUT: the model server hung', true);
      throw new Error(`${base} can't be reached: ${reply.error}`);
    }
    if (!reply.ok) return end(`HTTP_${reply.status}: ${cutText(reply.text, 200)}`, true);
    const [choice] = recordsOf(asRecord(reply.json)['choices']);
    if (!choice)
      throw new Error(`${base} returned no chat completion: ${cutText(reply.text, 200)}`);
    turns += 1;
    const message = asRecord(choice['message']);
    const content = textField(message, 'content') ?? '';
    const calls = recordsOf(message['tool_calls']);
    maxCallsInOneTurn = Math.max(maxCallsInOneTurn, calls.length);
    if (calls.length === 0) return end(content);
    messages.push({ role: 'assistant', content, tool_calls: calls });
    for (const { id, function: requestedCall } of calls) {
      const name = textField(requestedCall, 'name') ?? '';
      called.push(shortToolName(name));
      const result = await callTool(
        kelvoTools,
        name,
        textField(requestedCall, 'arguments') || '{}',
      );
      const shown = cutText(JSON.stringify(result), RESULT_CHARS);
      messages.push({ role: 'tool', tool_call_id: id, content: shown });
    }
  }
  return end('');
}

async function callTool(
  kelvoTools: readonly KelvoTool[],
  name: string,
  args: string,
): Promise<object> {
  const tool = kelvoTools.find((one) => shortToolName(one.name) === shortToolName(name));
  if (!tool) return { error: `unknown tool ${name}` };
  const parsed = parseJson(args);
  if (parsed === undefined) return { error: 'the arguments are not JSON' };
  try {
    return await tool.execute(asRecord(parsed));
  } catch (error) {
    return { error: cutText(errorText(error), 300) };
  }
}
