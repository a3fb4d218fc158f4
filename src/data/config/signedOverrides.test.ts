/*
 * Tests the merging of overrides with real Ed25519 signatures, made with keys generated when the
 * tests load. Small helpers sign a payload, add the required reason or wrap a single block, so
 * that a case needs to state little more than what matters to it. Refusals are compared by their
 * full text, which ties these tests to the wording of the checks. The last test uses the released
 * keys instead and checks the sample of the back end.
 */
import { generateKeyPairSync, sign } from 'node:crypto';

import { expect, test } from 'vitest';

import { SAMPLE_CONFIG_BUNDLE } from '../../../standins/backEnd/sampleConfigBundle.ts';
import { type SignedOverrideEntry, verifyAndMergeOverrides } from './signedOverrides.ts';
import { BUNDLE_SIGNING_KEYS } from './signingKeys.ts';

const { privateKey, publicKey } = generateKeyPairSync('ed25519');
/**
 * Its public key is listed below, but nothing is signed with it. An entry that names it thus has a
 * known keyid and still fails the signature check.
 */
const other = generateKeyPairSync('ed25519');
const keys = { main: publicKey, other: other.publicKey };

/**
 * A string is signed as it stands, so that even broken JSON such as '{' gets past the signature
 * check and reaches the parser.
 */
function signed(payload: unknown, keyid = 'main'): SignedOverrideEntry {
  const text = typeof payload === 'string' ? payload : JSON.stringify(payload);
  return {
    payload: text,
    keyid,
    signature: sign(null, Buffer.from(text), privateKey).toString('base64'),
  };
}

/**
 * The version bounds in the cases are chosen around 1.4.0: a minimum of 1.4.1 and a maximum of
 * 1.3.9 each just exclude it.
 */
const merge = (entries: unknown, appVersion = '1.4.0') =>
  verifyAndMergeOverrides(entries, {
    appVersion,
    keys,
    hasCompiledPricing: (provider, model) => provider === 'google' && model === 'priced',
  });

/**
 * Well formed but without a compiled price, so it is accepted only if this entry or an earlier one
 * brings the price.
 */
const NEW_MODEL = { models: { chat: { google: 'new-model' } } };
const PRICE = { inputPerMTok: 1, outputPerMTok: 2 };
/**
 * The fields come after the reason, and 'r' is what an accepted entry leaves in `applied`.
 */
const valid = (fields: object) => signed({ reason: 'r', ...fields });
const tuned = (fields: object) => valid({ tunables: { asr: fields } });
const priced = (row: object) => valid({ pricing: { google: { m: row } } });

// Names such as `constructor`, `toString` and `valueOf` exist on every plain object, so these
// cases fail if a lookup stops asking for own properties. The payload with a space added after
// signing is still the same JSON, but its bytes no longer match the signature. In the last case
// the value can't be turned into text for the message, and the resulting TypeError is logged as
// 'invalid entry'.
test.each<[reason: string, entry: unknown]>([
  ['entry: not an object', null],
  ['entry: payload, signature and keyid must be strings', { ...valid({}), signature: 7 }],
  ['unknown keyid next', { ...valid({}), keyid: 'next' }],
  ['unknown keyid constructor', { ...valid({}), keyid: 'constructor' }],
  ['bad signature', { ...valid({}), keyid: 'other' }],
  ['bad signature', { ...valid({}), signature: 'AAAA' }],
  ['bad signature', { ...valid({}), payload: `${valid({}).payload} ` }],
  ['payload: not JSON', signed('{')],
  ['payload: not an object', signed('[]')],
  ['payload: field prompts is not allowed', valid({ prompts: {} })],
  ['payload: reason is required', signed({ reason: '' })],
  ['payload: minAppVersion is not a version', valid({ minAppVersion: null })],
  ['payload: maxAppVersion is not a version', valid({ maxAppVersion: 'latest' })],
  ['version: build below 1.4.1', valid({ minAppVersion: '1.4.1' })],
  ['version: build above 1.3.9', valid({ maxAppVersion: '1.3.9' })],
  ['models: not an object', valid({ models: [] })],
  ['models: unknown role constructor', valid({ models: { constructor: {} } })],
  ['models.chat: unknown provider toString', valid({ models: { chat: { toString: 'm' } } })],
  ['models.chat.google: malformed model id', valid({ models: { chat: { google: '-m' } } })],
  ['models.chat.google: new-model has no pricing row', valid(NEW_MODEL)],
  [
    'models.chat.google: constructor has no pricing row',
    valid({ models: { chat: { google: 'constructor' } }, pricing: { google: { m: PRICE } } }),
  ],
  ['tunables: unknown role chat', valid({ tunables: { chat: {} } })],
  ['tunables.asr: unknown field valueOf', tuned({ valueOf: 1 })],
  ['tunables.asr.timeoutMs: 9999 outside [10000, 600000]', tuned({ timeoutMs: 9999 })],
  ['tunables.asr.timeoutMs: 12000.5 outside [10000, 600000]', tuned({ timeoutMs: 12000.5 })],
  ['tunables.asr.maxTokens: 4000 outside [256, 65536]', tuned({ maxTokens: '4000' })],
  ['tunables.asr.thinkingBudget: -2 outside [-1, 32768]', tuned({ thinkingBudget: -2 })],
  ['pricing: unknown provider azure', valid({ pricing: { azure: {} } })],
  ['pricing.google.m: unknown field largePrompt', priced({ ...PRICE, largePrompt: {} })],
  ['pricing.google.m.inputPerMTok: 1000.5 outside (0, 1000]', priced({ inputPerMTok: 1000.5 })],
  ['pricing.google.m: input and output rates are required', priced({ inputPerMTok: 1 })],
  ['invalid entry', tuned({ maxTokens: { toString: 1 } })],
])('refuses a whole entry: %s', (reason, entry) => {
  // A good entry follows each bad one, to show that a refusal neither stops the list nor leaves
  // anything behind. Its 256 is the lowest value allowed.
  const later = valid({ tunables: { asr: { maxTokens: 256 } } });
  expect(merge([entry, later])).toEqual({
    models: {},
    tunables: { asr: { maxTokens: 256 } },
    pricing: {},
    applied: ['r'],
    rejected: [{ index: 0, reason }],
  });
});

