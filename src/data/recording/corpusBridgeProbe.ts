import { BRIDGE_NAME } from '../../bridge/names.ts';
import { errorText } from '../../shared/errors.ts';

/**
 * Asks the page whether it has the recording operations. The page's process makes that decision
 * separately. If it disagrees with the main process, captures silently lose their recordings.
 */
export async function probeCorpusBridge(
  page: { executeJavaScript(code: string): Promise<unknown> },
  {
    expected,
    log = console.log,
    error = console.error,
  }: { expected: boolean; log?: (line: string) => void; error?: (line: string) => void },
): Promise<'EXPOSED' | 'ABSENT' | 'UNKNOWN'> {
  const expectation = expected ? 'EXPOSED' : 'WITHHELD';
  let type: unknown;
  try {
    type = await page.executeJavaScript(`typeof window.${BRIDGE_NAME}?.corpus`);
  } catch (failure) {
    error(
      `[KELVO Desktop] ⛔ corpus bridge UNKNOWN — could not ask the renderer (main expects ${expectation}): ${errorText(failure)}`,
    );
    return 'UNKNOWN';
  }
  const state = type === 'object' ? 'EXPOSED' : 'ABSENT';
  log(`[KELVO Desktop] corpus bridge in renderer: ${state} (main expects ${expectation})`);
  if ((state === 'EXPOSED') !== expected) {
    error(
      `[KELVO Desktop] ⛔ corpus bridge DISAGREES with main: renderer ${state}, main expects ${expectation}. The renderer tee records only what the bridge exposes — a capture started now loses its raw A/V. Both processes resolve the build flavour independently (corpusRecordingPolicy).`,
    );
  }
  return state;
}
