/*
 * Checks that the tool registry agrees with the access table it is built on, and pins what a model
 * gets to see of it. Two helpers pull names out of descriptions and out of the JSON Schema
 * generated from each tool's zod schema, so a renamed or misspelled argument shows up as a failed
 * comparison. The remaining tests compare groups, gating and connected services with the lists
 * that the registry exports.
 */
import { expect, test } from 'vitest';
import * as z from 'zod';

import type { ServiceKey } from '../../data/secureStore/serviceKeys.ts';
import { TOOL_ACCESS, toolsOver } from './definitions/access.ts';
import {
  configuredConnectorToolNames,
  CONNECTOR_TOOLS_BY_SERVICE,
  KELVO_TOOLS,
  REGISTRY_TOOL_NAMES_BY_GROUP,
} from './registry.ts';
import { shortToolName } from './toolTypes.ts';

test('every tool that declares where it looks belongs to one group', () => {
  // Arrays keep duplicates, unlike sets, so a tool placed in two groups fails here. Sorting takes
  // the order of the groups out of the comparison.
  const named = KELVO_TOOLS.map(({ name }) => shortToolName(name));
  expect(named.toSorted()).toEqual(Object.keys(TOOL_ACCESS).toSorted());
});

test('descriptions stay short, and mention only tools and arguments that exist', () => {
  const known = new Set(KELVO_TOOLS.map(({ name }) => shortToolName(name)));
  for (const { description, inputSchema } of KELVO_TOOLS) {
    // Every model request includes every description.
    expect(description.length).toBeLessThanOrEqual(700);
    // The input side of a schema is what a caller has to satisfy: an argument with a default
    // counts as optional there.
    const schema = z.toJSONSchema(inputSchema, { io: 'input' });
    // Descriptions are dropped before collecting the tool's own names. Otherwise a wrong name in
    // an argument's description would vouch for itself.
    const withoutTexts = JSON.stringify(schema, (key, value: unknown) =>
      key === 'description' ? undefined : value,
    );
    const own = new Set(namesIn(withoutTexts));
    // Here the descriptions of the arguments are included, so they are checked as strictly as the
    // tool's own.
    const named = namesIn(description + JSON.stringify(schema));
    expect(named.filter((name) => !known.has(name) && !own.has(name))).toEqual([]);
  }
});

/** Returns everything written with underscores. */
function namesIn(text: string): string[] {
  // Needs at least two lower-case parts joined by single underscores: "read_file" is found, while
  // "grep", "repoId" and "mcp__kelvo__update" are not. Without a match, `match` returns null,
  // hence the empty list.
  return text.match(/\b[a-z]+(?:_[a-z]+)+\b/g) ?? [];
}

test('models are offered these arguments', () => {
  const list = KELVO_TOOLS.map(({ name, inputSchema }) => {
    const offered = argumentsIn(z.toJSONSchema(inputSchema, { io: 'input' }));
    return `${shortToolName(name)}: ${offered || 'none'}`;
  });
  // The lines follow the order of the registry's groups, so moving a group or a tool changes this
  // snapshot as much as renaming an argument does.
  expect(list.join('\n')).toMatchInlineSnapshot(`
    "get_upcoming_meetings: rangeHours?, limit?
    list_repositories: none
    grep: pattern, repoId?, path?, glob?, type?, output_mode?, -A?, -B?, -C?, context?, -n?, -i?, -o?, head_limit?, offset?, multiline?
    glob: pattern, path?, maxResults?
    read_file: repoId?, path, offset?, limit?
    git_log: repoId?, branch?, limit?, path?
    get_compact_repo_map: none
    list_figma_frame_candidates: query, fileKey?
    get_figma_comments: query?, fileKey?, limit?
    render_figma_frame: nodeId, fileKey?
    slack_search: query, count?
    slack_read_thread: channel, ts
    search_jira: query
    search_confluence: query
    get_jira_ticket: key
    get_confluence_page: id
    get_my_jira_projects: none
    get_my_confluence_spaces: none
    web_search: query, count?
    write_handoff: filename, content
    update: filename, old_string, new_string, replace_all?
    emit_surfacing_card: type, title, sections { heading?, items, source? }, diagrams? { label?, content }, sideBySideDiagrams? { left { label?, content }, right { label?, content } }, supersedes?
    emit_card_reply: content?, sections { heading?, items }, diagrams? { label?, content }
    emit_briefing: context, recentActivity, keyItems, openThreads, headsUp
    search_past_meetings: query, dateFrom?, dateTo?
    get_meeting_detail: meetingId
    list_recent_meetings: limit?, dateFrom?, dateTo?
    search_transcript: query?, speaker?, meetingId?, dateFrom?, dateTo?, contextLines?, offset?
    list_action_items: dateFrom?, dateTo?
    record_context_note: kind, section, content, supersedes?, sourceMeetingId?
    emit_mobile_answer: spokenAnswer, answerMarkdown, freshnessNote
    browse_business_tool: question, url?
    get_coding_session: ticketKey?"
  `);
});

