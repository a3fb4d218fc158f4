import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { appendLine } from '../../shared/appendLine.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { createQueue } from '../../shared/queue.ts';
import { persistFramesEnabled } from '../../trust/recordingSwitches.ts';
import { capturedFramesDir } from './corpusRoot.ts';

/** "detect": came with a window of audio. "gather": read from the screen for a card. */
type SavedFrameSource = 'detect' | 'gather';

/** Stores the frames that models saw as image files to browse, in one folder per meeting. */
export interface FrameStore {
  readonly enabled: boolean;
  readonly root: string;
  /** From now on, frames belong to this meeting. An empty id changes nothing. */
  setMeeting(id: MeetingId | undefined): void;
  /** Callers don't wait, and ignore failures, because a capture must never be affected. */
  persist(source: SavedFrameSource, base64: string | undefined, tsMs?: number): Promise<void>;
}

export function createFrameStore(options: {
  readonly root: string;
  readonly enabled: boolean;
  readonly now?: () => number;
}): FrameStore {
  const { root, enabled, now = Date.now } = options;
  let meeting = 'unknown';
  const inOrder = createQueue();
  return {
    enabled,
    root,
    setMeeting(id) {
      if (id) meeting = id.replace(/[^A-Za-z0-9_-]/g, '_');
    },
    async persist(source, base64, tsMs = now()) {
      if (!enabled || !base64) return;
      const meetingId = meeting;
      const folder = join(root, meetingId);
      const file = `${source}-${tsMs}.jpg`;
      await inOrder(async () => {
        await mkdir(folder, { recursive: true, mode: 0o700 });
        await writeFile(join(folder, file), base64, { encoding: 'base64', mode: 0o600 });
        const line = JSON.stringify({ meetingId, source, tsMs, file });
        await appendLine(join(folder, 'index.jsonl'), `${line}\n`);
      });
    },
  };
}

/** Reads its switch when it is loaded. By then, a packaged build has switched it off. */
export const frameStore = createFrameStore({
  root: capturedFramesDir(),
  enabled: persistFramesEnabled(),
});
