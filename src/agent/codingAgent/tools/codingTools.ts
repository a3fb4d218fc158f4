import { type FinishedCall, bindTools } from '../../../core/run/bindTools.ts';
import { isUnproductiveResult } from '../../../core/run/unproductiveResult.ts';
import { type KelvoTool, resultText, shortToolName } from '../../../core/tools/toolTypes.ts';
import { cutText } from '../../../shared/text.ts';
import type { CodingStepEvent, LookupStep } from '../record/codingStep.ts';
import { askTool } from './askTool.ts';
import { commitTool } from './commitTool.ts';
import { fileTools } from './fileTools.ts';
import { shellTool } from './shellTool.ts';
import { type CodingToolOptions, createWorkbench } from './workbench.ts';

/** Everything that a run can do to the engineer's code, and the record of what it did. */
export interface CodingTools {
  readonly tools: readonly KelvoTool[];
  readonly events: readonly CodingStepEvent[];
  /** Records what the agent or the engineer said. */
  message(text: string): void;
  input(text: string): void;
  /** Returns the same tools, with each call recorded. */
  recordLookups(tools: readonly KelvoTool[]): KelvoTool[];
  /** Resolves once all changes made by the calls so far are recorded. */
  settled(): Promise<void>;
  /** Waits for everything that is still running. */
  dispose(): Promise<void>;
}

/** Rejects if the worktree doesn't exist. */
export async function createCodingTools(options: CodingToolOptions): Promise<CodingTools> {
  const bench = await createWorkbench(options);
  const { events, record, queue, useFiles } = bench;

  const onFiles = (tool: KelvoTool): KelvoTool => ({
    ...tool,
    execute: (args) => useFiles(() => tool.execute(args)),
  });

  return {
    tools: [
      onFiles(shellTool(bench)),
      ...fileTools(bench).map(onFiles),
      askTool(bench),
      onFiles(commitTool(bench)),
    ],
    events,
    message: (text) => record({ type: 'message', text }),
    input: (text) => record({ type: 'input', text }),
    recordLookups: (tools) =>
      bindTools(
        tools,
        tools.map(({ name }) => name),
        {},
        { onEnd: (call) => record(lookupStep(call)) },
      ),
    settled: queue.settled,
    dispose: bench.dispose,
  };
}

const QUERY_FIELDS = ['key', 'issueKey', 'query', 'jql', 'cql', 'pageId', 'meetingId', 'id'];
const MAX_QUERY_CHARS = 80;

function lookupStep({ tool, args, result, ok }: FinishedCall): LookupStep {
  const field = QUERY_FIELDS.map((name) => args[name]).find(
    (value) => typeof value === 'string' || typeof value === 'number',
  );
  const query = field ?? (Object.keys(args).length > 0 ? JSON.stringify(args) : '');
  const whole = String(query);
  const cut = cutText(whole, MAX_QUERY_CHARS);
  return {
    type: 'lookup',
    tool: shortToolName(tool),
    query: cut === whole ? whole : `${cut}…`,
    ok,
    ...(ok && isUnproductiveResult(result) && { empty: true }),
    resultChars: result ? resultText(result).length : 0,
  };
}
