import { registerCorpusRecorderIpc } from '../../data/recording/channels.ts';
import type { CorpusRecorder } from '../../data/recording/corpusRecorder.ts';
import type { AppParts } from '../appParts.ts';

/** Returns undefined in a packaged build, and if recording is switched off. */
export function startCorpusRecorder({
  shell,
  router,
  capture,
}: AppParts): CorpusRecorder | undefined {
  const recorder = registerCorpusRecorderIpc(router, { mayUseScreen: capture.mayUseScreen });
  if (!recorder) return undefined;
  // If its window is closed in the middle of a meeting, the page can't end the recording.
  shell.app.on('before-quit', (event) => {
    if (!event?.defaultPrevented) recorder.stop().catch(() => undefined);
  });
  console.log(
    '[KELVO Desktop] Bake-off corpus recorder IPC registered (default ON; KELVO_BAKEOFF_RECORD=0 to disable)',
  );
  return recorder;
}
