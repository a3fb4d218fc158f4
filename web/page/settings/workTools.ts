/*
 * Draws the rows for the services that Kelvo may search, and translates between their forms and
 * the slots of the key store. The tools with pasted keys are plain descriptions: connectionRow
 * collects the field values in order, and the tool's slots function turns them into pairs that are
 * set or deleted. Slack has no fields and signs in through the bridge instead. After a change, the
 * group is drawn again from the key store's status.
 */
import { normalizeAtlassianBaseUrl } from '../../../src/core/connectors/clients/atlassianAddress.ts';
import type { ConnectorService } from '../../../src/core/connectors/connectorDeps.ts';
import type { ServiceKey } from '../../../src/data/secureStore/serviceKeys.ts';
import { el, quiet } from '../../../src/ui/elements.ts';
import { note } from '../../../src/ui/messages.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import { group, type Group, state } from '../ui.ts';
import { type Connection, type ConnectionField, connectionRow } from './connection.ts';

/** A service whose key is pasted, and how it is stored in the slots of the key store. */
interface WorkTool {
  readonly name: string;
  /**
   * The slot that decides whether the row counts as connected, even if the tool fills others too,
   * as Figma does.
   */
  readonly service: ServiceKey;
  readonly hint: string;
  readonly action: string;
  readonly fields: readonly ConnectionField[];
  /** Empty values aren't stored. */
  slots(values: readonly string[]): readonly (readonly [ServiceKey, string])[];
}

const atlassian = (name: string, service: ServiceKey): WorkTool => ({
  name,
  service,
  hint: 'Make an API token in your Atlassian account’s security settings.',
  action: 'Save the account',
  fields: [
    {
      label: `${name} site`,
      placeholder: 'Site, for example your-team.atlassian.net',
      format: {
        // The same function prepares the site for storing, so the form and the stored account
        // agree on which sites are valid.
        accepts: (site) => normalizeAtlassianBaseUrl(site) !== null,
        words: `Your team’s site at Atlassian, for example your-team.atlassian.net. Kelvo can’t use a ${name} server of your own.`,
      },
    },
    {
      label: `E-mail address of your ${name} account`,
      placeholder: 'E-mail address of the account',
      format: {
        accepts: (address) => /^[^\s@]+@[^\s@]+$/.test(address),
        words: 'The e-mail address with which you sign in there',
      },
    },
    { label: `${name} API token`, placeholder: 'API token', isSecret: true },
  ],
  // Called with an empty list too, when the account is removed and only the name of the slot
  // matters, so the site needs a default.
  slots: ([site = '', serviceEmail, apiKey]) => {
    // People paste the address of whichever page they are on.
    const serviceUrl = normalizeAtlassianBaseUrl(site);
    // All three values share one slot as JSON text, which is never empty, so saving always sets
    // it.
    return [[service, JSON.stringify({ apiKey, serviceUrl, serviceEmail })]];
  },
});

const token = (name: string, service: ServiceKey, label: string, hint: string): WorkTool => ({
  name,
  service,
  hint,
  action: 'Save the token',
  fields: [{ label, isSecret: true }],
  slots: ([value = '']) => [[service, value]],
});

const JIRA = atlassian('Jira', 'jira');
const CONFLUENCE = atlassian('Confluence', 'confluence');
const FIGMA_TOKEN = token(
  'Figma',
  'figma',
  'Figma token',
  'Paste a personal access token from your Figma settings.',
);
const FIGMA_FILE = /(?:file|design|proto|board)\/(\w+)/;
const FIGMA: WorkTool = {
  ...FIGMA_TOKEN,
  fields: [
    {
      label: 'Link of your usual Figma file',
      placeholder: 'Link of your usual Figma file, if there is one',
      isOptional: true,
      format: {
        // Takes a bare key such as AbC123, or a link that contains one. The link pattern isn't
        // anchored, so spaces need a separate test.
        accepts: (file) => /^\w+$/.test(file) || (FIGMA_FILE.test(file) && !/\s/.test(file)),
        words: 'The link of a single file, as copied in Figma or from the browser',
      },
    },
    ...FIGMA_TOKEN.fields,
  ],
  // Takes the key out of a link: design/AbC123/Board gives AbC123. A bare key doesn't match the
  // pattern and is stored as it is. An empty field stays empty, which deletes a file key saved
  // earlier.
  slots: ([file = '', value = '']) => [
    ['figma', value],
    ['figma_file_key', FIGMA_FILE.exec(file)?.[1] ?? file],
  ],
};
const WEB_SEARCH = token(
  'Web search',
  'brave',
  'Brave Search key',
  'Paste a subscription key of the Brave Search API.',
);

