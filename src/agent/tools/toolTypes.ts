import type { ZodObject } from 'zod';

import type { UnknownRecord } from '../../shared/input.ts';
import type { ConnectorDeps } from '../connectors/connectorDeps.ts';

/** What stands before a tool's short name in every name list, gate and trace of the program. */
export const TOOL_NAME_PREFIX = 'mcp__kelvo__';

/** The name under which a model sees the tool: without the leading prefix. */
export function shortToolName(name: string): string {
  return name.startsWith(TOOL_NAME_PREFIX) ? name.slice(TOOL_NAME_PREFIX.length) : name;
}

/** One tool that agent runs may call, in a form that every model provider's adapter can read. */
export interface KelvoTool {
  /** The full name, prefix included; a run's own copy may carry the short one. */
  readonly name: string;
  /** What the model reads; it travels with every model request, so at most 700 characters. */
  readonly description: string;
  readonly inputSchema: ZodObject;
  /** A call must pass the run's approval gate before `execute` runs. */
  readonly gated: boolean;
  /** Keeps no state between calls: whatever a run provides arrives in `deps`. */
  execute(args: UnknownRecord, deps?: RegistryDeps): Promise<ToolContentResult>;
}

export type ToolContentBlock =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image'; readonly data: string; readonly mimeType: string };

/** What a tool gives back to a tool loop or to the agent SDK's tool server. */
export interface ToolContentResult {
  /** The first block is always text. Image data is base64. */
  readonly content: readonly ToolContentBlock[];
  /** Absent counts as success. */
  readonly isError?: boolean;
  /** Coarse and free of content: it goes into telemetry. */
  readonly errorCode?: string;
  /** How many hits the tool reported. */
  readonly resultCount?: number;
}

/** All that a result says in words. */
export function resultText({ content }: ToolContentResult): string {
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('');
}

/** What one run hands to its tools; a runner fills the fields that its tools need. */
export interface RegistryDeps {
  /** The compact map of the codebase. */
  readonly compactRepoMap?: string;
  /** Folder of the handoff files. */
  readonly handoffsDir?: string;
  /** The work tools' clients, and where their credentials are read from. */
  readonly connectors?: ConnectorDeps;
}
