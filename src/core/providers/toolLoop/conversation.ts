import type { ToolLoopUsage } from '../../../models/pricing.ts';
import type { ToolContentResult } from '../../tools/toolTypes.ts';

/** A tool that the model wants to be run. */
export interface RequestedCall {
  /** As the model wrote it: there may be no such tool. */
  readonly name: string;
  readonly args: Record<string, unknown>;
}

/** What a model answered to one request. */
export interface ModelTurn {
  /** In the order in which the model made them. */
  readonly calls: readonly RequestedCall[];
  /** Its prose; empty when there was none. */
  readonly text: string;
  /** Its prose as whoever watches the run gets it, piece by piece. */
  readonly said: readonly string[];
  /** Why it isn't whole, in the vendor's word. */
  readonly brokeOff?: string | undefined;
  readonly usage: ToolLoopUsage;
}

/** A run's last request. */
export interface LastAsk {
  /** The model must call this tool; without one it may call none. */
  readonly force?: string | undefined;
  /** The run has used up its turns: there is nobody left to look anything up for. */
  readonly atLimit: boolean;
}

/** What was said in one run, in the form of the provider's API. */
export interface Conversation<Turn extends ModelTurn> {
  /** Makes one request with all that was said so far. */
  ask(model: string, last?: LastAsk): Promise<Turn>;
  /** Adds the model's turn and what its calls brought, in the order of the calls. */
  addReplies(turn: Turn, replies: readonly ToolContentResult[]): void;
  /** Adds a turn without calls and the demand to deliver through the tool after all. */
  addDemand(turn: Turn, tool: string): void;
}