test('later entries override earlier ones by field, but a price row only as a whole', () => {
  // Both version bounds equal the build's version, so they are inclusive. The local model needs no
  // price, and the numbers used here and in the second entry lie on the edges of their ranges.
  const { rejected, ...merged } = merge([
    signed({
      reason: 'first',
      minAppVersion: '1.4.0',
      maxAppVersion: '1.4.0',
      models: { chat: { google: 'priced', local: 'anything' } },
      tunables: { surfacingGather: { timeoutMs: 10_000, thinkingBudget: -1 } },
      pricing: { google: { 'new-model': { ...PRICE, cachedInputPerMTok: 0.1 } } },
    }),
    signed({
      reason: 'second',
      ...NEW_MODEL,
      tunables: { surfacingGather: { timeoutMs: 600_000 } },
      pricing: { google: { 'new-model': PRICE } },
    }),
  ]);
  expect(rejected).toEqual([]);
  // `local` and `thinkingBudget` survive because the second entry doesn't name them. The cached
  // rate of 0.1 is gone, since merging goes down to the model and replaces its whole row.
  expect(merged).toEqual({
    models: { chat: { google: 'new-model', local: 'anything' } },
    tunables: { surfacingGather: { timeoutMs: 600_000, thinkingBudget: -1 } },
    pricing: { google: { 'new-model': PRICE } },
    applied: ['first', 'second'],
  });
});

test('a price counts if it is in an earlier entry, but not in a later one', () => {
  const price = valid({ pricing: { google: { 'new-model': PRICE } } });
  expect(merge([price, valid(NEW_MODEL)]).rejected).toEqual([]);
  // Entries are checked in list order against what has been merged so far, so the model is refused
  // here although its price follows. The price entry itself is accepted.
  expect(merge([valid(NEW_MODEL), price]).rejected).toHaveLength(1);
});

test('without a build version nothing applies; without a list there is nothing to apply', () => {
  expect(merge([valid({})], '').rejected).toEqual([{ index: 0, reason: 'app version unknown' }]);
  // An object with the key 0 isn't an array, so it counts as an empty list and no refusal is
  // reported.
  expect(merge({ 0: valid({}) })).toMatchObject({ applied: [], rejected: [] });
});

test("the back end's sample is signed with the released key", () => {
  // With no compiled prices, a model in the sample would have to be local or bring its own price.
  // Editing the sample's payload without signing it again fails this test.
  const { applied, rejected, tunables } = verifyAndMergeOverrides(
    SAMPLE_CONFIG_BUNDLE.signedOverrides,
    { appVersion: '1.0.0', keys: BUNDLE_SIGNING_KEYS, hasCompiledPricing: () => false },
  );
  expect({ applied: applied.length, rejected }).toEqual({ applied: 1, rejected: [] });
  expect(tunables.surfacingGather).toEqual({ timeoutMs: 90_000 });
});
