import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import { HANG, type ScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { fetchFrom, sampleConnectors } from '../../../standins/services/sampleConnectors.ts';
import { SAMPLE_KEYS, SAMPLE_TOKENS } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { parseJson } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import {
  getConfluencePageImpl,
  getMyConfluenceSpacesImpl,
  searchConfluenceImpl,
} from './confluenceTools.ts';
import type { ConnectorDeps } from './connectorDeps.ts';
import {
  getFigmaCommentsImpl,
  listFigmaFrameCandidatesImpl,
  renderFigmaFrameImpl,
} from './figmaTools.ts';
import { getJiraTicketImpl, getMyJiraProjectsImpl, searchJiraImpl } from './jiraTools.ts';
import { slackReadThreadImpl, slackSearchImpl } from './slackTools.ts';
import { webSearchImpl } from './webSearchTool.ts';

let server: ScriptedServer;
let deps: ConnectorDeps;
/** For requests that get no answer. */
let impatient: ConnectorDeps;

beforeAll(async () => {
  server = await startServiceStandins();
  deps = sampleConnectors(server.url);
  impatient = sampleConnectors(server.url, SAMPLE_KEYS, fetchFrom(server.url, 1000));
});
beforeEach(() => server.reset());
afterAll(() => server.close());

const json = (body: unknown, status = 200) => ({ status, body });
// Tests look deep into what the model reads.
// eslint-disable-next-line typescript/no-explicit-any
const read = ({ text }: ToolResult) => parseJson(text) as any;

test('the ticket search sends the query as JQL and returns compact JSON', async () => {
  const fields = { summary: 'Retry twice', status: { name: 'To Do' }, customfield_10016: 0 };
  server.script(json({ issues: [{ key: 'ORD-1', fields }] }));
  const found = await searchJiraImpl({ query: 'retry "worker"' }, deps);
  expect(found).toEqual({
    ok: true,
    resultCount: 1,
    text: '{"totalResults":1,"tickets":[{"key":"ORD-1","summary":"Retry twice","status":"To Do","url":"https://kelvo-sample.atlassian.net/browse/ORD-1","assignee":null}]}',
  });
  const [sent] = server.requests;
  const account = Buffer.from(`mira@kelvo.example:${SAMPLE_TOKENS.atlassian}`).toString('base64');
  expect(sent).toMatchObject({ method: 'POST', path: '/rest/api/3/search/jql' });
  expect(sent?.headers).toMatchObject({
    authorization: `Basic ${account}`,
    accept: 'application/json',
    'content-type': 'application/json',
  });
  expect(sent?.body.toString()).toBe(
    '{"jql":"text ~ \\"retry \\\\\\"worker\\\\\\"\\" ORDER BY updated DESC","fields":["summary","description","status","assignee","created","updated","customfield_10016","fixVersions","issuelinks","resolution","labels","priority"],"maxResults":10}',
  );
});

test('a ticket search passes on whatever else its client knows about a ticket', async () => {
  const known = { key: 'ORD-1', summary: '', sprint: 'May', issueLinks: [], priority: 'High' };
  const jira = { searchTickets: async () => ({ total: 1, tickets: [known] }) };
  const found = await searchJiraImpl({ query: 'x' }, { ...deps, jira: jira as never });
  expect(found.text).toContain('{"key":"ORD-1","summary":"","sprint":"May","priority":"High"}');
});

test('a ticket search that gets too long drops links first, then lists, and stays complete', async () => {
  const type = { outward: 'blocks' };
  const issuelinks = Array.from({ length: 7 }, (_, index) => ({
    type,
    outwardIssue: { key: `ORD-${index}`, fields: { summary: 's'.repeat(200) } },
  }));
  const issues = (count: number, labels: readonly string[], summary = '') =>
    json({
      issues: Array.from({ length: count }, (_, index) => ({
        key: `ORD-${index}`,
        fields: { summary, labels, issuelinks },
      })),
    });
  const label = 'l'.repeat(100);
  server.script(
    issues(1, [label]),
    issues(10, Array(10).fill('a'.repeat(60))),
    issues(10, Array(10).fill(label), 's'.repeat(400)),
  );

  const one = read(await searchJiraImpl({ query: 'x' }, deps)).tickets[0];
  expect(one.links).toHaveLength(5);
  expect(one.links[0].summary).toBe(`${'s'.repeat(79)}…`);
  expect(one.labels).toEqual([`${'l'.repeat(79)}…`]);
  expect(one.moreLinks).toBe('+2 more links — use get_jira_ticket ORD-0');

  const withoutLinks = read(await searchJiraImpl({ query: 'x' }, deps)).tickets;
  expect(withoutLinks).toHaveLength(10);
  expect(withoutLinks[3]).not.toHaveProperty('links');
  expect(withoutLinks[3].labels).toHaveLength(10);
  expect(withoutLinks[3]).toMatchObject({
    moreLinks: '+7 more links — use get_jira_ticket ORD-3',
  });

  const bare = read(await searchJiraImpl({ query: 'x' }, deps)).tickets;
  expect(bare).toHaveLength(10);
  expect(bare[3]).not.toHaveProperty('labels');
  expect(bare[3].omitted).toBe('fixVersions/labels omitted for size — use get_jira_ticket ORD-3');
});

test('a ticket includes its relatives, and only its description may be cut', async () => {
  const family = Array.from({ length: 20 }, (_, index) => ({ key: `ORD-${index + 100}` }));
  const ticket = (description: string) =>
    json({ key: 'ORD-1', fields: { description, parent: { key: 'ORD-9' } } });
  server.script(ticket('Short.'), json({ issues: family }), ticket('d'.repeat(13_000)));

  const found = await getJiraTicketImpl({ key: 'ORD-1/x' }, deps);
  expect(Object.keys(read(found))).toEqual([
    'key',
    'summary',
    'status',
    'assignee',
    'url',
    'parent',
    'siblings',
    'moreSiblings',
    'description',
  ]);
  expect(read(found).siblings).toHaveLength(15);
  expect(read(found).moreSiblings).toBe('+5 more — search_jira parent = ORD-9');
  expect(server.requests[0]?.path).toBe('/rest/api/3/issue/ORD-1%2Fx');
  expect(server.requests[1]?.json).toEqual({
    jql: 'parent = "ORD-9" AND key != "ORD-1" ORDER BY key ASC',
    fields: ['summary', 'status', 'resolution'],
    maxResults: 50,
  });

  // Looking up the siblings takes too long, so the ticket is returned without them.
  const timeout = new DOMException('The operation timed out', 'TimeoutError');
  const noSiblings = sampleConnectors(server.url, SAMPLE_KEYS, (url, request) =>
    request?.method === 'POST' ? Promise.reject(timeout) : fetchFrom(server.url)(url, request),
  );
  const long = await getJiraTicketImpl({ key: 'ORD-1' }, noSiblings);
  expect(long.text).not.toContain('siblings');
  expect(long.text.slice(11_990)).toBe(
    `${'d'.repeat(10)}\n[TRUNCATED at 12000 chars — this ticket description is longer. Open the url for the rest.]`,
  );
});

test('wiki keywords are searched for in titles, then in the text; pages come with a caveat', async () => {
  const titled = read(await searchConfluenceImpl({ query: ' retry worker ' }, deps));
  expect(titled).toMatchObject({ totalResults: 1, matchedOn: 'page title' });
  expect(titled.advisory).toMatch(/^Confluence pages are often STALE — /);
  expect(server.requests.map(({ query }) => query.get('cql'))).toEqual([
    'title ~ "retry worker" AND type = "page"',
  ]);

  const inText = read(await searchConfluenceImpl({ query: 'outage and shops' }, deps));
  expect(inText.matchedOn).toBe('full-text body (no title match — noisier, filter hard)');
  expect(inText.documents[0].title).toBe('Decision draft: idempotency keys for orders');

  const none = await searchConfluenceImpl({ query: 'zebra' }, deps);
  expect(none).toEqual({
    ok: true,
    resultCount: 0,
    text: '{"totalResults":0,"matchedOn":"full-text body (no title match — noisier, filter hard)","documents":[]}',
  });

  // Some models write an id as the number that it looks like.
  const page = read(await getConfluencePageImpl({ id: 65714 }, deps));
  expect(page.body).toContain("where created_at > now() - interval '1 day'");
  expect(page).not.toHaveProperty('advisoryRepeated');
  const body = { storage: { value: 'b'.repeat(1501) } };
  server.script(json({ id: '7', body }));
  const long = read(await getConfluencePageImpl({ id: '7' }, deps));
  expect(long.advisoryRepeated).toMatch(/^REMINDER — everything above is a WRITTEN DOC/);
});

test('projects and spaces are listed, and a failure keeps its code', async () => {
  const projects = await getMyJiraProjectsImpl({}, deps);
  expect(projects.text).toBe(
    '{"projects":[{"key":"ORD","name":"Order service"},{"key":"PAY","name":"Payments"},{"key":"WEB","name":"Storefront"}]}',
  );
  const spaces = await getMyConfluenceSpacesImpl({}, deps);
  expect(read(spaces).spaces.map(({ key }: { key: string }) => key)).toEqual(['ORD', 'ENG', 'WEB']);
  server.script(json({}, 403), json({}, 429), HANG);
  expect([
    await getMyJiraProjectsImpl({}, deps),
    await getMyConfluenceSpacesImpl({}, deps),
    await getMyConfluenceSpacesImpl({}, impatient),
  ]).toEqual([
    { ok: false, errorCode: 'AUTH_FAILED', text: 'JIRA API error: 403' },
    { ok: false, errorCode: 'CONNECTOR_ERROR', text: 'Confluence API error: 429' },
    { ok: false, errorCode: 'CONNECTOR_ERROR', text: 'no answer within 1 seconds' },
  ]);
});

test('design frames are listed as hints, comments are filtered, a frame is returned as an image', async () => {
  const frames = await listFigmaFrameCandidatesImpl({ query: 'TWICE' }, deps);
  expect(read(frames)).toEqual({
    fileKey: SAMPLE_KEYS.figma_file_key,
    candidates: [
      { frameName: 'Order details, sent twice', pageName: 'Orders', type: 'FRAME', nodeId: '1:14' },
      { frameName: 'Filter: sent twice', pageName: 'Orders', type: 'INSTANCE', nodeId: '1:31' },
    ],
    note: 'Frame names are routing hints only — they may be stale. Use render_figma_frame to see actual content.',
  });
  const comments = await getFigmaCommentsImpl({ query: 'the', limit: 1 }, deps);
  expect(comments.resultCount).toBe(3);
  expect(read(comments).comments).toHaveLength(1);

  // As written in links to the frame.
  expect(await renderFigmaFrameImpl({ nodeId: '1%3A14' }, deps)).toMatchObject({ ok: true });
  server.reset();
  const frame = await renderFigmaFrameImpl({ nodeId: '1-14' }, deps);
  expect(frame).toMatchObject({ ok: true, media: { mimeType: 'image/png' } });
  expect(
    Buffer.from(frame.media?.data ?? '', 'base64')
      .subarray(1, 4)
      .toString(),
  ).toBe('PNG');
  // The image is on another host.
  expect(server.requests.map(({ headers }) => headers['x-figma-token'])).toEqual([
    SAMPLE_TOKENS.figma,
    undefined,
  ]);
});

test('a frame that can’t be rendered says whether another id would help', async () => {
  const render = (nodeId: string) => renderFigmaFrameImpl({ nodeId }, deps);
  const imageUrl = `${server.url}/rendered/none`;
  expect((await render('1:30')).errorCode).toBe('FIGMA_VIEW_ONLY');
  expect((await render('9:9')).errorCode).toBe('FIGMA_NODE_NOT_FOUND');
  server.script(json({ images: { '9:9': null } }), json({}, 500));
  expect((await render('9:9')).errorCode).toBe('FIGMA_VIEW_ONLY');
  server.script(json({ images: {} }), json({ images: { '1:14': imageUrl } }), json({}, 403));
  expect((await render('1:14')).errorCode).toBe('FIGMA_NODE_NOT_FOUND');
  expect(await render('1:14')).toEqual({
    ok: false,
    errorCode: 'FIGMA_IMAGE_FETCH_FAILED',
    text: 'Failed to fetch rendered Figma image: HTTP 403',
  });
});

test('a model gets no image that its vendor would reject', async () => {
  const render = () => renderFigmaFrameImpl({ nodeId: '1:14' }, deps);
  const images = json({ images: { '1:14': `${server.url}/rendered/none` } });
  const create = { width: 300, height: 9000, channels: 4 as const, background: 'red' };
  const body = await sharp({ create }).png().toBuffer();
  server.script(images, { status: 200, body });
  const { media } = await render();
  const shown = await sharp(Buffer.from(media?.data ?? '', 'base64')).metadata();
  expect(media?.mimeType).toBe('image/jpeg');
  expect(shown).toMatchObject({ format: 'jpeg', width: 100, height: 3000 });
  for (const broken of ['<html>Sign in', '', body.subarray(0, -20)]) {
    server.script(images, { status: 200, body: broken });
    expect((await render()).errorCode).toBe('FIGMA_IMAGE_FETCH_FAILED');
  }
});

test('chat messages and threads are passed on as the service sends them', async () => {
  const found = read(await slackSearchImpl({ query: 'duplicates in:#order-service' }, deps));
  expect(found).toMatchObject({ count: 1, messages: [{ channel: { id: 'C0ORDERS' } }] });
  const [first] = read(await slackSearchImpl({ query: 'idempotency keys' }, deps)).messages;
  const input = { channel: first.channel.id, ts: first.ts };
  expect(read(await slackReadThreadImpl(input, deps)).count).toBe(3);

  server.script(json({ ok: true, messages: { matches: [{ text: 'x' }] } }));
  const session = JSON.stringify({ xoxc: 'the-token', xoxd: 'the-cookie' });
  const inSession = sampleConnectors(server.url, { ...SAMPLE_KEYS, slack_session: session });
  const bare = await slackSearchImpl({ query: 'x y' }, inSession);
  expect(bare.text).toBe('{"count":1,"messages":[{"text":"x","channel":{"id":"unknown"}}]}');
  const sent = server.requests.at(-1);
  expect(sent?.headers).toMatchObject({
    authorization: 'Bearer the-token',
    cookie: 'd=the-cookie',
  });
  expect(sent?.query.toString()).toBe('query=x+y&count=20');
});

test('a web query that names something internal is answered without a request', async () => {
  const egressPolicy = () => Promise.resolve({ projectKeys: ['ORD'] });
  expect(await webSearchImpl({ query: 'ORD-421 fails' }, { ...deps, egressPolicy })).toEqual({
    ok: false,
    errorCode: 'QUERY_BLOCKED',
    text: 'Web search blocked: query contains an internal ticket reference — web search is public-only; rephrase without the ticket ID. Web search is PUBLIC-only — do not include internal ticket IDs, service/host names, or private addresses. Rephrase as a general/public question and try again.',
  });
  expect((await webSearchImpl({}, deps)).errorCode).toBe('QUERY_BLOCKED');
  // As long as nobody knows the projects' keys, every id could be a ticket's.
  const unsure = { ...deps, egressPolicy: () => Promise.reject(new Error('tracker is down')) };
  const guess = await webSearchImpl({ query: 'why does ord-421 fail' }, unsure);
  expect(guess.text).toContain('may contain an internal ticket reference');
  expect(server.requests).toEqual([]);

  const found = read(await webSearchImpl({ query: ' idempotency key ', count: 50 }, deps));
  expect(found.query).toBe('idempotency key');
  expect(found.results[0]).toMatchObject({ title: 'Idempotency keys explained' });
  expect(server.requests[0]?.query.toString()).toBe('q=idempotency+key&count=20');
});

test('each failure has its code, and the model reads what to do about it', async () => {
  const page = {
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: '<!DOCTYPE html><title>Sign in</title>',
  };
  server.script(json({}, 422), json({}, 400), json({}, 404), page, json('rate', 429));
  expect(await searchJiraImpl({ query: 'a = = b' }, deps)).toEqual({
    ok: false,
    errorCode: 'BAD_QUERY',
    text: 'JIRA rejected this query as malformed (HTTP 400) — the JQL syntax is invalid. Do NOT resend it; the identical query will fail again. Either fix the JQL syntax, drop to plain keywords, or answer from what you already have.',
  });
  const failures = [
    await getFigmaCommentsImpl({}, deps),
    await getConfluencePageImpl({ id: '1' }, deps),
    await getJiraTicketImpl({ key: 'ORD-1' }, deps),
    await slackSearchImpl({ query: 'x' }, deps),
    await slackReadThreadImpl({ channel: 'C0', ts: '1' }, deps),
  ];
  server.script(HANG);
  failures.push(await webSearchImpl({ query: 'x' }, impatient));
  expect(failures.map(({ errorCode, text }) => `${errorCode} ${text}`)).toEqual([
    'BAD_QUERY Figma API error: 400',
    'NOT_FOUND Confluence API error: 404',
    expect.stringMatching(/^CONNECTOR_ERROR Unexpected token.*the answer was a web page/),
    'RATE_LIMITED Slack search.messages HTTP 429: rate',
    'NOT_FOUND Slack conversations.replies: channel_not_found',
    'CONNECTOR_ERROR no answer within 1 seconds',
  ]);
});

test('an expired token is reported as such for every service', async () => {
  const old = 'expired-token';
  const account = { apiKey: old, serviceUrl: 'acme', serviceEmail: 'mira@kelvo.example' };
  const keys = { jira: JSON.stringify(account), figma: old, figma_file_key: 'file', slack: old };
  const expired = sampleConnectors(server.url, keys);
  const results = await Promise.all([
    searchJiraImpl({ query: 'x' }, expired),
    searchConfluenceImpl({ query: 'x' }, expired),
    getFigmaCommentsImpl({}, expired),
    slackSearchImpl({ query: 'x' }, expired),
  ]);
  expect(results.map(({ errorCode }) => errorCode)).toEqual(Array(4).fill('AUTH_FAILED'));
});

test('a service without credentials or a client says so', async () => {
  const tools = [
    listFigmaFrameCandidatesImpl,
    slackSearchImpl,
    searchJiraImpl,
    searchConfluenceImpl,
    webSearchImpl,
  ];
  const codes = async (own: ConnectorDeps) =>
    (await Promise.all(tools.map((tool) => tool({ query: 'x' }, own)))).map((r) => r.errorCode);
  expect(await codes({})).toEqual([
    'FIGMA_NOT_CONFIGURED',
    'SLACK_NOT_CONFIGURED',
    'JIRA_NOT_CONFIGURED',
    'CONFLUENCE_NOT_CONFIGURED',
    'BRAVE_NOT_CONFIGURED',
  ]);
  expect(await codes({ keyStore: deps.keyStore })).toEqual([
    'FIGMA_SERVICE_UNAVAILABLE',
    'SLACK_SERVICE_UNAVAILABLE',
    'JIRA_SERVICE_UNAVAILABLE',
    'CONFLUENCE_SERVICE_UNAVAILABLE',
    'WEB_SERVICE_UNAVAILABLE',
  ]);
  const withoutFile = { ...deps, defaultFigmaFileKey: undefined };
  expect((await getFigmaCommentsImpl({ fileKey: '' }, withoutFile)).errorCode).toBe(
    'NO_FIGMA_FILE',
  );
});
