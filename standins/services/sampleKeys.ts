import type { ServiceKey } from '../../src/data/secureStore/serviceKeys.ts';
import { SAMPLE_DESIGN_FILE } from './designFileContent.ts';

/** Part of every sample token. A request with such a token is meant for the stand-ins. */
export const SAMPLE_MARK = 'kelvo-sample';

/** Tells the program's preloaded module where the stand-ins are listening. */
export const SERVICES_VARIABLE = 'KELVO_SAMPLE_SERVICES_URL';

export const SAMPLE_TOKENS = {
  atlassian: `${SAMPLE_MARK}-atlassian-token`,
  figma: `${SAMPLE_MARK}-figma-token`,
  slack: `${SAMPLE_MARK}-slack-token`,
  brave: `${SAMPLE_MARK}-brave-token`,
  /** As the key of the web configuration, it directs the sign-in to the stand-in. */
  database: `${SAMPLE_MARK}-database-token`,
} as const;

/** What connects the sample people's work tools: a value for each slot of the key store. */
export const SAMPLE_KEYS: Readonly<Partial<Record<ServiceKey, string>>> = {
  // The wiki uses the same account.
  jira: JSON.stringify({
    apiKey: SAMPLE_TOKENS.atlassian,
    serviceUrl: 'https://kelvo-sample.atlassian.net',
    serviceEmail: 'mira@kelvo.example',
  }),
  figma: SAMPLE_TOKENS.figma,
  figma_file_key: SAMPLE_DESIGN_FILE.key,
  slack: SAMPLE_TOKENS.slack,
  brave: SAMPLE_TOKENS.brave,
};
