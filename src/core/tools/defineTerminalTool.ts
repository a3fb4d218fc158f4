import * as z from 'zod';

import type { UnknownRecord } from '../../shared/input.ts';
import type { RegisteredTool } from './defineTool.ts';
import type { RegisteredToolName } from './definitions/access.ts';
import { type RegistryDeps, shortToolName } from './toolTypes.ts';

type Callback = 'onCard' | 'onReply' | 'onBriefing' | 'onMobileAnswer';

interface TerminalToolDefinition<Name extends Callback> {
  readonly name: RegisteredToolName;
  readonly description: string;
  readonly input: z.ZodRawShape;
  /** Where the run receives the product. */
  readonly callback: Name;
  /** Passes the product to the run. Returns false if the arguments aren't valid. */
  deliver(args: UnknownRecord, take: NonNullable<RegistryDeps[Name]>, deps: RegistryDeps): boolean;
  readonly accepted: string;
  /** Says what the product lacks, so that the model can call again. */
  readonly rejected: string;
}

/** Defines a tool through which a run delivers its result. */
export function defineTerminalTool<Name extends Callback>({
  name,
  description,
  input,
  callback,
  deliver,
  accepted,
  rejected,
}: TerminalToolDefinition<Name>): RegisteredTool {
  return {
    name,
    description,
    inputSchema: z.strictObject(input),
    gated: false,
    async execute(args, deps = {}) {
      const take = deps[callback];
      // The run forgot to accept its product, which would otherwise be lost silently.
      if (!take) throw new Error(`${shortToolName(name)}: ctx.${callback} not provided by runner`);
      return deliver(args, take, deps)
        ? { content: [{ type: 'text', text: accepted }] }
        : { content: [{ type: 'text', text: rejected }], isError: true };
    },
  };
}
