import { type Env, envText } from '../../shared/env.ts';
import { createBraveService } from './clients/brave.ts';
import { createConfluenceService } from './clients/confluence.ts';
import { createFigmaService } from './clients/figma.ts';
import { globalFetch, type HttpFetch } from './clients/http.ts';
import { createJiraService } from './clients/jira.ts';
import { createSlackService } from './clients/slack.ts';
import type { ConnectorClients, ConnectorDeps, CredentialSource } from './connectorDeps.ts';

/** Creates one client per work tool. They have no state, so all runs can share them. */
export function createConnectorClients(fetchImpl: HttpFetch = globalFetch()): ConnectorClients {
  return {
    figma: createFigmaService(fetchImpl),
    slack: createSlackService(fetchImpl),
    jira: createJiraService(fetchImpl),
    confluence: createConfluenceService(fetchImpl),
    web: createBraveService(fetchImpl),
  };
}

/**
 * Returns what one run needs. Call it for each run, so that it knows the design file that is selected
 * now.
 */
export function connectorsForRun(
  clients: ConnectorClients,
  keyStore: CredentialSource | undefined,
  env: Env = process.env,
) {
  return {
    ...clients,
    keyStore,
    defaultFigmaFileKey: keyStore?.get('figma_file_key') || envText(env, 'KELVO_FIGMA_FILE_KEY'),
  } satisfies ConnectorDeps;
}
