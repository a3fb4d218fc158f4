import { expect, test } from 'vitest';

import { withoutLogins } from './withoutLogins.ts';

test('a login disappears from an address, and nothing from ordinary text', () => {
  const token = 'ghp_abcdefghijklmnop1234';
  const logins = {
    'https://me:a-token@git.example/x.git (push)': 'https://me:***@git.example/x.git (push)',
    [`url = https://${token}@git.example`]: 'url = https://***@git.example',
    'postgres://shop:p4ss,w%40rd@db/shop': 'postgres://shop:***@db/shop',
    [String.raw`"https:\/\/me:pass@git.example"`]: String.raw`"https:\/\/me:***@git.example"`,
    'echo http://me:x;touch$IFS$9hidden;@git.example': 'echo http://me:***;***;@git.example',
    '{"query":"https://me:pas…': '{"query":"https://me:***…',
    'http.extraheader=AUTHORIZATION: basic bWU6cGFzcw==':
      'http.extraheader=AUTHORIZATION: basic ***',
  };
  for (const [text, shown] of Object.entries(logins))
    expect(withoutLogins({ text })).toEqual({ text: shown });
  const ordinary = [
    '{"site":"https://a.example:80","mail":"x@b.example","next":"http://b.example"}',
    "{url:'http://localhost:3000',mail:'x@b.example'}",
    'https://cdn.example/npm/@scope/pkg@1.2 https://medium.example/@me',
    'git@git.example:shop.git ssh://git@git.example/shop.git https://aase@git.example/shop.git',
    'curl http://localhost:$PORT',
  ];
  expect(withoutLogins(ordinary)).toEqual(ordinary);
});
