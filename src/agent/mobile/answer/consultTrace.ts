import type { FinishedCall } from '../../../core/run/bindTools.ts';
import { resultText } from '../../../core/tools/toolTypes.ts';
import { isRecord, parseJson } from '../../../shared/input.ts';
import { maskSecrets } from '../../../shared/maskSecrets.ts';
import { cutText } from '../../../shared/text.ts';
import type { ConsultTraceStepV1 } from '../relay/protocol.ts';
import { isAnswerTool } from './toolset.ts';

const CONSULT_TRACE_MAX_STEPS = 25;
const CONSULT_TRACE_FIELD_CHARS = 300;

/** The engineer's open browser tabs never leave this machine. */
const TAB_LISTS = ['openTabs', 'tabs'];

/** Returns what was looked up for an answer, short enough to be stored with it at the relay. */
export function buildConsultTrace(calls: readonly FinishedCall[]): ConsultTraceStepV1[] {
  return calls
    .filter(({ tool }) => !isAnswerTool(tool))
    .slice(0, CONSULT_TRACE_MAX_STEPS)
    .map(({ tool, args, ok, errorCode, result }) => ({
      tool,
      args: headOf(withoutTabs(args)),
      ok,
      ...(errorCode && { errorCode }),
      ...(result?.resultCount !== undefined && { resultCount: result.resultCount }),
      resultHead: headOf(result ? textWithoutTabs(resultText(result)) : ''),
    }));
}

/**
 * Code may contain a key. Cutting the text first could leave part of one that no pattern recognises.
 */
function headOf(text: string): string {
  const head = cutText(text, 2 * CONSULT_TRACE_FIELD_CHARS);
  return cutText(maskSecrets(head), CONSULT_TRACE_FIELD_CHARS);
}

/** Applied before the text is cut, because a cut may come after the first tab's title. */
function withoutTabs(value: unknown): string {
  try {
    return JSON.stringify(value, (name, field: unknown) =>
      TAB_LISTS.includes(name) ? undefined : field,
    );
  } catch {
    return '';
  }
}

function textWithoutTabs(text: string): string {
  const value = TAB_LISTS.some((name) => text.includes(`"${name}"`)) ? parseJson(text) : undefined;
  return isRecord(value) || Array.isArray(value) ? withoutTabs(value) : text;
}
