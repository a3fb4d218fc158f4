/*
 * Calls discreetFetch with fake fetch functions and checks both directions. What comes back must
 * not repeat the words that were sent, must end, and must fail if it is cut off. What goes out
 * must contain no broken characters.
 */
import { expect, test, vi } from 'vitest';

import type { FetchFn } from '../../shared/http.ts';
import { isTransientNetworkError } from '../../shared/transientNetworkError.ts';
import { discreetFetch } from './discreetFetch.ts';

/**
 * The line break and the quotation marks matter: each round of JSON encoding writes the line break
 * differently, so the quotations below differ from the text that was sent.
 */
const SAID = 'Henrik: On Friday we tell them “the merger is off”,\nand nobody else may know of it.';
const BODY = JSON.stringify({ model: 'gpt-5.6-luna', input: [{ text: SAID }] });

const refusedWith = async (message: string, request: [string | Request, RequestInit?]) => {
  const refuse = () => Promise.resolve(Response.json({ error: { message } }, { status: 400 }));
  const reply = await discreetFetch(refuse)(...request);
  const { error } = (await reply.json()) as { error: { message: string } };
  return { status: reply.status, message: error.message };
};

const url = 'http://vendor.example/';
// Each row makes its request anew, because the body of a Request can be read only once and the
// test sends several.
test.each<[string, () => [string | Request, RequestInit?]]>([
  ['text', () => [url, { body: BODY }]],
  ['bytes', () => [url, { body: new TextEncoder().encode(BODY) }]],
  ['a request', () => [new Request(url, { method: 'POST', body: BODY })]],
])('quotes nothing that was sent as %s in the refusal', async (_form, request) => {
  // The quotation comes as plain text, as the JSON body, as that body encoded once more, and cut
  // off in the middle.
  for (const quotation of [SAID, BODY, JSON.stringify(BODY), `${BODY.slice(0, 100)}…`]) {
    const refused = await refusedWith(`Blocked by policy 7: ${quotation}`, request());
    expect(refused.message).toContain('Blocked by policy 7');
    expect(refused.message).not.toMatch(/Henrik|Friday|merger/);
    expect(refused.status).toBe(400);
  }
  // The model's name is also in the body that was sent, yet this message must arrive word for
  // word.
  const reason = 'The model gpt-5.6-luna does not exist, or you have no access to it.';
  expect((await refusedWith(reason, request())).message).toBe(reason);
});

test.each([
  'Für Müller gibt es ab März höchstens fünf Übergangsgehälter.',
  '我们下周要裁掉四十个人。',
])(
  'quotes no other language either, nor characters written as escape sequences: %s',
  async (said) => {
    const body = JSON.stringify({ input: [{ text: said }] });
    const escaped = body.replace(
      /[^\0-~]/g,
      (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
    );
    for (const quotation of [said, body, escaped]) {
      const refused = await refusedWith(`Blocked by policy 7: ${quotation}`, [url, { body }]);
      expect(refused.message).toMatch(/^Blocked by policy 7: [\W_]*$/);
    }
  },
);

test('a page with a successful status quotes nothing either', async () => {
  // The second page is valid JSON, but a string and not an object, so it is masked like a refusal
  // despite its status of 200.
  for (const page of [`You asked: ${BODY}`, JSON.stringify(BODY)]) {
    const reply = await discreetFetch(() => Promise.resolve(new Response(page)))(url, {
      body: BODY,
    });
    expect(await reply.text()).not.toMatch(/Henrik|Friday|merger/);
  }
});

test.each([200, 500])('an endless answer with status %d ends', async (status) => {
  const onCancel = vi.fn();
  // Delivers another mebibyte whenever it is read and never closes, so only the size limit can end
  // the reading. The stream must then be cancelled.
  const endless = new ReadableStream({
    pull: (answer) => answer.enqueue(new Uint8Array(1024 * 1024)),
    cancel: onCancel,
  });
  const answer = () => Promise.resolve(new Response(endless, { status }));
  await expect(discreetFetch(answer)(url)).rejects.toThrow('the reply is longer than');
  expect(onCancel).toHaveBeenCalledOnce();
});

test('an answer that ends halfway counts as a broken connection, which is worth another try', async () => {
  // Starts like an object but doesn't parse, which tells it apart from a page.
  const half = () => Promise.resolve(new Response('{"candidates":[{"content":'));
  const failure: unknown = await discreetFetch(half)(url).catch((error: unknown) => error);
  expect(isTransientNetworkError(failure)).toBe(true);
});

test('half an emoji never makes a vendor refuse the request', async () => {
  const answer = vi.fn<FetchFn>(() => Promise.resolve(Response.json({})));
  // The third case is a backslash followed by plain letters, which must survive. The last is a
  // real half character after a backslash, which must not.
  const text = 'Half \ud83d, whole 😀, code "\\ud83d" and \\\ud83d.';
  await discreetFetch(answer)(url, { body: JSON.stringify({ text }) });
  const sent: unknown = await new Response(answer.mock.lastCall?.[1]?.body).json();
  // With the u flag, the pattern matches only halves without a partner, so the whole emoji stays.
  expect(sent).toEqual({ text: text.replaceAll(/\p{Surrogate}/gu, '\ufffd') });
});
