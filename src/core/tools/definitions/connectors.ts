/*
 * Declares the read-only tools for Figma, Slack, Jira, Confluence and web search, pairing the text
 * and argument shape that a model sees with the function that does the work. A call enters through
 * the `execute` that defineTool builds, passes withConnectors, which picks the connectors out of
 * the run's dependencies, and its ToolResult is then turned into content. The tools keep no state
 * here; they build on each other through the model, which takes a `nodeId`, key or page id from
 * one result into the next call. A tool's name must also have its line in TOOL_ACCESS, or the list
 * doesn't compile.
 */
import * as z from 'zod';

import type { UnknownRecord } from '../../../shared/input.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import {
  getConfluencePageImpl,
  getMyConfluenceSpacesImpl,
  searchConfluenceImpl,
} from '../../connectors/confluenceTools.ts';
import type { ConnectorDeps } from '../../connectors/connectorDeps.ts';
import {
  getFigmaCommentsImpl,
  listFigmaFrameCandidatesImpl,
  renderFigmaFrameImpl,
} from '../../connectors/figmaTools.ts';
import {
  getJiraTicketImpl,
  getMyJiraProjectsImpl,
  searchJiraImpl,
} from '../../connectors/jiraTools.ts';
import { slackReadThreadImpl, slackSearchImpl } from '../../connectors/slackTools.ts';
import { webSearchImpl } from '../../connectors/webSearchTool.ts';
import { defineTool, type RegisteredTool } from '../defineTool.ts';
import type { RegistryDeps } from '../toolTypes.ts';

/**
 * Adapts a connector function to the `run` that defineTool expects, handing it just the connectors
 * instead of all dependencies. If the run has none, `call` still gets an empty object:
 * execute(args) without deps becomes call(args, {}), so each function has to cope with a connector
 * that is absent. The arguments go through as they came, because defineTool publishes the schema
 * but doesn't parse with it. Types, ranges and defaults such as "Default 20" are therefore up to
 * the called function. A rejected promise isn't caught here or in defineTool, so a failure that
 * the model should read must be returned as a ToolResult.
 */
const withConnectors =
  (call: (args: UnknownRecord, deps: ConnectorDeps) => Promise<ToolResult>) =>
  (args: UnknownRecord, { connectors = {} }: RegistryDeps): Promise<ToolResult> =>
    call(args, connectors);

/**
 * Shared by the three Figma tools, so that they describe the same fallback. The schema only
 * permits leaving the key out and fills nothing in: a call with just a `query` reaches the Figma
 * function without `fileKey`, and the default file has to be found there. An empty string also
 * fits this schema, so it can't be relied on to mean a usable key. A change to this wording should
 * be matched in the three tool descriptions, which state the fallback again in their own words.
 */
const fileKey = z
  .string()
  .optional()
  .describe('Figma file key. Omit it for the configured default file.');

