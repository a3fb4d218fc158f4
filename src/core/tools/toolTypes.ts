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

/** The prefix of a tool's short name in all of the program's name lists, gates and traces. */
export const TOOL_NAME_PREFIX = 'mcp__kelvo__';

/** Returns the name under which a model sees the tool, without the prefix. */
export function shortToolName(name: string): string {
  return name.startsWith(TOOL_NAME_PREFIX) ? name.slice(TOOL_NAME_PREFIX.length) : name;
}

/** A tool that agent runs may call, in a form that every model provider's adapter can read. */
export interface KelvoTool {
  /** The full name, including the prefix. A run's own copy may have the short one. */
  readonly name: string;
  /** What the model reads. Every model request includes it, so it has at most 700 characters. */
  readonly description: string;
  readonly inputSchema: ZodObject;
  /** Whether a call must pass the run's approval gate before `execute` runs. */
  readonly gated: boolean;
  /** Keeps no state between calls. Everything that a run provides is in `deps`. */
  execute(args: UnknownRecord, deps?: RegistryDeps): Promise<ToolContentResult>;
}

export type ToolContentBlock =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image'; readonly data: string; readonly mimeType: string };

/** What a tool returns to a tool loop or to the agent SDK's tool server. */
export interface ToolContentResult {
  /** The first block is always text. Image data is base64. */
  readonly content: readonly ToolContentBlock[];
  /** If missing, the call succeeded. */
  readonly isError?: boolean;
  /** General and free of content, because telemetry includes it. */
  readonly errorCode?: string;
  /** How many results the tool reported. */
  readonly resultCount?: number;
}

/** Returns all text in a result. */
export function resultText({ content }: ToolContentResult): string {
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('');
}

export function resultImages({ content }: ToolContentResult) {
  return content.filter((block) => block.type === 'image');
}

/** What a run passes to its tools. A runner sets the fields that its tools need. */
export interface RegistryDeps {
  readonly calendar?: CalendarReader | undefined;
  readonly repoServices?: RepoServices | undefined;
  /** The compact map of the codebase. */
  readonly compactRepoMap?: string | undefined;
  /** The clients of the work tools, and where their credentials are read. */
  readonly connectors?: ConnectorDeps | undefined;
  /** The folder for handoff files. */
  readonly handoffsDir?: string | undefined;
  readonly handoffWriter?: HandoffWriter | undefined;
  readonly meetings?: MeetingsDeps | undefined;
  /** Where notes for the engineer's own memory are stored. */
  readonly memory?: ContextNoteDeps | undefined;
  /** Reads web pages in the engineer's browser, on behalf of the run. */
  readonly browse?: ((args: UnknownRecord) => Promise<ToolResult>) | undefined;
  readonly codingSessions?: CodingSessionReader | undefined;
  /** Used to check a card's claims about its sources. Without it, all of them stay. */
  readonly cardEvidence?: CardSourceEvidence | undefined;

  // A run that delivers through a tool receives the product here, before the model gets the
  // confirmation.
  readonly onCard?: ((card: SurfacingCardPayload) => void) | undefined;
  /** Takes the arguments as the model wrote them, and returns whether they make a valid reply. */
  readonly onReply?: ((args: UnknownRecord) => boolean) | undefined;
  /** Five lists, in the order of the briefing's headings. */
  readonly onBriefing?: ((sections: readonly (readonly string[])[]) => void) | undefined;
  readonly onMobileAnswer?: ((answer: MobileAnswer) => void) | undefined;
  /** Called with each note that was stored. */
  readonly onContextNote?: ((note: ContextNote) => void) | undefined;
}
