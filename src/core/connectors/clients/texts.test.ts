import { expect, test } from 'vitest';

import { adfToText } from './adfText.ts';
import { normalizeAtlassianBaseUrl } from './atlassianAddress.ts';
import { buildPageCql } from './confluence.ts';
import { walkMatchingFrames } from './figmaNodes.ts';
import { buildJql } from './jira.ts';
import { parsePmFields } from './jiraTicket.ts';
import { htmlToSummary } from './storageText.ts';

test.each([
  ['acme', 'https://acme.atlassian.net'],
  ['Acme.atlassian.net', 'https://acme.atlassian.net'],
  ['http://acme.atlassian.net/browse/ORD-1?a=b', 'https://acme.atlassian.net'],
  // The names of a company's own servers.
  ['http://jira/browse/ORD-1', null],
  ['http://tracker', null],
  ['jira', null],
  ['https://jira.acme.example', null],
  ['https://acme.example/?from=.atlassian.net', null],
  ['https://acme.atlassian.net@acme.example', null],
  ['acme.atlassian.net.example', null],
  ['nonsense site', null],
])('the credentials for the site %j go to %j', (typed, address) => {
  expect(normalizeAtlassianBaseUrl(typed)).toBe(address);
});

test('a query in the service’s language is sent unchanged, and keywords become a text search', () => {
  for (const jql of ['status != Done', 'sprint IS EMPTY', 'key in (A-1)', 'order  by rank']) {
    expect(buildJql(jql)).toBe(jql);
  }
  expect(buildJql('in progress')).toBe('text ~ "in progress" ORDER BY updated DESC');
  const since = 'created > now("-4w") AND lastmodified < now("-1w")';
  for (const cql of ['space = "ENG"', since, 'creator in (currentUser())', 'order by created']) {
    expect(buildPageCql(cql)).toBe(cql);
  }
  for (const keywords of ['runbook', 'terms and conditions', 'Build or buy']) {
    expect(buildPageCql(keywords)).toBe(`text ~ "${keywords}" AND type = "page"`);
  }
});

test('keywords stay inside their quotes', () => {
  // If the backslash weren't escaped first, the text would end the string and continue as a query.
  expect(buildJql('a\\" b')).toBe(String.raw`text ~ "a\\\" b" ORDER BY updated DESC`);
  expect(buildPageCql('path\\')).toBe(String.raw`text ~ "path\\" AND type = "page"`);
});

test.each([
  ['<p>Hello&nbsp;&amp; <b>welcome</b></p>', 99, 'Hello & welcome'],
  ['<p>abcdefghij</p>', 5, 'abcde...'],
  ['<p>abcde</p>', 5, 'abcde'],
  ['one &amp;lt; level, &rsquo; stays', 99, 'one &lt; level, &rsquo; stays'],
  ['a <b\ntitle="x">c</b> 1 < 2', 99, 'a c 1 < 2'],
  ['<x><![CDATA[if (a < b && c > d) f("&amp;")]]></x>', 99, 'if (a < b && c > d) f("&amp;")'],
  ['<p>Go-live: <time datetime="2026-07-01" /></p>', 99, 'Go-live: 2026-07-01'],
  ['<ac:link><ri:page ri:space-key="A" ri:content-title="Q&amp;A" /></ac:link>', 99, 'Q&A'],
  [
    '<ac:link><ri:page ri:content-title="Retries" /><ac:plain-text-link-body><![CDATA[here]]></ac:plain-text-link-body></ac:link>, <ac:link><ri:page ri:content-title="Runbook" /><ac:link-body>Runbook</ac:link-body></ac:link>',
    99,
    'here (Retries) , Runbook',
  ],
  [
    '<td>Owner: <ac:link><ri:user ri:account-id="5:a" /></ac:link></td><td><ac:emoticon ac:name="tick" /></td><td><ac:emoticon ac:name="blue-star" ac:emoji-fallback="❌" /></td>',
    99,
    'Owner: @someone tick ❌',
  ],
  [
    '<ac:image ac:alt="The flow"><ri:attachment ri:filename="a.png" /></ac:image><ac:link><ri:attachment ri:filename="plan.pdf" /></ac:link>',
    99,
    'The flow plan.pdf',
  ],
])('%s is converted to plain text', (html, max, text) => {
  expect(htmlToSummary(html, max)).toBe(text);
});

