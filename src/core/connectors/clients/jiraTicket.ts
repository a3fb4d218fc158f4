import {
  asRecord,
  recordsOf,
  textField,
  textsOf,
  type UnknownRecord,
} from '../../../shared/input.ts';

/** The issue field that contains the story points on most sites. */
const STORY_POINTS_FIELD = 'customfield_10016';

const PLANNING_FIELDS = ['fixVersions', 'issuelinks', 'resolution', 'labels', 'priority'];

export const SEARCH_FIELDS: readonly string[] = [
  'summary',
  'description',
  'status',
  'assignee',
  'created',
  'updated',
  STORY_POINTS_FIELD,
  ...PLANNING_FIELDS,
];

export const TICKET_FIELDS: readonly string[] = [
  'summary',
  'description',
  'status',
  'assignee',
  'updated',
  'parent',
  STORY_POINTS_FIELD,
  ...PLANNING_FIELDS,
];

export const RELATED_FIELDS: readonly string[] = ['summary', 'status', 'resolution'];

/** A parent, or another child of the same parent. */
export interface JiraTicketRef {
  readonly key: string;
  readonly summary?: string | undefined;
  readonly status?: string | undefined;
  readonly resolution?: string | undefined;
}

interface JiraFixVersion {
  readonly name: string;
  readonly releaseDate?: string | undefined;
  readonly released?: boolean | undefined;
}

interface JiraIssueLink {
  /** Read from this ticket's point of view: "blocks", "is blocked by". */
  readonly type: string;
  readonly key: string;
  readonly summary?: string | undefined;
  readonly status?: string | undefined;
}

/** Empty fields are missing. */
export interface JiraPmFields {
  readonly fixVersions?: readonly JiraFixVersion[] | undefined;
  readonly resolution?: string | undefined;
  readonly priority?: string | undefined;
  readonly labels?: readonly string[] | undefined;
  readonly issueLinks?: readonly JiraIssueLink[] | undefined;
}

/** One ticket. Models read its fields in this order. */
export interface JiraTicketView extends JiraPmFields {
  readonly key: string;
  readonly summary: string;
  readonly status: string;
  readonly storyPoints?: number | undefined;
  readonly url: string;
  readonly assignee: string | null;
  /** As sent by the service. */
  readonly updatedAt?: string | undefined;
}

/** Returns the ticket for an issue. `ownKey` is used if the service doesn't name one. */
export function parseTicket(site: string, issue: unknown, ownKey = ''): JiraTicketView {
  const key = textField(issue, 'key') ?? ownKey;
  const fields = asRecord(asRecord(issue)['fields']);
  const storyPoints = fields[STORY_POINTS_FIELD];
  return {
    key,
    summary: textField(fields, 'summary') ?? '',
    status: textField(fields['status'], 'name') ?? 'Unknown',
    storyPoints: typeof storyPoints === 'number' && storyPoints !== 0 ? storyPoints : undefined,
    url: `${site}/browse/${key}`,
    assignee: textField(fields['assignee'], 'displayName') ?? null,
    updatedAt: textField(fields, 'updated'),
    ...parsePmFields(fields),
  };
}

export function parseTicketRef(issue: unknown): JiraTicketRef | undefined {
  const key = filled(issue, 'key');
  if (key === undefined) return undefined;
  const fields = asRecord(asRecord(issue)['fields']);
  return {
    key,
    summary: filled(fields, 'summary'),
    status: filled(fields['status'], 'name'),
    resolution: filled(fields['resolution'], 'name'),
  };
}

export function parsePmFields(fields: UnknownRecord): JiraPmFields {
  const fixVersions = recordsOf(fields['fixVersions']).flatMap((version): JiraFixVersion[] => {
    const name = filled(version, 'name');
    if (name === undefined) return [];
    const { released } = version;
    const isKnown = typeof released === 'boolean';
    const releaseDate = filled(version, 'releaseDate');
    return [{ name, releaseDate, released: isKnown ? released : undefined }];
  });
  return {
    fixVersions: undefinedIfEmpty(fixVersions),
    resolution: filled(fields['resolution'], 'name'),
    priority: filled(fields['priority'], 'name'),
    labels: undefinedIfEmpty(textsOf(fields['labels']).filter((label) => label.trim() !== '')),
    issueLinks: undefinedIfEmpty(recordsOf(fields['issuelinks']).flatMap(parseLink)),
  };
}

function parseLink(link: UnknownRecord): JiraIssueLink[] {
  const side = link['outwardIssue'] ? 'outward' : 'inward';
  const other = parseTicketRef(link[`${side}Issue`]);
  if (!other) return [];
  const type = filled(link['type'], side) ?? filled(link['type'], 'name') ?? 'relates to';
  return [{ type, key: other.key, summary: other.summary, status: other.status }];
}

/** Returns the field if it is a string that isn't blank. */
function filled(value: unknown, name: string): string | undefined {
  const text = textField(value, name);
  return text?.trim() ? text : undefined;
}

function undefinedIfEmpty<Item>(items: readonly Item[]): readonly Item[] | undefined {
  return items.length > 0 ? items : undefined;
}
