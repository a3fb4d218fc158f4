import type { ServiceKey } from '../../data/secureStore/serviceKeys.ts';
import { parseJson, textField } from '../../shared/input.ts';
import { normalizeAtlassianBaseUrl } from './clients/atlassianAddress.ts';
import type { AtlassianCreds } from './clients/atlassianSite.ts';
import type { SlackAuth } from './clients/slack.ts';
import type { ConnectorService, CredentialSource } from './connectorDeps.ts';

/**
 * Each function returns what the key store holds for one service, or null if the service isn't
 * connected. An entry that can't be read or is incomplete counts as missing.
 */

export function resolveFigmaToken(keyStore?: CredentialSource): string | null {
  return keyStore?.get('figma') || null;
}

export function resolveBraveToken(keyStore?: CredentialSource): string | null {
  return keyStore?.get('brave') || null;
}

/**
 * A captured session takes priority over an app's token, because it sees everything that the engineer
 * sees.
 */
export function resolveSlackAuth(keyStore?: CredentialSource): SlackAuth | null {
  const session = parseJson(keyStore?.get('slack_session') ?? '');
  const [xoxc, xoxd] = [textField(session, 'xoxc'), textField(session, 'xoxd')];
  if (xoxc && xoxd) return { mode: 'session', xoxc, xoxd };
  const token = keyStore?.get('slack');
  return token ? { mode: 'oauth', token } : null;
}

export function resolveJiraCreds(keyStore?: CredentialSource): AtlassianCreds | null {
  return parseAtlassianCreds(keyStore?.get('jira'));
}

/** One Atlassian account works for both services. */
export function resolveConfluenceCreds(keyStore?: CredentialSource): AtlassianCreds | null {
  return parseAtlassianCreds(keyStore?.get('confluence')) ?? resolveJiraCreds(keyStore);
}

const CREDENTIALS: Readonly<Record<ConnectorService, (keyStore?: CredentialSource) => unknown>> = {
  figma: resolveFigmaToken,
  slack: resolveSlackAuth,
  jira: resolveJiraCreds,
  confluence: resolveConfluenceCreds,
  brave: resolveBraveToken,
};

/** Returns a text that changes with any service's credentials. It contains them: only compare it. */
export function allCredentials(keyStore?: CredentialSource): string {
  return JSON.stringify(Object.values(CREDENTIALS).map((resolve) => resolve(keyStore)));
}

/** Returns the services whose tools can work now. */
export function connectedServices(keyStore?: CredentialSource): ConnectorService[] {
  const services = Object.keys(CREDENTIALS) as ConnectorService[];
  return services.filter((service) => CREDENTIALS[service](keyStore) !== null);
}

/** Returns the slots with credentials for a site that isn't at Atlassian, or for none. */
export function unusableKeys(keyStore: CredentialSource): ServiceKey[] {
  return (['jira', 'confluence'] as const).filter((service) => {
    const entry = keyStore.get(service);
    return entry !== null && parseAtlassianCreds(entry) === null;
  });
}

function parseAtlassianCreds(entry: string | null | undefined): AtlassianCreds | null {
  const stored = parseJson(entry ?? '');
  const apiKey = textField(stored, 'apiKey');
  const serviceUrl = textField(stored, 'serviceUrl');
  const serviceEmail = textField(stored, 'serviceEmail');
  if (!apiKey || !serviceUrl || !serviceEmail) return null;
  return normalizeAtlassianBaseUrl(serviceUrl) === null
    ? null
    : { apiKey, serviceUrl, serviceEmail };
}