test('a document is converted line by line', () => {
  const paragraph = (text?: string) => ({
    type: 'paragraph',
    content: text === undefined ? [] : [{ type: 'text', text }],
  });
  const item = (text: string) => ({ type: 'listItem', content: [paragraph(text)] });
  const doc = (...content: unknown[]) => ({ type: 'doc', content });
  expect(adfToText(doc(paragraph('a'), paragraph('b')))).toBe('a\nb');
  expect(adfToText(doc({ type: 'bulletList', content: [item('a'), item('b')] }))).toBe('a\n\nb');
  expect(adfToText(doc(paragraph('a'), paragraph(), paragraph(), paragraph(), item('b')))).toBe(
    'a\n\nb',
  );
  expect([adfToText('  plain '), adfToText(null)]).toEqual(['plain', '']);
});

test('text in a document’s attributes is included as it would be shown', () => {
  const words = (text: string) => ({ type: 'text', text });
  const node = (type: string, attrs: object) => ({ type, attrs });
  const content = [
    words('ask '),
    node('mention', { id: '5', text: '@Anna Keller' }),
    words(' by '),
    node('date', { timestamp: String(Date.UTC(2026, 0, 1)) }),
    { type: 'hardBreak' },
    node('status', { text: 'BLOCKED', color: 'red' }),
    node('emoji', { shortName: ':eyes:', text: '👀' }),
    node('emoji', { shortName: ':our-logo:' }),
    node('date', { timestamp: 'soon' }),
  ];
  const task = (text: string) => ({ type: 'taskItem', content: [words(text)] });
  const document = [
    { type: 'paragraph', content },
    { type: 'taskList', content: [task('one'), task('two')] },
    node('blockCard', { url: 'https://a.example/design' }),
    {
      ...node('expand', { title: 'Logs' }),
      content: [
        { type: 'paragraph', content: [node('inlineCard', { url: 'https://a.example/log' })] },
      ],
    },
  ];
  expect(adfToText({ type: 'doc', content: document }).split('\n')).toEqual([
    'ask @Anna Keller by 2026-01-01',
    'BLOCKED👀:our-logo:',
    'one',
    'two',
    'https://a.example/design',
    'Logs',
    'https://a.example/log',
  ]);
});

test('empty planning fields are left out, and links are read from the ticket’s side', () => {
  const empty = parsePmFields({
    fixVersions: [{ releaseDate: '2026-01-01' }],
    labels: [' '],
    issuelinks: [null, { type: { name: 'Blocks' } }, { outwardIssue: { key: ' ' } }],
    priority: null,
  });
  expect(JSON.stringify(empty)).toBe('{}');
  const type = { name: 'Blocks', inward: 'is blocked by', outward: 'blocks' };
  const other = { key: 'ORD-2', fields: { summary: 'Other', status: { name: 'Done' } } };
  const { issueLinks } = parsePmFields({
    issuelinks: [
      { type, outwardIssue: other },
      { type, inwardIssue: { key: 'ORD-3' } },
      { type: { name: 'Cause', outward: ' ' }, outwardIssue: { key: 'ORD-4' } },
      { inwardIssue: { key: 'ORD-5' } },
    ],
  });
  expect(issueLinks).toEqual([
    { type: 'blocks', key: 'ORD-2', summary: 'Other', status: 'Done' },
    { type: 'is blocked by', key: 'ORD-3' },
    { type: 'Cause', key: 'ORD-4' },
    { type: 'relates to', key: 'ORD-5' },
  ]);
});

test('frames are found by name in the order of the file, but never the pages themselves', () => {
  const frame = (name: string, ...children: unknown[]) => ({ name, type: 'FRAME', children });
  const document = {
    children: [
      frame('Login', frame('Login Screen', { name: 'login button', type: 'INSTANCE' })),
      frame('Settings', frame('Login Settings'), { type: 'TEXT' }),
    ],
  };
  const names = (query: string) => walkMatchingFrames(document, query).map(({ name }) => name);
  expect(names('LOGIN')).toEqual(['Login Screen', 'login button', 'Login Settings']);
  expect(names('')).toHaveLength(4);
  expect(walkMatchingFrames(null, 'login')).toEqual([]);
});
