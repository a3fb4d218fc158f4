import type { ToolLoopUsage } from '../../../models/pricing.ts';
import type { ToolContentResult } from '../../tools/toolTypes.ts';

/** A tool call that the model has requested. */
export interface RequestedCall {
  /** As written by the model, so such a tool may not exist. */
  readonly name: string;
  readonly args: Record<string, unknown>;
}

/** A model's answer to one request. */
export interface ModelTurn {
  /** In the order in which the model made them. */
  readonly calls: readonly RequestedCall[];
  /** Its text, or an empty string. */
  readonly text: string;
  /** Its text in pieces, as observers of the run receive it. */
  readonly textParts: readonly string[];
  /** Why it is incomplete, in the vendor's words. */
  readonly interruption?: string | undefined;
  readonly usage: ToolLoopUsage;
}

/** A run's last request. */
export interface LastRequest {
  /** The model must call this tool. If undefined, it can't call any. */
  readonly force?: string | undefined;
  /** The run has used all its turns, so looking anything up would be pointless. */
  readonly atLimit: boolean;
}

/** The conversation of one run, in the form that the provider's API uses. */
export interface Conversation<Turn extends ModelTurn> {
  /** Makes one request with the conversation so far. */
  ask(model: string, last?: LastRequest): Promise<Turn>;
  /** Adds the model's turn and the results of its calls, in the order of the calls. */
  addReplies(turn: Turn, replies: readonly ToolContentResult[]): void;
  /** Adds a turn without calls, followed by the demand to deliver through the tool. */
  addDemand(turn: Turn, tool: string): void;
}
