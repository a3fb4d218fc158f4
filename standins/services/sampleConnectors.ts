import { createConfluenceService } from '../../src/agent/connectorClients/confluence.ts';
import { createFigmaService } from '../../src/agent/connectorClients/figma.ts';
import { globalFetch, type HttpFetch } from '../../src/agent/connectorClients/http.ts';
import { createJiraService } from '../../src/agent/connectorClients/jira.ts';
import { createSlackService } from '../../src/agent/connectorClients/slack.ts';
import type { ConnectorDeps } from '../../src/agent/connectors/connectorDeps.ts';
import { createBraveService } from '../../src/agent/webSearch/brave.ts';
import type { ServiceKey } from '../../src/secureStore/serviceKeys.ts';
import { SAMPLE_KEYS } from './sampleKeys.ts';

/** Sends every request to the stand-ins, whatever its host. */
export function fetchFrom(servicesUrl: string): HttpFetch {
  return (url, request) =>
    globalFetch(1000)(`${servicesUrl}${url.slice(new URL(url).origin.length)}`, request);
}

/** The real clients, led to the stand-ins, with the sample keys or others. For tests. */
export function sampleConnectors(
  servicesUrl: string,
  keys: Readonly<Partial<Record<ServiceKey, string>>> = SAMPLE_KEYS,
) {
  const fetchImpl = fetchFrom(servicesUrl);
  return {
    keyStore: { get: (service) => keys[service] ?? null },
    figma: createFigmaService(fetchImpl),
    slack: createSlackService(fetchImpl),
    jira: createJiraService(fetchImpl),
    confluence: createConfluenceService(fetchImpl),
    web: createBraveService(fetchImpl),
    defaultFigmaFileKey: keys.figma_file_key,
  } satisfies ConnectorDeps;
}
