/** Completions and key checks from end to end: the vendors' own clients against stand-ins. */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { anthropicAnswer, anthropicFailures } from '../../../standins/models/anthropic.ts';
import { geminiAnswer, geminiFailures } from '../../../standins/models/gemini.ts';
import { openaiAnswer, openaiFailures } from '../../../standins/models/openai.ts';
import { DROP, type Reply } from '../../../standins/models/scriptedServer.ts';
import { startTestModels } from '../../../standins/models/testModels.ts';
import { createTestRouter } from '../../bridge/testRouter.ts';
import type { ServiceKey } from '../../data/secureStore/serviceKeys.ts';
import { PROVIDER_IDS } from '../../models/providerIds.ts';
import { skipWaits } from '../../shared/testTimers.ts';
import { createEnrichmentLlm } from '../run/enrichmentLlm.ts';
import { registerValidateIpc } from './channels.ts';
import { createComplete } from './createComplete.ts';
import { createLlmStatusStore } from './llmStatus.ts';

const standins = await startTestModels(({ model }) => ({ text: `I am ${model}` }));
const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
const debug = vi.spyOn(console, 'debug').mockImplementation(() => undefined);

// Fills the environment with settings that the vendors' clients can pick up by themselves. The
// values ending in `of-the-shell` share that ending so that one pattern finds them in the request
// headers.
beforeAll(() => {
  vi.stubEnv('OPENAI_LOG', 'debug');
  vi.stubEnv('ANTHROPIC_LOG', 'debug');
  // Belongs to a different account than the stored key.
  vi.stubEnv('OPENAI_ORG_ID', 'org-of-the-shell');
  vi.stubEnv('OPENAI_PROJECT_ID', 'project-of-the-shell');
  vi.stubEnv('OPENAI_ADMIN_KEY', 'admin-of-the-shell');
  vi.stubEnv('ANTHROPIC_AUTH_TOKEN', 'token-of-the-shell');
  // Would send the stored key to another platform.
  vi.stubEnv('GOOGLE_GENAI_USE_VERTEXAI', 'true');
});
beforeEach(() => {
  vi.clearAllMocks();
  skipWaits();
});

test.each(PROVIDER_IDS)('makes a completion on %s without printing any of it', async (provider) => {
  const complete = createComplete(provider, { apiKey: 'some-key', model: 'm' });
  expect(await complete({ prompt: 'Who are you?' })).toBe('I am m');
  expect(standins[provider].requests).toHaveLength(1);
  expect(JSON.stringify(standins[provider].requests[0]?.headers)).not.toMatch(/of-the-shell/);
  expect(debug).not.toHaveBeenCalled();
});

test.each(PROVIDER_IDS)('a completion on %s survives a short outage', async (provider) => {
  // The dropped connection and the 503 use up the script, so the third request gets the normal
  // answer.
  standins[provider].script(DROP, { status: 503, body: { error: { message: 'busy' } } });
  const complete = createComplete(provider, { apiKey: 'some-key', model: 'm' });
  expect(await complete({ prompt: 'Who are you?' })).toBe('I am m');
  expect(standins[provider].requests).toHaveLength(3);
});

test.each(PROVIDER_IDS)(
  'a proxy’s sign-in page doesn’t count as an answer from %s',
  async (provider) => {
    // The status is 200, so it can't give the page away. The single request shows that the page
    // isn't treated as an outage and tried again.
    const page = { status: 200, headers: { 'content-type': 'text/html' }, body: '<html>Sign in' };
    standins[provider].script(page);
    const complete = createComplete(provider, { apiKey: 'some-key', model: 'm' });
    await expect(complete({ prompt: 'Who are you?' })).rejects.toThrow('the answer was a web page');
    expect(standins[provider].requests).toHaveLength(1);
  },
);

const KEYED = ['anthropic', 'openai', 'google'] as const;

/** Returns the limit for output tokens in each request. */
const limitsOf = (provider: (typeof KEYED)[number]): unknown[] =>
  standins[provider].requests.map(
    ({ json }) =>
      json.max_tokens ?? json.max_output_tokens ?? json.generationConfig?.maxOutputTokens,
  );

