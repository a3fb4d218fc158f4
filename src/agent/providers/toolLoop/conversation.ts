import type { ToolLoopUsage } from '../contracts.ts';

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
  readonly usage: ToolLoopUsage;
  /** The whole prompt as the provider counts it, cached part included. */
  readonly promptTokens: number;
}

/** What was said in one run, in the form of the provider's API. */
export interface Conversation<Turn extends ModelTurn> {
  /** Makes one request with all that was said so far. With `force` the model must call that tool. */
  ask(model: string, force?: string): Promise<Turn>;
  /** Adds the model's turn and what its calls brought, in the order of the calls. */
  addReplies(turn: Turn, replies: readonly string[]): void;
  /** Adds a turn without calls and the demand to deliver through the tool after all. */
  addDemand(turn: Turn, tool: string): void;
}
