/*
 * Turns one run into the request that the providers' loops share, starts the loop that the
 * engine's provider calls for, and completes its result. The request is built before the provider
 * is chosen, so differences between providers are settled there, such as the name that the gate
 * receives. No error is caught here, so a failing loop rejects the whole run.
 */
import { envSwitch } from '../../shared/env.ts';
import type { ToolLoopRequest } from '../providers/contracts.ts';
import { runGoogleToolLoop } from '../providers/google/toolLoop.ts';
import { runLocalToolLoop } from '../providers/local/toolLoop.ts';
import { runOpenAIToolLoop } from '../providers/openai/toolLoop.ts';
import { type KelvoTool, resultText, shortToolName } from '../tools/toolTypes.ts';
import { runAgentSdk } from './runAgentSdk.ts';
import type { Engine, RunTools, ToolRun } from './toolRun.ts';

export const runTools: RunTools = async (run) => {
  const result = await start(run.engine, requestOf(run));
  // A loop may leave out both fields. Without a model in its result, the engine's configured one
  // is reported, so a loop that switched to the fallback has to name it.
  const { model = run.engine.model, hitTurnLimit = false, ...done } = result;
  return { ...done, model, hitTurnLimit };
};

function start(engine: Engine, request: ToolLoopRequest) {
  switch (engine.provider) {
    case 'google':
      return runGoogleToolLoop(request, engine.googleClient);
    case 'openai':
      return runOpenAIToolLoop(request);
    case 'local':
      return runLocalToolLoop(request);
    case 'anthropic':
      return runAgentSdk(request, engine);
  }
}

function requestOf({
  engine,
  tools,
  terminalTool,
  timeLimitMs,
  gate,
  ...run
}: ToolRun): ToolLoopRequest {
  const { provider, model, fallbackModel, apiKey, reasoningEffort } = engine;
  // The switch beats the run's own wish: with it on, `webSearch` is undefined even if the run
  // asked for it.
  const searches = run.webSearch && !envSwitch(process.env, 'KELVO_DISABLE_WEB_SEARCH');
  // The spread comes first, so the fields below win over any of the same name.
  return {
    ...run,
    gate: provider === 'anthropic' ? gate : (name, input) => gate(shortToolName(name), input),
    tools: tools.map((tool) =>
      shortToolName(tool.name) === terminalTool ? failWhenRejected(tool) : tool,
    ),
    model,
    fallbackModel,
    apiKey,
    reasoningEffort,
    forcedTerminalTool: terminalTool,
    webSearch: searches ? { contextSize: 'low' } : undefined,
    hardTimeoutMs: timeLimitMs,
  };
}

/**
 * Returns the terminal tool so that a rejected delivery makes the call fail. Otherwise the run would
 * end with this tool's first result, whatever it says, and the model couldn't try again.
 */
function failWhenRejected(tool: KelvoTool): KelvoTool {
  return {
    ...tool,
    // Calls the original tool, and turns its error result into an exception that carries the
    // result's text.
    async execute(args) {
      const result = await tool.execute(args);
      if (result.isError) throw new Error(resultText(result));
      return result;
    },
  };
}
