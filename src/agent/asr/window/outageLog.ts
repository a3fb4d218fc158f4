/**
 * Logs the failure of something that live transcription can do without, such as the model behind a
 * rejected key. It logs one line, not one per window; the next follows when the failure changes, or
 * when it comes back after a success.
 */
export interface OutageLog {
  /** The reason contains no keys and nothing that was said. */
  failed(reason: string): void;
  worked(): void;
}

export function createOutageLog(message: string): OutageLog {
  let lastLogged: string | undefined;
  return {
    failed(reason) {
      if (reason !== lastLogged) console.error(`[live-asr] ${message}: ${reason}`);
      lastLogged = reason;
    },
    worked() {
      lastLogged = undefined;
    },
  };
}
