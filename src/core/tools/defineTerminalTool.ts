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
  /** Where the run takes the product. */
  readonly callback: Name;
  /** Hands the product to the run. False when the arguments don't make one. */
  deliver(args: UnknownRecord, take: NonNullable<RegistryDeps[Name]>, deps: RegistryDeps): boolean;
  readonly accepted: string;
  /** Says what the product lacks, so that the model can call again. */
  readonly rejected: string;
}

/** A tool through which a run delivers what it was started for. */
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
      // The run forgot to take its product: without this it would get lost without a word.
      if (!take) throw new Error(`${shortToolName(name)}: ctx.${callback} not provided by runner`);
      return deliver(args, take, deps)
        ? { content: [{ type: 'text', text: accepted }] }
        : { content: [{ type: 'text', text: rejected }], isError: true };
    },
  };
}
