import { expect, test } from 'vitest';

import { ACCESS_CLAIM_RULE } from '../prompts/accessClaimRule.ts';
import { BUILT_IN_SYSTEM_PROMPTS, DEFAULT_BUNDLE, resolveSystemPrompt } from './builtInBundle.ts';
import { type ConfigBundle, isValidBundle } from './configBundle.ts';

test('every prompt that answers questions contains the capability rule once', () => {
  const occurrences = Object.fromEntries(
    Object.entries(BUILT_IN_SYSTEM_PROMPTS).map(([key, prompt]) => [
      key,
      prompt.split(ACCESS_CLAIM_RULE).length - 1,
    ]),
  );
  expect(occurrences).toEqual({
    chat: 1,
    surfacingDetect: 0,
    surfacingGather: 1,
    briefing: 1,
    cardChat: 1,
  });
});

test("a bundle's text is used only if it isn't blank", () => {
  const bundle: ConfigBundle = {
    ...DEFAULT_BUNDLE,
    prompts: {
      ...DEFAULT_BUNDLE.prompts,
      systems: { chat: ' Be brief. ', surfacingGather: 42, briefing: '   ' },
    },
  };
  expect(resolveSystemPrompt(bundle, 'chat')).toBe(' Be brief. ');
  for (const key of ['surfacingGather', 'briefing', 'cardChat'] as const) {
    expect(resolveSystemPrompt(bundle, key)).toBe(BUILT_IN_SYSTEM_PROMPTS[key]);
  }
  expect(resolveSystemPrompt(undefined, 'chat')).toBe(BUILT_IN_SYSTEM_PROMPTS.chat);
});

const { version, prompts } = DEFAULT_BUNDLE;

test.each<[string, unknown, boolean]>([
  ['the built-in one', DEFAULT_BUNDLE, true],
  ['fields of a newer version', { ...DEFAULT_BUNDLE, x: 1, prompts: { ...prompts, y: 2 } }, true],
  ['an empty version', { ...DEFAULT_BUNDLE, version: '' }, true],
  ['a version with half a surrogate pair', { ...DEFAULT_BUNDLE, version: 'v\ud83c' }, false],
  ['a version that is too long', { ...DEFAULT_BUNDLE, version: 'v'.repeat(20_000) }, false],
  ['null', null, false],
  ['nothing but a version', { version }, false],
  ['an empty template', { version, prompts: { ...prompts, meetingAnalysis: {} } }, false],
  ['a list of models', { ...DEFAULT_BUNDLE, models: [] }, false],
  ['null models', { ...DEFAULT_BUNDLE, models: null }, false],
])('checks whether a bundle is valid: %s', (_name, value, valid) => {
  expect(isValidBundle(value)).toBe(valid);
});
