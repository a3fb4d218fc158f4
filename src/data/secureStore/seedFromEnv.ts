import { type Env, envText } from '../../shared/env.ts';
import type { SecureKeyStore } from './keyStore.ts';
import type { ServiceKey } from './serviceKeys.ts';

/**
 * Fills empty slots from the environment, for development builds. A value that somebody entered always
 * takes priority. Returns the slots that it filled.
 */
export async function seedFromEnv(store: SecureKeyStore, env: Env): Promise<ServiceKey[]> {
  const first = (...names: string[]): string | undefined =>
    names.map((name) => envText(env, name)).find((value) => value !== undefined);
  /** Returns the JSON of all fields, or undefined if one of their variables is missing. */
  const record = (variables: Readonly<Record<string, string>>): string | undefined => {
    const members = Object.entries(variables).map(([member, name]) => [member, envText(env, name)]);
    return members.some(([, value]) => value === undefined)
      ? undefined
      : JSON.stringify(Object.fromEntries(members));
  };
  const site = (prefix: string): string | undefined =>
    record({
      apiKey: `${prefix}_TOKEN`,
      serviceUrl: `${prefix}_URL`,
      serviceEmail: `${prefix}_EMAIL`,
    });

  const values: Readonly<Record<ServiceKey, string | undefined>> = {
    claude: first('ANTHROPIC_API_KEY', 'KELVO_ANTHROPIC_API_KEY', 'CLAUDE_API_KEY'),
    openai: first('OPENAI_API_KEY'),
    google: first('GOOGLE_GENERATIVE_AI_API_KEY'),
    figma: first('KELVO_FIGMA_TOKEN'),
    figma_file_key: first('KELVO_FIGMA_FILE_KEY'),
    slack: first('KELVO_SLACK_TOKEN'),
    slack_session: record({ xoxc: 'KELVO_SLACK_XOXC', xoxd: 'KELVO_SLACK_XOXD' }),
    jira: site('KELVO_JIRA'),
    confluence: site('KELVO_CONFLUENCE'),
    brave: first('BRAVE_SEARCH_API_KEY', 'KELVO_BRAVE_TOKEN'),
  };
  const seeded: ServiceKey[] = [];
  for (const service of Object.keys(values) as ServiceKey[]) {
    const value = values[service];
    if (value === undefined || store.has(service)) continue;
    await store.set(service, value);
    seeded.push(service);
  }
  return seeded;
}
