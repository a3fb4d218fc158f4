import { globalFetch, type HttpFetch } from '../../src/core/connectors/clients/http.ts';
import type { ConnectorDeps } from '../../src/core/connectors/connectorDeps.ts';
import { connectorsForRun, createConnectorClients } from '../../src/core/connectors/connectors.ts';
import type { ServiceKey } from '../../src/data/secureStore/serviceKeys.ts';
import { SAMPLE_KEYS } from './sampleKeys.ts';

/**
 * Sends every request to the stand-ins, whatever its host. Only tests that expect no answer set a short
 * time limit, because a busy machine could exceed it in all others.
 */
export function fetchFrom(servicesUrl: string, timeoutMs?: number): HttpFetch {
  return (url, request) =>
    globalFetch(timeoutMs)(`${servicesUrl}${url.slice(new URL(url).origin.length)}`, request);
}

/** Returns the real clients connected to the stand-ins, with the sample keys or others. */
export function sampleConnectors(
  servicesUrl: string,
  keys: Readonly<Partial<Record<ServiceKey, string>>> = SAMPLE_KEYS,
  fetchImpl: HttpFetch = fetchFrom(servicesUrl),
): ConnectorDeps {
  const keyStore = { get: (service: ServiceKey) => keys[service] ?? null };
  return connectorsForRun(createConnectorClients(fetchImpl), keyStore, {});
}
