/*
 * Answers requests under `/rest/api/3/` from the fixed lists of tickets and projects. A request
 * passes the path check and the account check, then its first path segment picks search, projects
 * or one ticket. Each ticket has two shapes: `searchable` flattens it for the query, while `issue`
 * builds the nested object of the replies, so a new field may be needed in both. The one state
 * that changes is the map of edited descriptions, which a PUT fills and later replies read.
 */
import { asRecord, textField, textsOf } from '../../src/shared/input.ts';
import { localDay, toLocalISO } from '../../src/shared/localTime.ts';
import type { HttpReply, SeenRequest } from '../models/scriptedServer.ts';
import { isAtlassianAccount } from './atlassianAccount.ts';
import { MIRA } from './people.ts';
import { parseQuery, type Searchable } from './queries.ts';
import type { Ticket } from './ticket.ts';
import { PROJECTS, TICKETS } from './tickets.ts';

const ROOT = '/rest/api/3/';

/**
 * Lower case, like the keys of `searchable`, which supplies the values. Each string is split by
 * itself, so none needs a comma at its end.
 */
const FIELDS = [
  'key,issuekey,id,project,summary,description,text,type,issuetype,status,statuscategory,priority',
  'assignee,reporter,resolution,labels,parent,fixversion,created,updated,comment,sprint',
].flatMap((names) => names.split(','));

/** Descriptions that have been changed since the start, by key. */
const edited = new Map<string, unknown>();

/** The issue tracker: search by JQL, single tickets with their comments, and projects. */
export function answerTracker(request: SeenRequest): HttpReply | undefined {
  if (!request.path.startsWith(ROOT)) return undefined;
  if (!isAtlassianAccount(request)) {
    return { status: 401, body: 'Client must be authenticated to access this resource.' };
  }
  // Splits before it decodes, so that an encoded slash stays inside its segment.
  // `issue/ORD-421/comment` gives the resource `issue`, the key and the part `comment`.
  const [resource, key, part] = request.path.slice(ROOT.length).split('/').map(decodeURIComponent);
  // Further segments don't matter here: `search/jql` is answered in the same way as `search`.
  if (resource === 'search') return search(request.json);
  if (resource === 'project') {
    return { status: 200, body: { total: PROJECTS.length, isLast: true, values: PROJECTS } };
  }
  // Lower-case keys are found too. The 404 below covers both an unknown key and an unknown
  // resource.
  const ticket = TICKETS.find((each) => each.key === key?.toUpperCase());
  if (resource !== 'issue' || !ticket) {
    const messages = ['Issue does not exist or you do not have permission to see it.'];
    return { status: 404, body: { errorMessages: messages, errors: {} } };
  }
  if (part === 'comment') return { status: 200, body: commentsOf(ticket) };
  if (request.method === 'PUT') {
    // Kept as it was sent, which is why `issue` returns it without a call of `document`. Other
    // fields of the request are ignored, and the answer is 204 all the same.
    edited.set(ticket.key, asRecord(asRecord(request.json)['fields'])['description']);
    return { status: 204, body: '' };
  }
  return { status: 200, body: issue(ticket, request.query.get('fields')?.split(',')) };
}

function search(body: unknown): HttpReply {
  // Parsing, matching and sorting all happen inside the `try`, so an error in the query becomes a
  // 400 with its message.
  try {
    const query = parseQuery(textField(body, 'jql') ?? '', FIELDS, MIRA.name);
    const found = TICKETS.filter((ticket) => query.matches(searchable(ticket)));
    const { maxResults, fields } = asRecord(body);
    // Sorts before it cuts, so that the page holds the first tickets of the whole order. With 60
    // matches and no `maxResults`, the page has 50 and `isLast` is false.
    const page = query.sort(found, searchable).slice(0, Number(maxResults ?? 50));
    const issues = page.map((ticket) => issue(ticket, textsOf(fields)));
    return { status: 200, body: { issues, isLast: page.length === found.length } };
  } catch (error) {
    const messages = [`Error in the JQL Query: ${(error as Error).message}`];
    return { status: 400, body: { errorMessages: messages, errors: {} } };
  }
}

function issue(ticket: Ticket, requestedFields?: readonly string[]) {
  const all: Record<string, unknown> = {
    ...relatedFields(ticket),
    issuetype: { name: ticket.type },
    description: edited.get(ticket.key) ?? document(ticket.description),
    assignee: ticket.assignee ? { displayName: ticket.assignee } : null,
    created: jiraTime(ticket.created),
    updated: jiraTime(ticket.updated),
    customfield_10016: ticket.storyPoints ?? null,
    fixVersions: ticket.isForNextRelease ? [nextRelease()] : [],
    labels: ticket.labels ?? [],
    parent: ticket.parent ? related(ticket.parent) : undefined,
    issuelinks: linksOf(ticket),
  };
  // Names are compared exactly, and unknown ones are ignored. `id` and `key` stand outside the
  // fields, so a reply has them whatever was asked for.
  const fields = requestedFields
    ? Object.fromEntries(Object.entries(all).filter(([name]) => requestedFields.includes(name)))
    : all;
  return { id: idOf(ticket), key: ticket.key, fields };
}

