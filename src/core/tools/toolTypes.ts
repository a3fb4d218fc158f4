import type { ZodObject } from 'zod';

import type { CardSourceEvidence, SurfacingCardPayload } from '../../data/memory/card.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import type { ConnectorDeps } from '../connectors/connectorDeps.ts';
import type { MeetingsDeps } from '../meetings/archive.ts';
import type { ContextNote, ContextNoteDeps } from '../meetings/contextNotes.ts';
import type { HandoffWriter } from '../meetings/handoffWriter.ts';
import type { CalendarReader } from './calendarTool.ts';
import type { CodingSessionReader } from './codingSessionReader.ts';
import type { MobileAnswer } from './deliveries/mobileAnswer.ts';
import type { RepoServices } from './localRepoServices.ts';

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

export function resultImages({ content }: ToolContentResult) {
  return content.filter((block) => block.type === 'image');
}

/** What one run hands to its tools; a runner fills the fields that its tools need. */
export interface RegistryDeps {
  readonly calendar?: CalendarReader | undefined;
  readonly repoServices?: RepoServices | undefined;
  /** The compact map of the codebase. */
  readonly compactRepoMap?: string | undefined;
  /** The work tools' clients, and where their credentials are read from. */
  readonly connectors?: ConnectorDeps | undefined;
  /** Folder of the handoff files. */
  readonly handoffsDir?: string | undefined;
  readonly handoffWriter?: HandoffWriter | undefined;
  readonly meetings?: MeetingsDeps | undefined;
  /** Where notes to the engineer's own memory go. */
  readonly memory?: ContextNoteDeps | undefined;
  /** Reads web pages in the engineer's browser, bound to the run that asks. */
  readonly browse?: ((args: UnknownRecord) => Promise<ToolResult>) | undefined;
  readonly codingSessions?: CodingSessionReader | undefined;
  /** By which a card's claims about its sources are judged; without it they all stay. */
  readonly cardEvidence?: CardSourceEvidence | undefined;

  // A run that delivers by a tool takes the product here, before the model is told that it arrived.
  readonly onCard?: ((card: SurfacingCardPayload) => void) | undefined;
  /** Takes the arguments as the model wrote them, and says whether they make a reply. */
  readonly onReply?: ((args: UnknownRecord) => boolean) | undefined;
  /** Five lists, in the order of the briefing's headings. */
  readonly onBriefing?: ((sections: readonly (readonly string[])[]) => void) | undefined;
  readonly onMobileAnswer?: ((answer: MobileAnswer) => void) | undefined;
  /** Told of each note that was kept. */
  readonly onContextNote?: ((note: ContextNote) => void) | undefined;
}
