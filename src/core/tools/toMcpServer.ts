import type { createSdkMcpServer, query, tool } from '@anthropic-ai/claude-agent-sdk';

import type { UnknownRecord } from '../../shared/input.ts';
import { type KelvoTool, shortToolName, type ToolContentResult } from './toolTypes.ts';

/** What the program uses from Anthropic's agent SDK. */
export interface SdkBits {
  readonly createSdkMcpServer: typeof createSdkMcpServer;
  readonly query: typeof query;
  readonly tool: typeof tool;
}

/**
 * The agent SDK puts the server's name before that of each tool. This one results in the program's own
 * prefix.
 */
const SERVER_NAME = 'kelvo';

/**
 * Returns the tools, in order, as a server inside this process, which the agent SDK calls. `run`
 * handles one call, by the tool's short name.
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
        // With this hint the calls of a turn run in parallel, as with every other provider.
        { annotations: { readOnlyHint: !gated } },
      );
    }),
  });
  return { [SERVER_NAME]: server };
}