/**
 * The short form that parents and linked tickets get. It has no links of its own, so two tickets
 * that refer to each other can't lead to endless nesting.
 */
function relatedFields(ticket: Ticket) {
  return {
    summary: ticket.summary,
    status: { name: ticket.status },
    priority: { name: ticket.priority },
    resolution: ticket.resolution ? { name: ticket.resolution } : null,
  };
}

/**
 * Undefined for a key that no ticket has.
 */
function related(key: string) {
  const ticket = TICKETS.find((each) => each.key === key);
  return ticket && { id: idOf(ticket), key, fields: relatedFields(ticket) };
}

function linksOf(ticket: Ticket) {
  const type = { name: 'Blocks', inward: 'is blocked by', outward: 'blocks' };
  // Only the blocking ticket records a link; the other direction is derived here. If A lists B in
  // `blocks`, A shows B as its `outwardIssue` and B shows A as its `inwardIssue`.
  const blockedBy = TICKETS.filter((each) => each.blocks?.includes(ticket.key));
  return [
    ...(ticket.blocks ?? []).map((key) => ({ type, outwardIssue: related(key) })),
    ...blockedBy.map(({ key }) => ({ type, inwardIssue: related(key) })),
  ];
}

/** Releases are on Tuesdays. */
function nextRelease() {
  const date = new Date();
  // Sunday is 0 and Tuesday 2. On a Monday, (9 - 1) % 7 gives 1 day; on a Tuesday the remainder is
  // 0, and `|| 7` moves on to the next week. `setDate` carries over into the next month.
  date.setDate(date.getDate() + ((9 - date.getDay()) % 7 || 7));
  return { name: `orders-${localDay(date)}`, releaseDate: localDay(date), released: false };
}

function commentsOf({ comments = [] }: Ticket) {
  return {
    total: comments.length,
    comments: comments.map(({ author, created, text }) => ({
      author: { displayName: author },
      created: jiraTime(created),
      body: document([text]),
    })),
  };
}

/**
 * Makes one paragraph node of each string, as Atlassian's document format wants it.
 */
function document(paragraphs: readonly string[]) {
  const content = paragraphs.map((text) => ({
    type: 'paragraph',
    content: [{ type: 'text', text }],
  }));
  return { type: 'doc', version: 1, content };
}

function searchable(ticket: Ticket): Searchable {
  const { key, summary, description, comments = [], status } = ticket;
  // Both of these statuses fall into the category `To Do`. `Done` is its own, and any other status
  // counts as `In Progress`.
  const isOpen = status === 'Backlog' || status === 'To Do';
  // The hyphen belongs to the comparison, so that a project whose key merely begins like another's
  // doesn't match.
  const project = PROJECTS.find((each) => key.startsWith(`${each.key}-`));
  const commentTexts = comments.map(({ text }) => text);
  return {
    key,
    issuekey: key,
    id: idOf(ticket),
    project: project && [project.key, project.name],
    summary,
    description: description.join('\n'),
    comment: commentTexts,
    text: [summary, ...description, ...commentTexts],
    type: ticket.type,
    issuetype: ticket.type,
    status,
    statuscategory: status === 'Done' ? 'Done' : isOpen ? 'To Do' : 'In Progress',
    priority: ticket.priority,
    assignee: ticket.assignee,
    reporter: ticket.reporter,
    resolution: ticket.resolution ?? 'Unresolved',
    labels: ticket.labels,
    parent: ticket.parent,
    fixversion: ticket.isForNextRelease ? nextRelease().name : undefined,
    created: ticket.created.toISOString(),
    updated: ticket.updated.toISOString(),
  };
}

/**
 * Derived from the position: the first ticket is 10000. `indexOf` compares by identity, so pass an
 * object out of `TICKETS`, not a copy. Reordering the list changes the ids.
 */
function idOf(ticket: Ticket): string {
  return String(10_000 + TICKETS.indexOf(ticket));
}

/** For example 2026-06-01T12:00:00.000+1000. */
function jiraTime(date: Date): string {
  // Puts in the milliseconds and takes the colon out of the offset: `12:00:00+10:00` becomes
  // `12:00:00.000+1000`.
  return toLocalISO(date).replace(/([+-]\d\d):(\d\d)$/, '.000$1$2');
}
