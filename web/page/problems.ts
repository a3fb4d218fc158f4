import { keyServiceForProvider, type ProviderId } from '../../src/models/providerIds.ts';
import type { FailureClass } from '../../src/shared/llmErrors.ts';
import { reasonOf } from '../../src/ui/messages.ts';
import { call, Refused } from './bridge.ts';
import { chosenModels } from './chosenModels.ts';
import type { Session } from './session.ts';

export interface Problem {
  readonly text: string;
  /** It can be fixed in the settings. Anything else may work on the next attempt. */
  readonly isInSettings: boolean;
}

/** What the program reports about a failure. */
export interface Failure {
  readonly errorClass?: FailureClass | undefined;
  /** The surface's own code, which is often the same as the class. */
  readonly errorCode?: string | undefined;
  /** Whose model that was. If missing, it is the one that is chosen now. */
  readonly provider?: ProviderId | undefined;
}

export const MODELS = {
  google: 'Google',
  openai: 'OpenAI',
  anthropic: 'Anthropic',
  local: 'The local model',
} as const;

interface Words {
  readonly say: (model: string) => string;
  readonly isInSettings: boolean;
  readonly isAboutContent: boolean;
}
/** The engineer has to change something before the model answers anything. */
const settings = (say: Words['say']): Words => ({ say, isInSettings: true, isAboutContent: false });
/** The model may answer on the next attempt. */
const retry = (say: Words['say']): Words => ({ say, isInSettings: false, isAboutContent: false });
/** The model won't ever answer this, but it answers other requests. Another provider may help. */
const content = (say: Words['say']): Words => ({ say, isInSettings: true, isAboutContent: true });

/** Each failure in the engineer's words. "ERROR" only says that there was one. */
const WORDS: Readonly<Record<Exclude<FailureClass, 'ERROR'>, Words>> = {
  NO_KEY: settings((model) => `Kelvo has no key for ${model} yet.`),
  AUTH: settings((model) => `${model} rejected your key.`),
  CREDITS: settings((model) => `Your ${model} account has no credit left.`),
  MODEL: settings((model) => `${model} doesn’t know the model that Kelvo asked for.`),
  REFUSED: content((model) => `${model} won’t process this content. Another provider may.`),
  RATE_LIMIT: retry((model) => `${model} is rate-limiting requests. Try again shortly.`),
  OVERLOADED: retry((model) => `${model} is overloaded right now.`),
  SERVER: retry((model) => `${model} is having problems right now.`),
  TIMEOUT: retry((model) => `${model} didn’t answer in time.`),
  NETWORK: retry((model) => `${model} can’t be reached. Are you online?`),
  BLOCKED: retry(
    (model) =>
      `${model} can’t be used from this network. A VPN, a proxy, a firewall or a sign-in page may be in the way, or ${model} isn’t available in your country.`,
  ),
};

const classesWhere = (holds: (words: Words) => boolean): readonly unknown[] =>
  Object.entries(WORDS).flatMap(([code, words]) => (holds(words) ? code : []));

/** Temporary failures, which the engineer doesn't have to fix. */
export const PASSING = classesWhere(({ isInSettings }) => !isInSettings);
/** Failures that only concern what was sent. */
export const ABOUT_CONTENT = classesWhere(({ isAboutContent }) => isAboutContent);

/** Failures that may have been fixed since, and cost nothing if they haven't been. */
export const FREE_TO_RETRY = classesWhere(({ isAboutContent }) => !isAboutContent).filter(
  (code) => code !== 'TIMEOUT',
);

/** Returns why a run had no answer, in the engineer's words. */
export async function problemOf(
  session: Session,
  failure: Failure,
  fallback?: string,
): Promise<Problem> {
  const provider = failure.provider ?? (await chosenModels(session)).provider;
  return problemWith(provider, failure, fallback);
}

