import type { CallingPage } from '../../bridge/callingPage.ts';
import { asRecord, textField } from '../../shared/input.ts';
import type { PermissionDecision, PermissionRequest } from './permissionRequest.ts';

/** Questions for the engineer that runs are waiting for. */
interface Approvals {
  /** Waits as long as necessary, or until the document that shows the question is gone. */
  ask(
    page: CallingPage,
    question: Omit<PermissionRequest, 'permissionId'>,
  ): Promise<PermissionDecision>;
  /** Handles the page's reply. If nothing is waiting for it, does nothing. */
  answer(reply: unknown): void;
}

const WINDOW_CLOSED: PermissionDecision = { verdict: 'decline', message: 'The window was closed.' };

export function createApprovals(): Approvals {
  const waiting = new Map<string, (decision: PermissionDecision) => void>();
  let asked = 0;
  return {
    ask({ gone, push }, question) {
      asked += 1;
      const permissionId = `${question.requestId}:perm:${asked}`;
      return new Promise((resolve) => {
        const settle = (decision: PermissionDecision): void => {
          waiting.delete(permissionId);
          gone.removeEventListener('abort', decline);
          resolve(decision);
        };
        const decline = (): void => settle(WINDOW_CLOSED);
        if (gone.aborted) {
          decline();
          return;
        }
        waiting.set(permissionId, settle);
        gone.addEventListener('abort', decline);
        push('agent:permission-request', { ...question, permissionId });
      });
    },
    answer(reply) {
      waiting.get(textField(reply, 'permissionId') ?? '')?.(toDecision(reply));
    },
  };
}

/** Anything that isn't clearly a yes is a no. */
function toDecision(reply: unknown): PermissionDecision {
  const { verdict, updatedInput } = asRecord(reply);
  if (verdict === 'edit') return { verdict, updatedInput: asRecord(updatedInput) };
  if (verdict !== 'approve') return { verdict: 'decline', message: textField(reply, 'message') };
  return { verdict, updatedInput: updatedInput === undefined ? undefined : asRecord(updatedInput) };
}
