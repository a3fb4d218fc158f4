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
  /** Comes at the end of the assembled prompt, unless it is blank. */
  readonly outputInstructions: string;
}

/**
 * What the back end can change without a release. Typed only as far as `isValidBundle` checks. The rest
 * is kept unchanged, including fields of newer versions.
 */
export interface ConfigBundle {
  /** Only compared for equality. */
  readonly version: string;
  readonly publishedAt?: unknown;
  readonly prompts: {
    readonly meetingAnalysis: PromptTemplate;
    readonly contextEnrichment: PromptTemplate;
    /** Texts by `SystemPromptKey`. A missing or blank one is replaced by the built-in text. */
    readonly systems?: unknown;
  };
  /** Never used, because models come from signed overrides. */
  readonly models?: unknown;
  readonly signedOverrides?: unknown;
}

/**
 * Each request for the next bundle has this one's version in its address. A version that can't be part
 * of an address would stop all updates, even after a restart.
 */
function isVersion(value: unknown): value is string {
  return (
    typeof value === 'string' && value.length <= 200 && !/[\p{Cc}\p{Cs}\p{Zl}\p{Zp}]/u.test(value)
  );
}

/** Returns whether a fetched or cached value can be used as a bundle. */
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