test.each(KEYED)(
  'half an answer from %s is requested once more with enough room, and both count',
  async (provider) => {
    const usage = { input: 10, output: 5 };
    const half = {
      anthropic: anthropicAnswer({ text: 'I', ending: 'max_tokens', usage }),
      openai: openaiAnswer({ text: 'I', ending: 'max_output_tokens', usage }),
      google: geminiAnswer({ text: 'I', ending: 'MAX_TOKENS', usage }),
    }[provider];
    const onUsage = vi.fn();
    const complete = createComplete(provider, { apiKey: 'some-key', model: 'm', onUsage });
    const ask = (usedChars?: number, maxTokens = 4500) =>
      complete({ prompt: 'Who are you?', maxTokens, usedChars });
    // A short outage in between doesn't cost the first request again.
    standins[provider].script(half, DROP);
    // Three requests: the half answer at 4500, the dropped one and its repeat. The last two have
    // the raised limit, or none at all where `highest` is undefined, so the repeat resumes from
    // the second request and not from the first.
    expect(await ask()).toBe('I am m');
    const highest = provider === 'anthropic' ? 64_000 : undefined;
    expect(limitsOf(provider)).toEqual([4500, highest, highest]);
    // The half answer and the whole one are reported, the dropped request isn't. With OpenAI the
    // callback isn't called here.
    expect(onUsage).toHaveBeenCalledTimes(provider === 'openai' ? 0 : 2);

    // Asked for every half minute, a short answer must never become an expensive one.
    standins[provider].reset();
    standins[provider].script(half);
    // A small limit of 300 grows to 25,000 instead of the highest one.
    expect(await ask(undefined, 300)).toBe('I am m');
    expect(limitsOf(provider)).toEqual([300, 25_000]);

    standins[provider].reset();
    standins[provider].script(half, half);
    await expect(ask()).rejects.toThrow('The model stopped in the middle of its answer');
    expect(standins[provider].requests).toHaveLength(2);

    // Without a reset the two requests above still count, so a total of 3 means that this call
    // made one. The half answer is accepted, as its single character covers the one that
    // `usedChars` asks for.
    standins[provider].script(half);
    expect(await ask(1)).toBe('I');
    expect(standins[provider].requests).toHaveLength(3);
  },
);

test.each(KEYED)(
  'an answer from %s that a filter stopped halfway is requested once more',
  async (provider) => {
    const stopped = (text: string): Reply =>
      ({
        anthropic: anthropicAnswer({ text, ending: 'refusal' }),
        openai: openaiAnswer({ text, ending: 'content_filter' }),
        google: geminiAnswer({ text, ending: 'RECITATION' }),
      })[provider];
    const complete = createComplete(provider, { apiKey: 'some-key', model: 'm' });
    const call = { prompt: 'Who are you?', jsonSchema: { name: 'who', schema: {} } };
    // The text breaks off in the middle of the JSON, so the next, unscripted answer is used.
    standins[provider].script(stopped('{"I":'));
    expect(await complete(call)).toBe('I am m');
    standins[provider].script(stopped('{"I":'), stopped('{"I":'));
    await expect(complete(call)).rejects.toThrow('The model stopped in the middle of its answer');
    // The ending is the same, but the JSON is complete, so it is kept. A repeat would have
    // returned 'I am m'.
    standins[provider].script(stopped('{"I":"am"}'));
    expect(await complete(call)).toBe('{"I":"am"}');
  },
);

test('models that write up a meeting have room to think, and quick ones hardly think', async () => {
  for (const provider of ['google', 'openai'] as const) {
    const writeUp = createEnrichmentLlm(provider, 'some-key', 'm');
    await writeUp({ prompt: 'Who said what?', maxTokens: 4500 });
    await writeUp({ prompt: 'Who said what?', maxTokens: 60_000 });
    // Room for thinking adds 25,000 to the caller's limit: 4500 becomes 29,500. For 60,000 the sum
    // would be 85,000, so the limit stops at 65,536.
    expect(limitsOf(provider)).toEqual([29_500, 65_536]);
  }
  for (const model of ['gpt-5.6-luna', 'unknown']) {
    const quick = createComplete('openai', { apiKey: 'some-key', model, thinkingBudget: 0 });
    await quick({ prompt: 'Is there a topic?' });
  }
  const efforts = standins.openai.requests.map(({ json }) => json.reasoning?.effort);
  // The first two requests come from the write-ups and leave the effort open. A thinking budget of
  // 0 becomes `none` for `gpt-5.6-luna`, while for an unknown model no effort is sent.
  expect(efforts).toEqual([undefined, undefined, 'none', undefined]);
});

test('a missing key is the provider’s own failure', () => {
  // Wrapped in a function because `createComplete` throws at once, before there is a promise to
  // reject.
  const make = (provider: 'google' | 'openai') => () =>
    createComplete(provider, { apiKey: '', model: 'm' });
  expect(make('google')).toThrow('Google api key is required when provider=google');
  expect(make('openai')).toThrow('OpenAI api key is required when provider=openai');
});

