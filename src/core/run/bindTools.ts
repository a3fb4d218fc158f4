import type { UnknownRecord } from '../../shared/input.ts';
import { type KelvoTool, type RegistryDeps, type ToolContentResult } from '../tools/toolTypes.ts';

/** A call of a tool that has finished. */
export interface FinishedCall {
  /** The full name. */
  readonly tool: string;
  readonly args: UnknownRecord;
  /** Undefined if the tool threw. */
  readonly result: ToolContentResult | undefined;
  readonly ok: boolean;
  readonly durationMs: number;
  /** The result's own code, or "THREW". */
  readonly errorCode: string | undefined;
}

export interface ToolHooks {
  /** Wraps a tool, for example in a breaker or a budget, or returns it unchanged. */
  readonly wrap?: ((tool: KelvoTool) => KelvoTool) | undefined;
  /** Called with the full name before each call, even if `wrap` then refuses it. */
  readonly onStart?: ((tool: string) => void) | undefined;
  readonly onEnd?: ((call: FinishedCall) => void) | undefined;
}

/**
 * Returns the named tools in the registry's order, bound to one run, so that calling them takes only
 * the arguments. `names` are full names; those that the registry doesn't contain are skipped.
 */
export function bindTools(
  registry: readonly KelvoTool[],
  names: Iterable<string>,
  deps: RegistryDeps,
  { wrap = (tool) => tool, onStart, onEnd }: ToolHooks = {},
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
