import { callingPage } from '../../bridge/callingPage.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { lastChangeOfHandoff } from '../../core/meetings/handoffs.ts';
import { shortToolName } from '../../core/tools/toolTypes.ts';
import { errorText } from '../../shared/errors.ts';
import { asRecord, recordsOf, textField, userIdOf } from '../../shared/input.ts';
import { failureClassOf } from '../../shared/llmErrors.ts';
import { createApprovals } from './approvals.ts';
import { flattenHistory } from './history.ts';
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
    try {
      const text = await runAgent(context, {
        prompt: promptOf(request),
        userId: userIdOf(request),
        async requestPermission(tool, input) {
          const isNewText = shortToolName(tool) === 'write_handoff';
          const oldFileChangedAt = isNewText
            ? await lastChangeOfHandoff(input, context)
            : undefined;
          return approvals.ask(asker, { requestId, tool, input, oldFileChangedAt });
        },
        onChunk: (chunk) => page.push('agent:chunk', { requestId, chunk }),
      });
      return { ok: true, text };
    } catch (error) {
      const errorClass = error instanceof NoKey ? 'NO_KEY' : failureClassOf(error);
      return { ok: false, error: errorText(error), errorClass };
    } finally {
      run.abort();
    }
  });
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
