import { registerCorpusRecorderIpc } from '../../data/recording/channels.ts';
import type { CorpusRecorder } from '../../data/recording/corpusRecorder.ts';
import type { AppParts } from '../appParts.ts';

/** None in a packaged build, nor where it is switched off. */
export function startCorpusRecorder({ shell, router }: AppParts): CorpusRecorder | undefined {
  const recorder = registerCorpusRecorderIpc(router);
  if (!recorder) return undefined;
  // A window that is closed in the middle of a meeting can't end its recording.
  shell.app.on('before-quit', () => void recorder.stop().catch(() => undefined));
  console.log(
    '[KELVO Desktop] Bake-off corpus recorder IPC registered (default ON; KELVO_BAKEOFF_RECORD=0 to disable)',
  );
  return recorder;
}
