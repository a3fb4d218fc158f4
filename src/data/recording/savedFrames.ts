import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { appendLine } from '../../shared/appendLine.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { persistFramesEnabled } from '../../trust/recordingSwitches.ts';
import { capturedFramesDir } from './corpusRoot.ts';

/** "detect": came with a window of audio. "gather": read from the screen for a card. */
export type SavedFrameSource = 'detect' | 'gather';

/** Keeps the frames that models saw as pictures to browse, a folder for each meeting. */
export interface FrameStore {
  readonly enabled: boolean;
  readonly root: string;
  /** Frames from now on belong to this meeting; an empty id changes nothing. */
  setMeeting(id: MeetingId | undefined): void;
  /** Callers don't wait, and drop a failure: a capture never suffers from it. */
  persist(source: SavedFrameSource, base64: string | undefined, tsMs?: number): Promise<void>;
}

export function createFrameStore(options: {
  readonly root: string;
  readonly enabled: boolean;
  readonly now?: () => number;
}): FrameStore {
  const { root, enabled, now = Date.now } = options;
  let meeting = 'unknown';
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
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await writeFile(join(folder, file), base64, { encoding: 'base64', mode: 0o600 });
      const line = JSON.stringify({ meetingId, source, tsMs, file });
      await appendLine(join(folder, 'index.jsonl'), `${line}\n`);
    },
  };
}

/** Reads its switch as it loads: by then a packaged build has switched it off. */
export const frameStore = createFrameStore({
  root: capturedFramesDir(),
  enabled: persistFramesEnabled(),
});
