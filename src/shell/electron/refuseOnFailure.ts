import type { Session } from 'electron';

type CaptureHandler = Parameters<Session['setDisplayMediaRequestHandler']>[0];

/**
 * Returns a handler for pages that want to capture the screen. It refuses if the given one fails, for
 * example because there is no screen. Without an answer, the page would wait forever.
 */
export function refuseOnFailure(handler: CaptureHandler): CaptureHandler {
  return (
    handler &&
    ((request, answer) => {
      const answered = Promise.resolve(handler(request, answer) as unknown);
      answered.catch(() => answer(null));
    })
  );
}