/**
 * Sends a check through the `keys:validate` handler, with `keys` as the stored slots. The default
 * store is created anew for each call, so a test that follows a status across calls has to pass
 * its own.
 */
async function validate(
  provider: unknown,
  keys: Partial<Record<ServiceKey, string>>,
  statusStore = createLlmStatusStore(),
) {
  const router = createTestRouter();
  registerValidateIpc(router, { get: (slot) => keys[slot] ?? null }, statusStore);
  return await router.request('keys:validate', { provider });
}

const KEYS = { claude: 'key-of-claude', openai: 'key-of-openai', google: 'key-of-google' };

test.each(['anthropic', 'openai', 'google'] as const)('a good key of %s', async (provider) => {
  expect(await validate(provider, KEYS)).toEqual({ ok: true });
  expect(standins[provider].requests).toHaveLength(1);
});

test('an account with new credit no longer stops anything, one without still does', async () => {
  const statuses = createLlmStatusStore();
  statuses.record('anthropic', 'CREDITS');
  // Only the first check is scripted to fail, and it leaves the status in place. The second gets
  // the normal answer, which removes it.
  standins.anthropic.script(anthropicFailures.outOfCredits());
  await validate('anthropic', KEYS, statuses);
  expect(statuses.get('anthropic')?.errorCode).toBe('CREDITS');
  await validate('anthropic', KEYS, statuses);
  expect(statuses.get('anthropic')).toBeUndefined();
});

/** A company's gateway may say with a successful status that it sent nothing on. */
const GATEWAY: Reply = { status: 200, body: { status: 'blocked' } };

// The class depends on the vendor as well as the fault: an internal error is `OVERLOADED` for
// OpenAI but `ERROR` for Google. A gateway's reply counts as `NETWORK`, like a dropped connection,
// despite its status of 200.
test.each<['anthropic' | 'openai' | 'google', Reply, string, string]>([
  ['anthropic', anthropicFailures.invalidKey(), 'AUTH', 'Invalid API key'],
  ['anthropic', anthropicFailures.outOfCredits(), 'CREDITS', 'top up your account'],
  ['anthropic', DROP, 'NETWORK', "Couldn't reach the provider"],
  ['anthropic', GATEWAY, 'NETWORK', "Couldn't reach the provider"],
  ['openai', openaiFailures.invalidKey(), 'AUTH', 'Invalid API key'],
  ['openai', openaiFailures.internal(), 'OVERLOADED', 'Provider is overloaded'],
  ['openai', DROP, 'NETWORK', "Couldn't reach the provider"],
  ['openai', GATEWAY, 'NETWORK', "Couldn't reach the provider"],
  ['google', geminiFailures.invalidKey(), 'AUTH', 'Invalid API key'],
  ['google', geminiFailures.outOfCredits(), 'CREDITS', 'prepaid credits'],
  ['google', geminiFailures.unknownModel('g'), 'MODEL', 'Model unavailable'],
  ['google', geminiFailures.internal(), 'ERROR', 'An internal error has occurred'],
  ['google', DROP, 'NETWORK', "Couldn't reach the provider"],
])('%s fails once: %j', async (provider, reply, errorClass, words) => {
  standins[provider].script(reply);
  expect(await validate(provider, KEYS)).toEqual({
    ok: false,
    errorClass,
    error: expect.stringContaining(words),
  });
  // A check isn't repeated, unlike a completion: even a dropped connection leads to just one
  // request.
  expect(standins[provider].requests).toHaveLength(1);
});

test.each(['anthropic', 'openai', 'google'] as const)(
  'a key for %s that contains a line break is never quoted',
  async (provider) => {
    // An HTTP header can't hold a line break, and an error about it may quote the value. The
    // halves are searched for separately because JSON escapes the break between them.
    const broken = 'first-half\nsecond-half';
    const reply = await validate(provider, { claude: broken, openai: broken, google: broken });
    expect(reply).toMatchObject({ ok: false });
    expect(JSON.stringify([reply, warn.mock.calls])).not.toMatch(/first-half|second-half/);
    // Makes sure that the search above had a log entry to look through.
    expect(warn).toHaveBeenCalledTimes(1);
  },
);

// `local` is a provider but has no key to check, so it is refused like a name that doesn't exist.
// In the last row only the `claude` slot is filled, and OpenAI must not fall back on it.
test.each([
  ['azure', 'Unknown provider: azure'],
  ['local', 'Unknown provider: local'],
  [undefined, 'Unknown provider: undefined'],
  ['openai', 'No openai key configured — please add your API key in Settings.'],
])('%s is refused without a call', async (provider, error) => {
  expect(await validate(provider, { claude: 'key-of-claude' })).toEqual({ ok: false, error });
});