/** All of them only read. */
export const CONNECTOR_TOOLS: readonly RegisteredTool[] = [
  defineTool({
    name: 'mcp__kelvo__list_figma_frame_candidates',
    description:
      'Lists the frames of a Figma file whose names match a topic: the entry point when a design or a frame is referenced by name. The matches are ROUTING HINTS, NOT facts about the design: frame, page and layer names often survive from copied or deleted designs. Pick the most relevant candidates and call render_figma_frame with their `nodeId` to see what is really there; never quote frame names as design content. Without `fileKey` the configured default Figma file is used.',
    input: {
      query: z
        .string()
        .describe(
          'Topic to match against frame and page names. Broad terms work best, since names are unreliable.',
        ),
      fileKey,
    },
    run: withConnectors(listFigmaFrameCandidatesImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__get_figma_comments',
    description:
      'Fetches recent comments on a Figma file: a timestamped secondary source that reflects real team discussion. `query` narrows them to a topic. Without `fileKey` the configured default Figma file is used.',
    input: {
      query: z
        .string()
        .optional()
        .describe(
          'Only comments that contain this text, in any case. Omit it for the most recent comments.',
        ),
      fileKey,
      limit: z.number().optional().describe('Most comments to return. Default 10.'),
    },
    run: withConnectors(getFigmaCommentsImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__render_figma_frame',
    description:
      'Renders a single Figma frame as a PNG at 2x scale, so that you can see what is on the canvas: this, and not frame names, grounds answers about a design. Takes the node id of one frame, from list_figma_frame_candidates or the `node-id` of a Figma link; render one frame at a time. Without `fileKey` the configured default Figma file is used.',
    input: {
      nodeId: z
        .string()
        .describe('Node id of the frame, such as "12:345", or "12-345" as in a link.'),
      fileKey,
    },
    run: withConnectors(renderFigmaFrameImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__slack_search',
    description:
      'Searches Slack messages across the channels that the user can access. Call it for unstructured team discussion that JIRA/Confluence would not have: concerns raised in a channel, ad-hoc decisions in threads. The budget is TIGHT, 1/min and 12/hr per user: call it only on an explicit Slack-shaped trigger (a #channel, "someone posted…", a reference to a thread, a slack.com link) or when Slack is the only plausible source, and keep queries specific. Returns matching messages with their permalinks.',
    input: {
      query: z
        .string()
        .describe(
          'Slack search query. Takes the modifiers in:#channel, from:@user, before:YYYY-MM-DD and has:link.',
        ),
      count: z.number().optional().describe('Most results to return. Default 20.'),
    },
    run: withConnectors(slackSearchImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__slack_read_thread',
    description:
      'Reads the full thread of a Slack message. Use it when the user references a specific permalink, or after slack_search returned a hit and you need the whole conversation.',
    input: {
      channel: z.string().describe('Slack channel id, such as "C04ABC123".'),
      ts: z
        .string()
        .describe('Timestamp of the thread\'s parent message, such as "1718000000.123456".'),
    },
    run: withConnectors(slackReadThreadImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__search_jira',
    description:
      'Searches the user\'s JIRA: call it for tickets, current status, assignees or sprint scope. Write JQL directly for a scoped search, such as `assignee = currentUser() AND status IN ("To Do", "In Progress")`; plain text is allowed but gives a noisy full-text search, so prefer JQL. Atlassian removed name-based lookups in 2019: use `currentUser()` or an opaque account id, NEVER a display name. When you know no project to scope to, call get_my_jira_projects first. Results are summaries: to read a ticket\'s description body, call get_jira_ticket with its key.',
    input: {
      query: z
        .string()
        .describe(
          'A JQL query (preferred), or plain-text keywords, which become a full-text search.',
        ),
    },
    run: withConnectors(searchJiraImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__search_confluence',
    description:
      'Searches the user\'s Confluence for documents, RFCs or written decisions. To find a document by topic pass 2-4 plain keywords: page titles come first, with high precision, and a noisy full-text search only when no title matches (`matchedOn` says which answered). Keep CQL for scoped searches, such as `space = ENG AND text ~ "retry"`; a bare `text ~` search floods you with loosely related pages. Use `currentUser()` or an account id, never a display name. No space in mind? Call get_my_confluence_spaces. Results carry an `id` and an excerpt of about 200 characters: read the body with get_confluence_page.',
    input: {
      query: z
        .string()
        .describe('A CQL query, or plain-text keywords, which become a search for pages.'),
    },
    run: withConnectors(searchConfluenceImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__get_jira_ticket',
    description:
      'Reads one JIRA ticket in full: its description body, not only the summary that search_jira returns. Call it after search_jira when the ticket MATTERS to the discussion: a summary line rarely grounds a claim about scope, acceptance criteria or what the ticket asks for. Takes the key, such as QPX-17523. It is the ONLY way to read a ticket body: read_file cannot open JIRA tickets. Mind `updatedAt`: abandoned tickets keep their status and assignee forever, so weigh a status against when the ticket was last touched; one untouched for months tells what someone once started, not what anyone does now.',
    input: { key: z.string().describe('JIRA ticket key, such as QPX-17523.') },
    run: withConnectors(getJiraTicketImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__get_confluence_page',
    description:
      'Reads one Confluence page in full: its whole body, not the excerpt of about 200 characters that search_confluence returns. Call it when a hit looks like the document that answers the question: excerpts routinely leave out the decision, the number or the caveat you need. Takes the page `id` from a search_confluence result. It is the ONLY way to read a page body: read_file cannot open Confluence pages. The staleness caveat still applies: a full page can be confidently wrong when a later meeting decision superseded it.',
    input: {
      id: z
        .string()
        .describe('Confluence content id, from the `id` field of a search_confluence result.'),
    },
    run: withConnectors(getConfluencePageImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__get_my_jira_projects',
    description:
      "Discovers the user's recently accessed JIRA projects. Call it before an unscoped search when you know no project context. Returns project keys and names, from JIRA's Recent projects sidebar (the same `?recent=N` endpoint). Requires no parameters; a cheap, read-only discovery call.",
    input: {},
    run: withConnectors(getMyJiraProjectsImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__get_my_confluence_spaces',
    description:
      'Discovers the Confluence spaces that the user can access. Call it before an unscoped search when you know no space context. Returns space keys, names and descriptions. Requires no parameters; a cheap, read-only discovery call.',
    input: {},
    run: withConnectors(getMyConfluenceSpacesImpl),
  }),
  defineTool({
    name: 'mcp__kelvo__web_search',
    description:
      "Searches the PUBLIC web for up-to-date external facts that the connected sources cannot answer: a library release or changelog, a CVE, an RFC or specification, an error string, a public API detail. Public queries ONLY: no JIRA ticket ids, no internal service, repository or host names, no private IP addresses, no employer or colleague names. Rephrase the need as a general question: search for the library or the error text, not for why an internal ticket fails. Queries with internal identifiers are rejected before they leave the machine; remove the identifier and try again. Prefer the codebase, JIRA and Confluence tools for the user's own systems.",
    input: {
      query: z
        .string()
        .describe('A public search query: general, public terms only, no internal identifiers.'),
      count: z.int().min(1).max(20).optional().describe('Most results to return. Default 5.'),
    },
    run: withConnectors(webSearchImpl),
  }),
];
