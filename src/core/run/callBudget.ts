import { toolsLimitedBy } from '../tools/definitions/access.ts';
import {
  type KelvoTool,
  shortToolName,
  type ToolContentBlock,
  type ToolContentResult,
} from '../tools/toolTypes.ts';
import { refusal } from './refusal.ts';
import { isUnproductiveResult } from './unproductiveResult.ts';

const DEFAULT_HARD_LIMIT = 8;
const DEFAULT_SOFT_LIMIT = 3;

/** Searches that a model keeps rephrasing if they find nothing. */
const SPIRAL_PRONE_TOOLS = toolsLimitedBy('callsAndMisses');

/** Searches of what was said, where several empty results are normal. */
const MEETING_SEARCH_TOOLS = toolsLimitedBy('calls');

interface CallBudgetOptions {
  /** The maximum number of calls to one tool. */
  readonly hardLimit?: number | undefined;
  /** The maximum number of calls to one tool that fail or find nothing. */
  readonly softLimit?: number | undefined;
  /** Full names of the tools that are counted. */
  readonly budgetedTools?: ReadonlySet<string> | undefined;
  /** Full names of the tools to which the soft limit applies. */
  readonly softCapTools?: ReadonlySet<string> | undefined;
}

/** Limits how often a run may call each of its search tools. */
export interface CallBudget {
  /** Returns the tool with its calls counted, or unchanged if it has no budget. */
  wrap(tool: KelvoTool): KelvoTool;
  /** Returns counts by full tool name: calls that ran, calls that found nothing, and refused calls. */
  stats(): Record<'total' | 'unproductive' | 'blocked', Record<string, number>>;
}

export function createCallBudget({
  hardLimit = DEFAULT_HARD_LIMIT,
  softLimit = DEFAULT_SOFT_LIMIT,
  budgetedTools = new Set([...SPIRAL_PRONE_TOOLS, ...MEETING_SEARCH_TOOLS]),
  softCapTools = new Set(SPIRAL_PRONE_TOOLS),
}: CallBudgetOptions = {}): CallBudget {
  const total = new Map<string, number>();
  const unproductive = new Map<string, number>();
  const blocked = new Map<string, number>();
  const isBlocked = (name: string): boolean =>
    (total.get(name) ?? 0) >= hardLimit ||
    (softCapTools.has(name) && (unproductive.get(name) ?? 0) >= softLimit);

  return {
    wrap(tool) {
      const { name } = tool;
      if (!budgetedTools.has(name)) return tool;
      const shortName = shortToolName(name);
      return {
        ...tool,
        async execute(args, deps) {
          if (isBlocked(name)) {
            count(blocked, name);
            return refusal('SEARCH_BUDGET_EXHAUSTED', directive(shortName));
          }
          // Counted before the call, so that parallel calls respect the limit too.
          count(total, name);
          const result = await tool.execute(args, deps);
          if (isUnproductiveResult(result)) count(unproductive, name);
          return isBlocked(name) ? withNote(result, shortName) : result;
        },
      };
    },
    stats: () => ({
      total: Object.fromEntries(total),
      unproductive: Object.fromEntries(unproductive),
      blocked: Object.fromEntries(blocked),
    }),
  };
}

function count(counts: Map<string, number>, name: string): void {
  counts.set(name, (counts.get(name) ?? 0) + 1);
}

function directive(tool: string): string {
  return `SEARCH BUDGET REACHED for ${tool}: you have called it enough this answer without pinning the fact down. Do NOT call ${tool} again — answer from what you already have, and state plainly what you could not find. Re-phrasing the same query will not help.`;
}

/** Adds a note to the result that this was the tool's last call. */
function withNote(result: ToolContentResult, tool: string): ToolContentResult {
  const note = `[Kelvo: stop searching ${tool} — you've hit the search budget; answer from what you have.]`;
  const last = result.content.at(-1);
  const content: ToolContentBlock[] =
    last?.type === 'text'
      ? [...result.content.slice(0, -1), { ...last, text: `${last.text}\n\n${note}` }]
      : [...result.content, { type: 'text', text: note }];
  return { ...result, content };
}
