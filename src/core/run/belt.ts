import type { UnknownRecord } from '../../shared/input.ts';
import { type KelvoTool, type RegistryDeps, type ToolContentResult } from '../tools/toolTypes.ts';

/** One call of a tool, once it is over. */
export interface FinishedCall {
  /** The full name. */
  readonly tool: string;
  readonly args: UnknownRecord;
  /** None when the tool threw. */
  readonly result: ToolContentResult | undefined;
  readonly ok: boolean;
  readonly durationMs: number;
  /** The result's own, or "THREW". */
  readonly errorCode: string | undefined;
}

export interface BeltHooks {
  /** Puts something around a tool, such as a breaker or a budget, or gives it back as it is. */
  readonly wrap?: ((tool: KelvoTool) => KelvoTool) | undefined;
  /** Told the full name before each call, one that `wrap` then refuses included. */
  readonly onStart?: ((tool: string) => void) | undefined;
  readonly onEnd?: ((call: FinishedCall) => void) | undefined;
}

/**
 * The named tools in the registry's order, bound to one run: whoever calls them gives the arguments
 * alone. `names` are full names; those that the registry doesn't hold are passed over.
 */
export function makeBelt(
  registry: readonly KelvoTool[],
  names: Iterable<string>,
  deps: RegistryDeps,
  { wrap = (tool) => tool, onStart, onEnd }: BeltHooks = {},
): KelvoTool[] {
  const chosen = new Set(names);
  return registry
    .filter(({ name }) => chosen.has(name))
    .map((tool) => {
      const wrapped = wrap(tool);
      return {
        ...wrapped,
        async execute(args) {
          onStart?.(tool.name);
          const startedAt = Date.now();
          let result: ToolContentResult | undefined;
          try {
            result = await wrapped.execute(args, deps);
            return result;
          } finally {
            onEnd?.({
              tool: tool.name,
              args,
              result,
              ok: result !== undefined && !result.isError,
              durationMs: Date.now() - startedAt,
              errorCode: result ? result.errorCode : 'THREW',
            });
          }
        },
      };
    });
}