/** Returns why the program refused an operation: in its own words, unless a model is the reason. */
export async function problemOfRefusal(session: Session, error: unknown): Promise<Problem> {
  const failure = error instanceof Refused ? error.failure : {};
  return problemOf(session, failure, reasonOf(error));
}

/** `fallback` is used if nothing is known about the reason. */
export function problemWith(
  provider: ProviderId,
  { errorClass, errorCode }: Failure,
  fallback = `${MODELS[provider]} didn’t answer.`,
): Problem {
  const code = errorClass ?? errorCode;
  if (provider === 'local' && code === 'NETWORK') {
    return {
      text: 'The local model server isn’t responding. Is it running?',
      isInSettings: true,
    };
  }
  const words = new Map(Object.entries(WORDS)).get(code ?? '');
  // The settings, to which this leads, must not say that the key works.
  if (words?.isInSettings) forgetKey(provider);
  return words
    ? { text: words.say(MODELS[provider]), isInSettings: words.isInSettings }
    : { text: fallback, isInSettings: false };
}

/**
 * Returns what is wrong with the model that answers, or undefined if nothing seems to be. For a run
 * that only says that it failed: sends the model a tiny request.
 */
export async function modelProblem(session: Session): Promise<Problem | undefined> {
  const { provider } = await chosenModels(session);
  const slot = keyServiceForProvider(provider);
  if (slot === undefined) return serverProblem(session);
  const { services } = await call(session.bridge.keys.status());
  if (!services.some((service) => service === slot)) {
    return problemWith(provider, { errorClass: 'NO_KEY' });
  }
  return keyProblem(session, provider);
}

/** Asks whether this machine's model server is running. Returns undefined if it is. */
export async function serverProblem({
  bridge,
}: Pick<Session, 'bridge'>): Promise<Problem | undefined> {
  const { ok } = await bridge.inferenceMode.health();
  return ok ? undefined : problemWith('local', { errorClass: 'NETWORK' });
}

/** When a key is tested, only the message distinguishes these failures from other errors. */
const CLASS_BY_TEXT: readonly (readonly [pattern: RegExp, errorClass: FailureClass])[] = [
  [/\baborted\b/, 'TIMEOUT'],
  [/^5\d\d /, 'SERVER'],
];

const checks = new Map<ProviderId, Promise<Problem | undefined>>();

/**
 * Returns what is wrong with the stored key, or undefined if the vendor has accepted it since this page
 * was loaded, and nothing has failed because of it since. Each key costs one small request, however many
 * places ask.
 */
export function knownKeyProblem(
  session: Pick<Session, 'bridge'>,
  provider: ProviderId,
): Promise<Problem | undefined> {
  const known = checks.get(provider);
  if (known) return known;
  const check = keyProblem(session, provider)
    .catch((error: unknown) => ({ text: reasonOf(error), isInSettings: false }))
    .then((problem) => {
      // It may have been the network.
      if (problem && checks.get(provider) === check) checks.delete(provider);
      return problem;
    });
  checks.set(provider, check);
  return check;
}

/** The key has been replaced or removed, or may not work any more. */
export function forgetKey(provider: ProviderId): void {
  checks.delete(provider);
}

/** Asks the vendor whether the stored key works. Returns undefined if it does. */
export async function keyProblem(
  { bridge }: Pick<Session, 'bridge'>,
  provider: ProviderId,
): Promise<Problem | undefined> {
  const reply = await bridge.keys.validate(provider);
  if (reply.ok) return undefined;
  if (reply.errorClass === 'ERROR') {
    const errorClass = CLASS_BY_TEXT.find(([pattern]) => pattern.test(reply.error))?.[1];
    return problemWith(provider, { errorClass }, reply.error);
  }
  // Only the program knows where to add credit for a Google key.
  const isExplained = provider === 'google' && reply.errorClass === 'CREDITS';
  return isExplained
    ? { text: reply.error, isInSettings: true }
    : problemWith(provider, reply, reply.error);
}
