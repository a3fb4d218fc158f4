import type { CardChatErrorCode } from '../../../src/agent/cards/cardChat.ts';
import type { SurfacingErrorCode } from '../../../src/agent/surfacing/surfacingEvents.ts';
import { keyServiceForProvider, type ProviderId } from '../../../src/models/providerIds.ts';
import type { LlmErrorCode } from '../../../src/shared/llmErrors.ts';
import { call } from './bridge.ts';
import { chosenModels } from './chosenModels.ts';
import type { Session } from './session.ts';

export interface Problem {
  readonly text: string;
  /** It is mended there; anything else may go better the next time. */
  readonly isInSettings: boolean;
}

type ErrorCode = SurfacingErrorCode | CardChatErrorCode | LlmErrorCode;

const MODELS = {
  google: 'Google',
  openai: 'OpenAI',
  anthropic: 'Anthropic',
  local: 'The local model',
} as const;

/** What failed is shown as busy until its reason is known. */
const TRY_MS = 5000;

export const NO_SERVER = 'The local model server doesn’t answer. Is it running?';

interface Words {
  readonly say: (model: string) => string;
  readonly isInSettings: boolean;
}
const mend = (say: Words['say']): Words => ({ say, isInSettings: true });
const retry = (say: Words['say']): Words => ({ say, isInSettings: false });

/** Each failure in the engineer's words; none where it says no more than that there was one. */
const WORDS: Readonly<Record<ErrorCode, Words | undefined>> = {
  NO_KEY: mend((model) => `Kelvo has no key for ${model} yet.`),
  AUTH: mend((model) => `${model} refused your key.`),
  CREDITS: mend((model) => `Your ${model} account has no credit left.`),
  MODEL: mend((model) => `${model} doesn’t know the model that was asked.`),
  RATE_LIMIT: retry((model) => `${model} gets too many requests just now.`),
  OVERLOADED: retry((model) => `${model} is overloaded just now.`),
  TIMEOUT: retry((model) => `${model} didn’t answer in time.`),
  NETWORK: retry((model) => `${model} can’t be reached. Is the network there?`),
  ERROR: undefined,
  DETECT_THREW: undefined,
  QUERY_THREW: undefined,
  SDK_LOAD_FAILED: undefined,
  BAD_REQUEST: undefined,
  EMIT_MISSING: undefined,
};

/** Failures that are mended by waiting, not by the engineer. */
export const PASSING: readonly unknown[] = Object.entries(WORDS).flatMap(([code, words]) =>
  words?.isInSettings === false ? code : [],
);

/** Why a run came to no answer, in the engineer's words. */
export async function problemOf(session: Session, code: ErrorCode | undefined): Promise<Problem> {
  const { provider } = await chosenModels(session);
  const known = inWords(provider, code);
  if (known) return known;
  const unknown = { text: `${MODELS[provider]} gave no answer.`, isInSettings: false };
  const tooLate = new Promise<undefined>((resolve) => setTimeout(resolve, TRY_MS));
  const found = modelTrouble(session).catch(() => undefined);
  return (await Promise.race([found, tooLate])) ?? unknown;
}

/**
 * What is wrong with the model that answers; nothing as far as one can tell. Many a run only says that
 * it failed, so the model is asked something small.
 */
export async function modelTrouble(session: Session): Promise<Problem | undefined> {
  const { bridge } = session;
  const { provider } = await chosenModels(session);
  const slot = keyServiceForProvider(provider);
  if (slot === undefined) {
    const { ok } = await bridge.inferenceMode.health();
    return ok ? undefined : inWords(provider, 'NETWORK');
  }
  const { services } = await call(bridge.keys.status());
  if (!services.some((service) => service === slot)) return inWords(provider, 'NO_KEY');
  const reply = await bridge.keys.validate(provider);
  if (reply.ok) return undefined;
  return { text: reply.error, isInSettings: !PASSING.includes(reply.errorClass) };
}

/** Whether no answer came over the network, by the words of the failure. */
export function isUnreachable(reason: string): boolean {
  return /connection|fetch failed|network/i.test(reason);
}

function inWords(provider: ProviderId, code: ErrorCode | undefined): Problem | undefined {
  if (provider === 'local' && code === 'NETWORK') return { text: NO_SERVER, isInSettings: true };
  const words = code && WORDS[code];
  return words && { text: words.say(MODELS[provider]), isInSettings: words.isInSettings };
}
