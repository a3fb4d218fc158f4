import { callingPage } from '../../bridge/callingPage.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { lastChangeOfHandoff } from '../../core/meetings/handoffs.ts';
import { resolveEngine } from '../../core/run/engine.ts';
import { shortToolName } from '../../core/tools/toolTypes.ts';
import { errorText } from '../../shared/errors.ts';
import { asRecord, recordsOf, textField, userIdOf } from '../../shared/input.ts';
import { failureClassOf } from '../../shared/llmErrors.ts';
import { createApprovals } from './approvals.ts';
import { flattenHistory } from './history.ts';
import type { PermissionDecision, PermissionRequest } from './permissionRequest.ts';
import { NoKey, runAgent } from './runAgent.ts';

/** Handles chat turns. Any number may run at once, and the page can't stop them. */
export function registerChatIpc(router: MessageRouter, context: AgentContext): void {
  const approvals = createApprovals();
  router.on('agent:permission-response', (_event, reply) => approvals.answer(reply));
  router.handle('agent:run', async (event, request) => {
    const page = callingPage(event);
    // A run that breaks off while it waits must not write after all.
    const run = new AbortController();
    const asker = { ...page, gone: AbortSignal.any([page.gone, run.signal]) };
    const requestId = textField(request, 'requestId') ?? '';
    const engine = resolveEngine('chat', context);
    try {
      const text = await runAgent(context, engine, {
        prompt: promptOf(request),
        userId: userIdOf(request),
        requestPermission(tool, input) {
          const ask = (question: Question): Promise<PermissionDecision> =>
            approvals.ask(asker, { requestId, tool, ...question });
          return shortToolName(tool) === 'write_handoff'
            ? askToWrite(ask, context, { input })
            : ask({ input });
        },
        onChunk: (chunk) => page.push('agent:chunk', { requestId, chunk }),
      });
      return { ok: true, text };
    } catch (error) {
      const errorClass = error instanceof NoKey ? 'NO_KEY' : failureClassOf(error);
      return { ok: false, error: errorText(error), errorClass, provider: engine.provider };
    } finally {
      run.abort();
    }
  });
}

type Question = Pick<PermissionRequest, 'input' | 'oldFileChangedAt' | 'isAskedAgain'>;

/**
 * Asks whether to write a file. If somebody has changed that file by the time of a yes, asks again: the
 * engineer only agreed to lose what it contained before.
 */
async function askToWrite(
  ask: (question: Question) => Promise<PermissionDecision>,
  context: AgentContext,
  question: Question,
): Promise<PermissionDecision> {
  const oldFileChangedAt = await lastChangeOfHandoff(question.input, context);
  const decision = await ask({ ...question, oldFileChangedAt });
  if (decision.verdict === 'decline') return decision;
  const { updatedInput: input = question.input } = decision;
  const changedAt = await lastChangeOfHandoff(input, context);
  return changedAt === undefined || changedAt === oldFileChangedAt
    ? { ...decision, updatedInput: input }
    : askToWrite(ask, context, { input, isAskedAgain: true });
}

/** Returns the conversation, or only the question for a page that sends no conversation. */
function promptOf(request: unknown): string {
  const messages = recordsOf(asRecord(request)['messages']);
  if (messages.length === 0) return textField(request, 'prompt') ?? '';
  return flattenHistory(
    messages.map((message) => ({
      role: message['role'] === 'user' ? 'user' : 'assistant',
      text: textField(message, 'text') ?? '',
    })),
  );
}