/** Returns their names, with a question mark after those that are optional. */
function argumentsIn({ properties, items, required = [] }: z.core.JSONSchema.JSONSchema): string {
  // A list is described by its elements, which is how "sections" gets the fields of one section.
  // Elements that are plain texts have no properties and give an empty string.
  if (typeof items === 'object' && !Array.isArray(items)) return argumentsIn(items);
  return Object.entries(properties ?? {})
    .map(([name, field]) => {
      // JSON Schema also allows true or false in place of a schema, and those have no fields to
      // read.
      const inner = typeof field === 'object' ? argumentsIn(field) : '';
      // Braces appear only around nested fields: "diagrams? { label?, content }", but just
      // "query".
      return name + (required.includes(name) ? '' : '?') + (inner && ` { ${inner} }`);
    })
    .join(', ');
}

test('only what writes outside the program’s own memory waits for the engineer', () => {
  const gated = KELVO_TOOLS.filter((tool) => tool.gated).map(({ name }) => name);
  // The first comparison ties gating to the handoff group, the second pins its members. A gated
  // tool added to that group would pass the first and fail the second.
  expect(gated).toEqual(REGISTRY_TOOL_NAMES_BY_GROUP.handoff);
  expect(gated).toEqual(['mcp__kelvo__write_handoff', 'mcp__kelvo__update']);
});

test('the tools of a group look where the group is meant to', () => {
  const { meetings, repo, connector } = REGISTRY_TOOL_NAMES_BY_GROUP;
  // Compared as sets, because only membership matters here, not the order in which either side
  // lists its tools.
  expect(new Set(toolsOver('archive'))).toEqual(new Set(meetings));
  expect(new Set(toolsOver('repo'))).toEqual(new Set(repo));
  expect(new Set(Object.values(CONNECTOR_TOOLS_BY_SERVICE).flat())).toEqual(new Set(connector));
});

test('a run is offered the connector tools whose credentials exist at that moment', () => {
  const { figma, slack, jira, confluence, brave } = CONNECTOR_TOOLS_BY_SERVICE;
  const account = { apiKey: 'key', serviceUrl: 'acme', serviceEmail: 'a@b.example' };
  const keys: Partial<Record<ServiceKey, string>> = {};
  // Looks the key up at the time of the call, so the changes made to `keys` below take effect
  // without a new store.
  const keyStore = { get: (service: ServiceKey) => keys[service] ?? null };
  expect(configuredConnectorToolNames(undefined)).toEqual([]);
  keys.brave = 'key';
  keys.jira = JSON.stringify(account);
  // One stored account serves both Jira and Confluence, so two keys yield the tools of three
  // services.
  expect(configuredConnectorToolNames(keyStore)).toEqual([...jira, ...confluence, ...brave]);
  delete keys.brave;
  // An account without an email address no longer counts, which removes the tools of both services
  // at once.
  keys.jira = JSON.stringify({ ...account, serviceEmail: '' });
  keys.slack_session = 'not JSON';
  keys.slack = 'token';
  keys.figma = 'token';
  // The unreadable session doesn't get in the way of the Slack token. Figma comes first although
  // its key was set last: the order isn't that of the keys.
  expect(configuredConnectorToolNames(keyStore)).toEqual([...figma, ...slack]);
});
