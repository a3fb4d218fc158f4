import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { WebSearchService } from './clients/brave.ts';
import type { ConfluenceService } from './clients/confluence.ts';
import type { FigmaService } from './clients/figma.ts';
import type { JiraService } from './clients/jira.ts';
import type { SlackService } from './clients/slack.ts';
import type { EgressPolicy } from './egressScrub.ts';

/** What the engineer connects, each with credentials of its own. */
export type ConnectorService = 'figma' | 'slack' | 'jira' | 'confluence' | 'brave';

/** Where credentials are read from, at every call: a change in the settings counts at once. */
export type CredentialSource = Pick<SecureKeyStore, 'get'>;

/** What one run hands to its connector tools. Without a client its tools say so. */
export interface ConnectorDeps {
  readonly keyStore?: CredentialSource | undefined;
  readonly figma?: FigmaService | undefined;
  readonly slack?: SlackService | undefined;
  readonly jira?: JiraService | undefined;
  readonly confluence?: ConfluenceService | undefined;
  readonly web?: WebSearchService | undefined;
  /** The design file of a call that names none. */
  readonly defaultFigmaFileKey?: string | undefined;
  /** Asked before each web search; it may take a while to learn the engineer's projects. */
  readonly egressPolicy?: (() => Promise<EgressPolicy>) | undefined;
}
