import type { ConnectorService } from './connectorDeps.ts';

/** Failures of the service or the network, not of the query. */
export const HARD_FAILURE_CODES = [
  'NOT_FOUND',
  'AUTH_FAILED',
  'RATE_LIMITED',
  'CONNECTOR_ERROR',
] as const;

/** `BAD_QUERY`: the service rejects this particular query, and would do so again. */
type CallFailureCode = (typeof HARD_FAILURE_CODES)[number] | 'BAD_QUERY';

interface Failure {
  readonly errorCode: string;
  /** What the model reads. */
  readonly text: string;
}

/** Why a service can't be called at all: no credentials, or no client. */
export const CONNECTION_FAILURES: Readonly<
  Record<ConnectorService, { readonly notConfigured: Failure; readonly unavailable: Failure }>
> = {
  figma: {
    notConfigured: {
      errorCode: 'FIGMA_NOT_CONFIGURED',
      text: 'Figma is not connected. Add your Figma token in Settings.',
    },
    unavailable: {
      errorCode: 'FIGMA_SERVICE_UNAVAILABLE',
      text: 'Figma access is unavailable in this build.',
    },
  },
  slack: {
    notConfigured: {
      errorCode: 'SLACK_NOT_CONFIGURED',
      text: 'Slack is not connected. Connect Slack in Settings.',
    },
    unavailable: {
      errorCode: 'SLACK_SERVICE_UNAVAILABLE',
      text: 'Slack access is unavailable in this build.',
    },
  },
  jira: {
    notConfigured: {
      errorCode: 'JIRA_NOT_CONFIGURED',
      text: 'JIRA is not connected. Add your JIRA credentials (URL, email, API token) in Settings.',
    },
    unavailable: {
      errorCode: 'JIRA_SERVICE_UNAVAILABLE',
      text: 'JIRA access is unavailable in this build.',
    },
  },
  confluence: {
    notConfigured: {
      errorCode: 'CONFLUENCE_NOT_CONFIGURED',
      text: 'Confluence is not connected. Add your Confluence/Atlassian credentials in Settings.',
    },
    unavailable: {
      errorCode: 'CONFLUENCE_SERVICE_UNAVAILABLE',
      text: 'Confluence access is unavailable in this build.',
    },
  },
  brave: {
    notConfigured: {
      errorCode: 'BRAVE_NOT_CONFIGURED',
      text: 'Web search is not configured (no Brave Search API key).',
    },
    unavailable: {
      errorCode: 'WEB_SERVICE_UNAVAILABLE',
      text: 'Web search is unavailable in this build.',
    },
  },
};

/** Words in the messages of clients and services. The first class with a match decides. */
const CLASSES: readonly [CallFailureCode, readonly string[]][] = [
  ['RATE_LIMITED', ['429', 'rate', 'budget']],
  ['AUTH_FAILED', ['401', '403', 'auth']],
  ['NOT_FOUND', ['404', 'not_found']],
  ['BAD_QUERY', ['400', '422']],
];

/** Returns the general class of a failed call, without any content. */
export function classifyError(message: string): CallFailureCode {
  const text = message.toLowerCase();
  const found = CLASSES.find(([, words]) => words.some((word) => text.includes(word)));
  return found?.[0] ?? 'CONNECTOR_ERROR';
}
