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

/** Searches that a model keeps rephrasing when they find nothing. */
const SPIRAL_PRONE_TOOLS = toolsLimitedBy('callsAndMisses');

/** Searches of what was said, where several empty ones are nothing odd. */
const MEETING_SEARCH_TOOLS = toolsLimitedBy('calls');

interface CallBudgetOptions {
  /** Most calls of one tool. */
  readonly hardLimit?: number | undefined;
  /** Most calls of one tool that fail or find nothing. */
  readonly softLimit?: number | undefined;
  /** Full names of the tools that are counted. */
  readonly budgetedTools?: ReadonlySet<string> | undefined;
  /** Full names of the tools that the soft limit holds for. */
  readonly softCapTools?: ReadonlySet<string> | undefined;
}

/** How often one run may call each of its search tools. */
export interface CallBudget {
  /** The tool with its calls counted; one that has no budget comes back as it is. */
  wrap(tool: KelvoTool): KelvoTool;
  /** Counts by full tool name: calls that ran, those that found nothing, and refused ones. */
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
          // Before the call: calls that run side by side keep to the limit too.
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

/** The result with a word that it was the tool's last one. */
function withNote(result: ToolContentResult, tool: string): ToolContentResult {
  const note = `[Kelvo: stop searching ${tool} — you've hit the search budget; answer from what you have.]`;
  const last = result.content.at(-1);
  const content: ToolContentBlock[] =
    last?.type === 'text'
      ? [...result.content.slice(0, -1), { ...last, text: `${last.text}\n\n${note}` }]
      : [...result.content, { type: 'text', text: note }];
  return { ...result, content };
}