const words = (text: string): HTMLElement => el('span', { className: 'quiet' }, text);
const notConnected = (): HTMLElement => words('Not connected');

/** The work tools that Kelvo may search. */
export function workTools({ bridge }: Session): Group {
  const refresh = (): Promise<void> => tools.refresh();
  const connection = (tool: WorkTool, isConnected: boolean): Connection => ({
    ...tool,
    isConnected,
    // The service hasn't been asked yet whether it accepts the key.
    state: isConnected ? words('Key saved') : notConnected(),
    async save(values) {
      for (const [service, value] of tool.slots(values)) {
        await call(value === '' ? bridge.keys.delete(service) : bridge.keys.set(service, value));
      }
    },
    async remove() {
      for (const [service] of tool.slots([])) await call(bridge.keys.delete(service));
    },
    refresh,
  });

  const slack = (isConnected: boolean): Connection => ({
    name: 'Slack',
    isConnected,
    state: isConnected ? state(true, 'Connected') : notConnected(),
    hint: 'Slack opens in a separate window. Sign in there as you would in a browser.',
    fields: [],
    action: isConnected ? 'Sign in again' : 'Sign in to Slack',
    loss: 'Until then, cards and briefings leave your channels out.',
    async save(_values, signal) {
      // Registered before the call that is awaited, so Cancel or Escape can still end a sign-in
      // that is under way.
      signal.addEventListener('abort', () => void call(bridge.cancelSlack()).catch(note));
      await call(bridge.connectSlack());
    },
    async remove() {
      // The row counts as connected while any slot beginning with “slack” is filled, so both have
      // to go.
      await call(bridge.keys.delete('slack_session'));
      await call(bridge.keys.delete('slack'));
    },
    refresh,
  });

  const tools = group(
    'Work tools',
    'Keys stay on this computer and are never shown again.',
    async () => {
      const { services, unusable = [] } = await call(bridge.keys.status());
      const works = (service: ServiceKey): boolean =>
        services.includes(service) && !unusable.includes(service);
      // Later spreads win: the tool's normal state, then the warning about its site, then the
      // change from the caller. So while Jira works, Confluence shows the Jira account even if its
      // own site is unusable.
      const row = (tool: WorkTool, change: Partial<Connection> = {}): HTMLElement =>
        connectionRow({
          ...connection(tool, services.includes(tool.service)),
          ...(unusable.includes(tool.service) && {
            state: state(false, 'Kelvo can’t use this site'),
          }),
          ...change,
        });
      const rows: Readonly<Record<ConnectorService, HTMLElement>> = {
        jira: row(JIRA),
        confluence: row(
          CONFLUENCE,
          // Both use the same Atlassian account.
          works('jira') && !works('confluence')
            ? { state: words('With your Jira account'), opens: 'Change' }
            : {},
        ),
        slack: connectionRow(slack(services.some((service) => service.startsWith('slack')))),
        figma: row(FIGMA),
        brave: row(WEB_SEARCH),
      };
      // The hint about testing needs a filled slot that has a row here, other than Slack: jira is
      // enough, figma_file_key alone is not.
      return [
        el('ul', { className: 'things' }, ...Object.values(rows)),
        services.some((service) => service !== 'slack' && Object.hasOwn(rows, service)) &&
          quiet(
            'Keys aren’t tested when you save them. To see whether one works, ',
            el('a', { href: '#chat' }, 'ask in the chat'),
            ' for something from that tool, such as a ticket.',
          ),
      ];
    },
  );
  return tools;
}
