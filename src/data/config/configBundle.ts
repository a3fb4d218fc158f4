import { asRecord, isRecord } from '../../shared/input.ts';

/** The agent surfaces whose system prompt a bundle can replace. */
export type SystemPromptKey =
  | 'chat'
  | 'surfacingDetect'
  | 'surfacingGather'
  | 'briefing'
  | 'cardChat';

export interface PromptTemplate {
  readonly system: string;
  /** Ends the assembled prompt when it isn't blank. */
  readonly outputInstructions: string;
}

/**
 * What the back end can change without a release. Typed as far as `isValidBundle` looks: the rest is
 * kept as it came, fields of newer versions included.
 */
export interface ConfigBundle {
  /** Compared for equality only. */
  readonly version: string;
  readonly publishedAt?: unknown;
  readonly prompts: {
    readonly meetingAnalysis: PromptTemplate;
    readonly contextEnrichment: PromptTemplate;
    /** Texts by `SystemPromptKey`; whatever is missing or blank is the built-in text. */
    readonly systems?: unknown;
  };
  /** Never takes effect: models come from signed overrides. */
  readonly models?: unknown;
  readonly signedOverrides?: unknown;
}

/**
 * Each request for the next bundle carries the version of this one in its address. One that can't go
 * there would end all updates, across restarts.
 */
function isVersion(value: unknown): value is string {
  return (
    typeof value === 'string' && value.length <= 200 && !/[\p{Cc}\p{Cs}\p{Zl}\p{Zp}]/u.test(value)
  );
}

/** Whether a fetched or cached value can be used as a bundle. */
export function isValidBundle(value: unknown): value is ConfigBundle {
  const { version, prompts, models } = asRecord(value);
  if (!isVersion(version) || (models !== undefined && !isRecord(models))) return false;
  const { meetingAnalysis, contextEnrichment } = asRecord(prompts);
  return isTemplate(meetingAnalysis) && isTemplate(contextEnrichment);
}

function isTemplate(value: unknown): value is PromptTemplate {
  const { system, outputInstructions } = asRecord(value);
  return typeof system === 'string' && typeof outputInstructions === 'string';
}
