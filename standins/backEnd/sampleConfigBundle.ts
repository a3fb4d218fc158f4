import { DEFAULT_BUNDLE } from '../../src/data/config/builtInBundle.ts';

/**
 * A bundle as the back end would publish it: the built-in prompts with a separate version, and one
 * signed override. Changing a single character of the payload invalidates the signature.
 */
export const SAMPLE_CONFIG_BUNDLE = {
  version: 'cloud-2026-08-10',
  publishedAt: '2026-08-10T09:00:00.000Z',
  prompts: DEFAULT_BUNDLE.prompts,
  signedOverrides: [
    {
      keyid: 'main',
      payload:
        '{"reason":"Live gathers get 90 seconds; price of gemini-3.9-flash","issuedAt":"2026-08-10T09:00:00Z","minAppVersion":"1.0.0","tunables":{"surfacingGather":{"timeoutMs":90000},"surfacingDetect":{"maxTokens":300}},"pricing":{"google":{"gemini-3.9-flash":{"inputPerMTok":0.8,"outputPerMTok":4,"cachedInputPerMTok":0.08}}}}',
      signature:
        'TkXBGLpdtUyavmg1iJbV2ZpaM4adD86FXXEKuo0eqfzlhZh4I3mRyYiDJq4Jiu8uxvRJxtSdw+HzMPqPe/oWCw==',
    },
  ],
};
