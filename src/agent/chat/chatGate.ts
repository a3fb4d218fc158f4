/*
 * Decides for each tool call of a chat whether it may run. The name is first brought to its full
 * form and looked up in two sets: names in the first pass at once, names in the second go to the
 * engineer through `requestPermission`, and all others are refused. Whatever the outcome, it is
 * recorded in telemetry before the caller gets the verdict.
 */
import type { GateFn, GateVerdict } from '../../core/providers/contracts.ts';
import { REGISTRY_TOOL_NAMES_BY_GROUP } from '../../core/tools/registry.ts';
import { shortToolName, TOOL_NAME_PREFIX } from '../../core/tools/toolTypes.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import type { TelemetryEvent, TelemetrySink } from '../../shared/telemetry.ts';
import { ALLOWED_TOOLS } from './chatTools.ts';
import type { PermissionDecision } from './permissionRequest.ts';

const AUTO_APPROVE: ReadonlySet<string> = new Set(ALLOWED_TOOLS);
const REQUIRES_APPROVAL: ReadonlySet<string> = new Set(REGISTRY_TOOL_NAMES_BY_GROUP.handoff);

/** Asks the engineer about one call. */
export type RequestPermission = (tool: string, input: UnknownRecord) => Promise<PermissionDecision>;

/** The approval gate of a chat turn: reading is always allowed, writing is the engineer's decision. */
export function createChatGate({
  runId,
  requestPermission,
  telemetry,
}: {
  readonly runId: string;
  readonly requestPermission: RequestPermission;
  readonly telemetry: TelemetrySink;
}): GateFn {
  return async function canUseTool(tool, input) {
    // Every path ends here. The event is awaited first, so the tool can't start before its
    // decision has been emitted. `tool` is recorded as it was passed in, with or without the
    // prefix.
    const conclude = async (
      decision: TelemetryEvent<'permission'>['decision'],
      verdict: GateVerdict,
    ): Promise<GateVerdict> => {
      await telemetry.emit({ kind: 'permission', runId, tool, decision });
      return verdict;
    };
    // Providers pass either form: `update` and `mcp__kelvo__update` both become the second, which
    // is the form that the sets hold.
    const name = TOOL_NAME_PREFIX + shortToolName(tool);
    if (AUTO_APPROVE.has(name)) {
      return conclude('auto_allow', { behavior: 'allow', updatedInput: input });
    }
    // The engineer isn't even asked about a tool outside both sets, so no approval can let it
    // through.
    if (!REQUIRES_APPROVAL.has(name)) {
      const message = `Tool ${tool} is not permitted in this build.`;
      return conclude('deny', { behavior: 'deny', message });
    }
    // If the question can't be completed, the rejection becomes a decline: the model gets a
    // refusal that it can react to, and the run goes on.
    const decision = await requestPermission(tool, input).catch(() => INTERRUPTED);
    if (decision.verdict === 'decline') {
      // `||` also replaces an empty message, so the model is always told something.
      const message = decision.message || 'You declined this action.';
      return conclude('deny', { behavior: 'deny', message });
    }
    // An approval without an input falls back to the model's.
    const { verdict, updatedInput = input } = decision;
    const isEdited = verdict === 'edit';
    return conclude(isEdited ? 'edit' : 'allow', { behavior: 'allow', updatedInput });
  };
}

const INTERRUPTED: PermissionDecision = {
  verdict: 'decline',
  message: 'The approval prompt was interrupted.',
};
