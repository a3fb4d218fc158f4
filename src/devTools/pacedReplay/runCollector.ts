/*
 * Turns what a sink reports into the files of one run. The sink gets only `emit`, whose functions
 * append each event as a line to events.ndjson and update the cards, counts, cost and fatal error
 * held in memory. The replay checks `fatalError` between moments and calls `finalize` once the
 * sink has stopped, which writes cards.json and summary.json for scoring to read.
 */
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';

import { estimateCostUsd } from '../../models/pricing.ts';
import { roundTo } from '../../shared/figures.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import type { CardLatency, RunCard, RunScore } from './scoreCards.ts';
import type { BakeoffTelemetryEmit } from './sink/bakeoffSink.ts';

export interface RunSummary {
  readonly approach: string;
  readonly meetingId: MeetingId;
  readonly runId: string;
  /**
   * Real time since the collector was created, so it shrinks when a replay is sped up.
   */
  readonly wallMs: number;
  readonly costUsd: number;
  readonly cardCount: number;
  readonly sessionEventCounts: Readonly<Record<string, number>>;
  /** Empty until the run has been scored. */
  readonly latencies: readonly CardLatency[];
  /**
   * Added to the file by scoreRunDir, so a summary from the collector lacks it.
   */
  readonly score?: RunScore;
}

interface CollectorOptions {
  readonly approach: string;
  readonly meetingId: MeetingId;
  readonly runId: string;
  /** The run's own folder is created in here. */
  readonly runsDir: string;
  /**
   * Selects the price list for the models' tokens. Defaults to "google".
   */
  readonly provider?: string;
  readonly now?: () => number;
}

/**
 * Records everything that a sink reports in one run. Each event is on disk immediately, since it has
 * been paid for.
 */
export class BakeoffCollector {
  /**
   * Known from the start, but the folder doesn't exist before the first write.
   */
  readonly runDir: string;
  readonly emit: BakeoffTelemetryEmit;
  /** Why the sink can't continue. Undefined while it can. */
  fatalError: string | undefined;
  readonly #options: CollectorOptions;
  readonly #now: () => number;
  readonly #startedAt: number;
  /**
   * In the order of delivery. A card's position here is the cardIndex that scoring reports.
   */
  readonly #cards: RunCard[] = [];
  readonly #eventCounts = new Map<string, number>();
  /**
   * The unrounded sum. Rounding happens on reading, so that small amounts don't add up to an
   * error.
   */
  #costUsd = 0;

  constructor(options: CollectorOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#startedAt = this.#now();
    this.runDir = join(options.runsDir, `${options.approach}-${options.runId}`);
    this.emit = this.#port(options.provider ?? 'google');
  }

  get costUsd(): number {
    return roundTo(this.#costUsd, 6);
  }

  summarize(): RunSummary {
    const { approach, meetingId, runId } = this.#options;
    return {
      approach,
      meetingId,
      runId,
      wallMs: this.#now() - this.#startedAt,
      costUsd: this.costUsd,
      cardCount: this.#cards.length,
      sessionEventCounts: Object.fromEntries(this.#eventCounts),
      latencies: [],
    };
  }

  /** Writes the final files. Without them the run counts as unfinished. */
  async finalize(): Promise<RunSummary> {
    const summary = this.summarize();
    // Writes nothing, but makes sure that the folder and events.ndjson exist even if the sink
    // reported no event.
    this.#write('');
    await writeJsonFile(join(this.runDir, 'cards.json'), this.#cards);
    await writeJsonFile(join(this.runDir, 'summary.json'), summary);
    return summary;
  }

  #port(provider: string): BakeoffTelemetryEmit {
    const note = (event: object): void => this.#write(`${JSON.stringify(event)}\n`);
    return {
      card: (card, tsMs) => {
        this.#cards.push({ tsMs, card });
        note({ kind: 'card', tsMs, card });
      },
      transcript: (text, tsMs, channel) => note({ kind: 'transcript', tsMs, text, channel }),
      usage: (usage) => {
        const { model, inputTokens, outputTokens } = usage;
        const { cacheReadInputTokens, cacheCreationInputTokens } = usage;
        const costUsd = estimateCostUsd(provider, model, usage);
        // A call of a model without a price adds nothing, so the total covers only priced calls.
        this.#costUsd += costUsd ?? 0;
        note({
          kind: 'usage',
          model,
          inputTokens,
          outputTokens,
          cacheReadInputTokens,
          cacheCreationInputTokens,
          // Undefined, and so missing from the line, for a model without a price.
          costUsd,
        });
      },
      sessionEvent: ({ tsMs, type, meta }) => {
        this.#eventCounts.set(type, (this.#eventCounts.get(type) ?? 0) + 1);
        if (type === 'error' && meta?.['fatal'] === true) {
          const { message } = meta;
          // The first reason is kept, since later errors are often just consequences of it.
          this.fatalError ??= typeof message === 'string' ? message : 'the session ended';
        }
        note({ kind: 'session_event', tsMs, type, meta });
      },
    };
  }

  #write(line: string): void {
    mkdirSync(this.runDir, { recursive: true, mode: 0o700 });
    // Synchronous, so the lines keep the order of the events and a crash right afterwards loses
    // none of them.
    appendFileSync(join(this.runDir, 'events.ndjson'), line);
  }
}
