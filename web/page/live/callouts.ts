import type { Capture } from '../capture/capture.ts';
import { wavBase64 } from '../capture/wav.ts';
import type { Session } from '../session.ts';
import type { Meeting } from '../transcripts.ts';

/** How often the newest audio is checked for a question to the engineer. */
const EVERY_MS = 8000;
const SECONDS = 10;

/** Closes the current window of audio early if somebody has just asked the engineer something. */
export function askForCallouts(
  { bridge, account }: Session,
  capture: Pick<Capture, 'cut' | 'recent' | 'isRoom'>,
  meeting: Meeting,
  signal: AbortSignal,
): void {
  let asking = false;
  let mayListen = true;
  const ask = async (): Promise<void> => {
    const recent = capture.recent(SECONDS);
    if (asking || recent.length === 0) return;
    asking = true;
    try {
      const requestId = crypto.randomUUID();
      // Without audio, this only asks whether the engineer has chosen another provider since.
      const audio = mayListen ? wavBase64(recent, capture.isRoom) : '';
      const reply = await bridge.liveAsr.calloutProbe(requestId, audio, account.name, meeting.id);
      const { calledOut } = reply;
      mayListen = reply.mayListen ?? true;
      // If the window has ended in the meantime, the question is already on its way.
      const isSameWindow = capture.recent(SECONDS).length >= recent.length;
      if (calledOut && isSameWindow && !signal.aborted) capture.cut();
    } catch {
      // The question still arrives with the normal end of the window, only later.
    } finally {
      asking = false;
    }
  };
  const timer = setInterval(() => void ask(), EVERY_MS);
  signal.addEventListener('abort', () => clearInterval(timer));
}
