/*
 * Lists the work services with a row each, telling whether a key is stored and letting the
 * engineer set or remove it. A tool's description says which fields to ask for and how their
 * values become the one string that its slot holds. After each change the group is refreshed, so
 * the rows follow the key store and keep no state of their own.
 */
import type { ServiceKey } from '../../../../src/secureStore/serviceKeys.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import { el, group, type Group, state } from '../ui.ts';
import { type Connection, type ConnectionField, connectionRow } from './connection.ts';

/** A service whose key is pasted, and how its slot of the key store holds it. */
interface WorkTool {
  readonly name: string;
  readonly service: ServiceKey;
  readonly hint: string;
  readonly what: string;
  readonly fields: readonly ConnectionField[];
  /**
   * Takes the values in the order of `fields`.
   */
  stored(values: readonly string[]): string;
}

const atlassian = (name: string, service: ServiceKey): WorkTool => ({
  name,
  service,
  hint: 'Make an API token in your Atlassian account’s security settings.',
  what: 'the account',
  fields: [
    { label: `${name} site`, placeholder: 'Site, as in your-team.atlassian.net' },
    {
      label: `E-mail address of your ${name} account`,
      placeholder: 'E-mail address of the account',
    },
    { label: `${name} API token`, placeholder: 'API token', isSecret: true },
  ],
  // The names follow the order of `fields` above, so a field that moves there must move here too.
  // The values "site", "mail" and "t" become an object with apiKey "t", serviceUrl "site" and
  // serviceEmail "mail", as JSON.
  stored: ([serviceUrl, serviceEmail, apiKey]) =>
    JSON.stringify({ apiKey, serviceUrl, serviceEmail }),
});

const token = (name: string, service: ServiceKey, label: string, hint: string): WorkTool => ({
  name,
  service,
  hint,
  what: 'the token',
  fields: [{ label, isSecret: true }],
  // A single token is stored as it is, without JSON around it.
  stored: ([value = '']) => value,
});

const JIRA = atlassian('Jira', 'jira');
const CONFLUENCE = atlassian('Confluence', 'confluence');
const FIGMA = token(
  'Figma',
  'figma',
  'Figma token',
  'Paste a personal access token from your Figma settings.',
);
const WEB_SEARCH = token(
  'Web search',
  'brave',
  'Brave Search key',
  'Paste a subscription key of the Brave Search API.',
);

/** The services at work that Kelvo may look into. */
export function workTools({ bridge }: Session): Group {
  // Joins a tool with its present state. `save` and `remove` use `tools`, which is assigned below,
  // so they may run only once the group exists.
  const connection = (tool: WorkTool, isConnected: boolean): Connection => ({
    ...tool,
    isConnected,
    state: isConnected
      ? state(true, 'Connected')
      : el('span', { className: 'quiet' }, 'Not connected'),
    async save(values) {
      await call(bridge.keys.set(tool.service, tool.stored(values)));
      await tools.refresh();
    },
    async remove() {
      await call(bridge.keys.delete(tool.service));
      await tools.refresh();
    },
  });

  const tools = group(
    'Work tools',
    'Keys stay on this computer and are never shown again.',
    async () => {
      const { services } = await call(bridge.keys.status());
      const row = (tool: WorkTool): HTMLElement =>
        connectionRow(connection(tool, services.includes(tool.service)));
      // With a key for Jira alone, the Confluence row says that it is connected through Jira, but
      // `isConnected` stays false because its own slot is empty. A key of its own takes precedence
      // and shows the plain state.
      const confluence = connection(CONFLUENCE, services.includes('confluence'));
      return [
        el(
          'ul',
          { className: 'things' },
          row(JIRA),
          connectionRow(
            // One Atlassian account serves both.
            services.includes('jira') && !confluence.isConnected
              ? { ...confluence, state: state(true, 'Connected with your Jira account') }
              : confluence,
          ),
          row(FIGMA),
          row(WEB_SEARCH),
        ),
      ];
    },
  );
  return tools;
}
