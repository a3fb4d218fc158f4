import { envSwitch } from '../../shared/env.ts';

/** For a developer who has asked for it: these lines quote the meeting. */
export function debugLine(line: string): void {
  if (envSwitch(process.env, 'KELVO_SURFACE_DEBUG')) console.log(`[live-surface] ${line}`);
}
