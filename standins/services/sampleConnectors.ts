import { globalFetch, type HttpFetch } from '../../src/agent/connectorClients/http.ts';
import type { ConnectorDeps } from '../../src/agent/connectors/connectorDeps.ts';
import { connectorsForRun, createConnectorClients } from '../../src/agent/connectors/connectors.ts';
import type { ServiceKey } from '../../src/secureStore/serviceKeys.ts';
import { SAMPLE_KEYS } from './sampleKeys.ts';

/** Sends every request to the stand-ins, whatever its host. For tests. */
export function fetchFrom(servicesUrl: string): HttpFetch {
  return (url, request) =>
    globalFetch(1000)(`${servicesUrl}${url.slice(new URL(url).origin.length)}`, request);
}

/** The real clients over the stand-ins, with the sample keys or others. */
export function sampleConnectors(
  servicesUrl: string,
  keys: Readonly<Partial<Record<ServiceKey, string>>> = SAMPLE_KEYS,
): ConnectorDeps {
  const keyStore = { get: (service: ServiceKey) => keys[service] ?? null };
  return connectorsForRun(createConnectorClients(fetchFrom(servicesUrl)), keyStore, {});
}
