import * as z from 'zod';

import { type FinishedCall, bindTools } from '../../../core/run/bindTools.ts';
import { isUnproductiveResult } from '../../../core/run/unproductiveResult.ts';
import { defineTool } from '../../../core/tools/defineTool.ts';
import {
  type KelvoTool,
  resultText,
  shortToolName,
  type ToolContentResult,
} from '../../../core/tools/toolTypes.ts';
import { textField, textsOf } from '../../../shared/input.ts';
import { cutText } from '../../../shared/text.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { addAll } from '../copy/addAll.ts';
import { isCommitted } from '../copy/submodules.ts';
import { authorOptions } from '../git/authorship.ts';
import { runSafeGit } from '../git/safeGit.ts';
import type { CodingStepEvent, LookupStep } from '../record/codingStep.ts';
import { fileTools } from './fileTools.ts';
import { shellTool } from './shellTool.ts';
import { type CodingToolOptions, createWorkbench, type Workbench } from './workbench.ts';

/** The tool that asks the engineer a question. */
export const ASK_TOOL = 'mcp__kelvo__ask_zarn';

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
  const { events, record, queue, held } = bench;

  const onFiles = (tool: KelvoTool): KelvoTool => ({
    ...tool,
    execute: (args) =>
      queue.inTurn(async () => {
        await held.take();
        const result = await tool.execute(args).finally(() => queue.defer(held.lend));
        return withNotes(result);
      }),
  });
  const asking = askTool(bench);
  function withNotes(result: ToolContentResult): ToolContentResult {
    const notes = held.takeNotes().map((text) => ({ type: 'text' as const, text: `\n\n${text}` }));
    return { ...result, content: [...result.content, ...notes] };
  }

  return {
    tools: [
      onFiles(shellTool(bench)),
      ...fileTools(bench).map(onFiles),
      { ...asking, execute: async (args) => withNotes(await asking.execute(args)) },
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
    dispose: () => queue.inTurn(bench.dispose),
  };
}

function commitTool({
  root,
  record,
  snapshots,
  queue,
  shareCommits,
  signal,
  sandbox,
}: Workbench): KelvoTool {
  const git = async (...args: string[]) => (await runSafeGit(root, args, { signal })).trim();
  return defineTool({
    name: 'mcp__kelvo__commit',
    description: 'Commits every change of the worktree on its branch. Never pushes.',
    input: { message: z.string().describe('The commit message.') },
    async run(args): Promise<ToolResult> {
      const message = textField(args, 'message') ?? '';
      const { nested: repositories } = await addAll(root, { signal, adding: { sandbox } });
      const areWhole = await Promise.all(repositories.map((path) => isCommitted(root, path)));
      const nested = repositories.filter((_path, at) => !areWhole[at]);
      const leftOut =
        nested.length > 0
          ? `\nNot in it, because they are git repositories themselves: ${nested.join(', ')}.`
          : '';
      const staged = await git('diff', '--cached', '--name-only');
      if (!staged) {
        const text = `Nothing to commit: the worktree has no changes.${leftOut}`;
        return { ok: true, text };
      }
      await git(...(await authorOptions(root)), 'commit', '-q', '-m', message);
      const sha = await git('rev-parse', '--short', 'HEAD');
      record({ type: 'commit', message, sha, files: staged.split('\n').length });
      await snapshots.begin();
      queue.defer(shareCommits);
      return { ok: true, text: `Committed ${sha}: ${message}${leftOut}` };
    },
  });
}

function askTool({ answer, record, engineer }: Workbench): KelvoTool {
  return defineTool({
    name: ASK_TOOL,
    description: `Asks ${engineer} ONE question, when the work needs a fact or a decision that is not in the ticket, Confluence or past meetings. Do not guess at product decisions.`,
    input: {
      question: z.string(),
      options: z
        .array(z.string())
        .optional()
        .describe(
          `Short answers that ${engineer} can pick with one tap, when the choice is between a few.`,
        ),
      recommendation: z.string().optional().describe('The answer that you would pick.'),
    },
    async run(args): Promise<ToolResult> {
      const question = textField(args, 'question') ?? '';
      const options = textsOf(args['options']).filter(Boolean);
      const recommendation = textField(args, 'recommendation');
      const words = await answer({
        question,
        ...(options.length > 0 && { options }),
        ...(recommendation && { recommendation }),
      });
      record({ type: 'question', question, answer: words });
      return { ok: true, text: words };
    },
  });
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
