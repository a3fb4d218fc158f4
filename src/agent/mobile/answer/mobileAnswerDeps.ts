import type { ConnectorDeps } from '../../../core/connectors/connectorDeps.ts';
import type { MeetingsDeps } from '../../../core/meetings/archive.ts';
import type { ContextNoteDeps } from '../../../core/meetings/contextNotes.ts';
import type { InteractionsDump } from '../../../core/run/interactionsDump.ts';
import type { Engine, ToolRun } from '../../../core/run/toolRun.ts';
import type { CalendarReader } from '../../../core/tools/calendarTool.ts';
import type { CodingSessionReader } from '../../../core/tools/codingSessionReader.ts';
import type { RepoServices } from '../../../core/tools/localRepoServices.ts';
import type { Env } from '../../../shared/env.ts';
import type { TelemetrySink } from '../../../shared/telemetry.ts';
import type { BrowseToolDeps } from '../../browse/browseTool.ts';
import type { AnswerHooks } from '../answerPort.ts';
import type { UserPromptInput } from '../prompts/userPrompt.ts';

/** What an answer is based on, as it is when the question arrives. */
export interface MobileAnswerDeps {
  readonly engine: Engine;
  readonly role: ToolRun['role'];
  readonly env: Env;
  readonly sources: AnswerSources;
  readonly browse?: BrowseToolDeps | undefined;
  /** The prepared context that the prompt starts from. */
  readonly warmed: Pick<
    UserPromptInput,
    | 'userName'
    | 'projectIdentity'
    | 'memoryHead'
    | 'repoManifest'
    | 'calendarSnapshot'
    | 'calendarSnapshotAt'
  >;
  readonly telemetry: TelemetrySink;
  readonly interactions: InteractionsDump;
  readonly hooks: AnswerHooks;
  /** "off" leaves out earlier questions and notes, to measure the difference that they make. */
  readonly consultMemory?: 'off' | undefined;
  /** Replaces the usual one, to try others. */
  readonly systemPrompt?: string | undefined;
  /** Full names of tools that aren't offered. */
  readonly withheldTools?: readonly string[] | undefined;
  /** The current time, as the model sees it. */
  readonly now?: (() => Date) | undefined;
  /** Defaults to ten minutes. */
  readonly timeLimitMs?: number | undefined;
}

/** Where the tools look things up. */
export interface AnswerSources {
  readonly calendar?: CalendarReader | undefined;
  readonly repoServices: RepoServices;
  readonly connectors: ConnectorDeps;
  readonly meetings: MeetingsDeps;
  readonly memory: ContextNoteDeps;
  readonly compactRepoMap?: string | undefined;
  /** Undefined until the coding agent has started. */
  readonly codingSessions?: CodingSessionReader | undefined;
}
