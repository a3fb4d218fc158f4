/**
 * Something that live transcription goes on without, such as the model behind a rejected key. One
 * line tells of it, not one for each window: the next comes when the failure is another one or when
 * it had worked in between.
 */
export interface OutageLog {
  /** The reason says nothing of keys or of what was said. */
  failed(reason: string): void;
  worked(): void;
}

export function createOutageLog(message: string): OutageLog {
  let told: string | undefined;
  return {
    failed(reason) {
      if (reason !== told) console.error(`[live-asr] ${message}: ${reason}`);
      told = reason;
    },
    worked() {
      told = undefined;
    },
  };
}
