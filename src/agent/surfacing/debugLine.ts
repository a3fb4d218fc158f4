import { envSwitch } from '../../shared/env.ts';

/** Only for developers who have turned it on, because these lines quote the meeting. */
export function debugLine(line: string): void {
  if (envSwitch(process.env, 'KELVO_SURFACE_DEBUG')) console.log(`[live-surface] ${line}`);
}
