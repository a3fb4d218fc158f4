import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { WebSearchService } from './clients/brave.ts';
import type { ConfluenceService } from './clients/confluence.ts';
import type { FigmaService } from './clients/figma.ts';
import type { JiraService } from './clients/jira.ts';
import type { SlackService } from './clients/slack.ts';
import type { EgressPolicy } from './egressScrub.ts';

/** What the engineer can connect. Each service has its own credentials. */
export type ConnectorService = 'figma' | 'slack' | 'jira' | 'confluence' | 'brave';

/** Where credentials are read at every call, so that changed settings apply immediately. */
export type CredentialSource = Pick<SecureKeyStore, 'get'>;

export interface ConnectorClients {
  readonly figma: FigmaService;
  readonly slack: SlackService;
  readonly jira: JiraService;
  readonly confluence: ConfluenceService;
  readonly web: WebSearchService;
}

type Maybe<Members> = { readonly [Name in keyof Members]?: Members[Name] | undefined };

/** What a run passes to its connector tools. If a client is missing, its tools say so. */
export interface ConnectorDeps extends Maybe<ConnectorClients> {
  readonly keyStore?: CredentialSource | undefined;
  /** The design file for calls that don't name one. */
  readonly defaultFigmaFileKey?: string | undefined;
  /** Called before each web search. It may take a while to look up the engineer's projects. */
  readonly egressPolicy?: (() => Promise<EgressPolicy>) | undefined;
}
