import { globalFetch, type HttpFetch } from '../../src/core/connectors/clients/http.ts';
import type { ConnectorDeps } from '../../src/core/connectors/connectorDeps.ts';
import { connectorsForRun, createConnectorClients } from '../../src/core/connectors/connectors.ts';
import type { ServiceKey } from '../../src/data/secureStore/serviceKeys.ts';
import { SAMPLE_KEYS } from './sampleKeys.ts';

/**
 * Sends every request to the stand-ins, whatever its host. For tests: one that isn't to be answered gets
 * a short time limit, which all others could miss on a busy machine.
 */
export function fetchFrom(servicesUrl: string, timeoutMs?: number): HttpFetch {
  return (url, request) =>
    globalFetch(timeoutMs)(`${servicesUrl}${url.slice(new URL(url).origin.length)}`, request);
}

/** The real clients over the stand-ins, with the sample keys or others. */
export function sampleConnectors(
  servicesUrl: string,
  keys: Readonly<Partial<Record<ServiceKey, string>>> = SAMPLE_KEYS,
  fetchImpl: HttpFetch = fetchFrom(servicesUrl),
): ConnectorDeps {
  const keyStore = { get: (service: ServiceKey) => keys[service] ?? null };
  return connectorsForRun(createConnectorClients(fetchImpl), keyStore, {});
}
