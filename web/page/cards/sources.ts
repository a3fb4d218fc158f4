import type { ConnectorService } from '../../../src/core/connectors/connectorDeps.ts';
import type { SectionSource } from '../../../src/data/memory/card.ts';
import { type CardForm, contentPieces, leftOut } from '../../../src/data/memory/cardContents.ts';
import type { ServiceKey } from '../../../src/data/secureStore/serviceKeys.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import type { CardContent } from './meetingCard.ts';

/** Where a section comes from, worded for use in a sentence. What Kelvo concluded has no source. */
const NAMES: Readonly<Record<SectionSource, string>> = {
  transcript: 'this meeting',
  screen: 'the shared screen',
  jira: 'Jira',
  confluence: 'Confluence',
  slack: 'Slack',
  figma: 'Figma',
  repo: 'code',
  archive: 'past meetings',
  memory: 'your project memory',
  inferred: '',
};

/** Shown next to a heading. */
export function sourceLabel(source: SectionSource | undefined): string {
  const name = (source && NAMES[source]) ?? '';
  return name.charAt(0).toUpperCase() + name.slice(1);
}

const AND = new Intl.ListFormat('en-GB');
const OR = new Intl.ListFormat('en-GB', { type: 'disjunction' });

const SOURCES: CardForm<string> = {
  sections: (sections) => sections.flatMap(({ source }) => (source && NAMES[source]) || []),
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

/** For example "From Jira, code and past meetings". Empty if the card names no source. */
export function fromSources(content: CardContent): string {
  const names = new Set(contentPieces(content, SOURCES));
  return names.size > 0 ? `From ${AND.format(names)}` : '';
}

/** The work tools that cards name, each with the keys that connect it. */
const WORK_TOOLS: Readonly<
  Record<ConnectorService, { name: string; keys: readonly ServiceKey[] } | undefined>
> = {
  jira: { name: NAMES.jira, keys: ['jira'] },
  // Both use the same account.
  confluence: { name: NAMES.confluence, keys: ['confluence', 'jira'] },
  slack: { name: NAMES.slack, keys: ['slack', 'slack_session'] },
  // Design files take too long.
  figma: undefined,
  brave: undefined,
};

/** Returns the sources that cards can use now. */
export async function connectedSources({ bridge }: Session): Promise<readonly string[]> {
  const [{ services, unusable = [] }, { repos }] = await Promise.all([
    call(bridge.keys.status()).catch(() => ({ services: [], unusable: [] })),
    call(bridge.repos.list()).catch(() => ({ repos: [] })),
  ]);
  const usable = (services as ServiceKey[]).filter((key) => !unusable.includes(key));
  return [
    ...Object.values(WORK_TOOLS).flatMap((tool) =>
      tool?.keys.some((key) => usable.includes(key)) ? tool.name : [],
    ),
    ...(repos.length > 0 ? ['code'] : []),
    'past meetings',
  ];
}

export const lookingIn = (sources: readonly string[]): string =>
  `Looking in ${AND.format(sources)}`;
export const nothingIn = (sources: readonly string[]): string =>
  `Nothing in ${OR.format(sources)} answers this.`;
