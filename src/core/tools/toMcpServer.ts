import type { createSdkMcpServer, query, tool } from '@anthropic-ai/claude-agent-sdk';

import type { UnknownRecord } from '../../shared/input.ts';
import { type KelvoTool, shortToolName, type ToolContentResult } from './toolTypes.ts';

/** What the program uses of Anthropic's agent SDK. */
export interface SdkBits {
  readonly createSdkMcpServer: typeof createSdkMcpServer;
  readonly query: typeof query;
  readonly tool: typeof tool;
}

/** What the agent SDK puts before a tool's name: the server's name makes it the program's own prefix. */
const SERVER_NAME = 'kelvo';

/**
 * The tools, in order, as a server within this process, which the agent SDK calls back. `run` carries
 * out one call, by the tool's short name.
 */
export function toMcpServer(
  tools: readonly KelvoTool[],
  sdk: SdkBits,
  run: (call: { name: string; args: UnknownRecord }) => Promise<ToolContentResult>,
) {
  const server = sdk.createSdkMcpServer({
    name: SERVER_NAME,
    version: '1.0.0',
    tools: tools.map(({ name: fullName, description, inputSchema, gated }) => {
      const name = shortToolName(fullName);
      return sdk.tool(
        name,
        description,
        inputSchema.shape,
        async (args) => {
          const { content, isError = false } = await run({ name, args });
          return { content: content.map((block) => ({ ...block })), isError };
        },
        // The calls of one turn run together then, as with every other provider.
        { annotations: { readOnlyHint: !gated } },
      );
    }),
  });
  return { [SERVER_NAME]: server };
}
