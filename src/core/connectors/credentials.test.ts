import { expect, test } from 'vitest';

import type { ServiceKey } from '../../data/secureStore/serviceKeys.ts';
import { resolveConfluenceCreds, resolveJiraCreds, resolveSlackAuth } from './credentials.ts';

const store = (slots: Partial<Record<ServiceKey, string>>) => ({
  get: (service: ServiceKey) => slots[service] ?? null,
});
const account = (apiKey: string) => ({ apiKey, serviceUrl: 'acme', serviceEmail: 'a@b.example' });

test('a captured session takes priority over a token, unless it is damaged', () => {
  const session = JSON.stringify({ xoxc: 'c', xoxd: 'd' });
  const auth = (slack_session: string) => resolveSlackAuth(store({ slack_session, slack: 't' }));
  expect(auth(session)).toEqual({ mode: 'session', xoxc: 'c', xoxd: 'd' });
  for (const damaged of ['not json', '{"xoxc":"c"}', '{"xoxc":"c","xoxd":""}']) {
    expect(auth(damaged)).toEqual({ mode: 'oauth', token: 't' });
  }
  expect(resolveSlackAuth(store({}))).toBeNull();
  expect(resolveSlackAuth()).toBeNull();
});

test('the wiki falls back to the issue tracker’s account', () => {
  const jira = JSON.stringify({ ...account('j'), more: 1 });
  expect(resolveJiraCreds(store({ jira }))).toEqual(account('j'));
  expect(resolveConfluenceCreds(store({ jira, confluence: '{"apiKey":"c"}' }))?.apiKey).toBe('j');
  const confluence = JSON.stringify(account('c'));
  expect(resolveConfluenceCreds(store({ jira, confluence }))?.apiKey).toBe('c');
  const nowhere = JSON.stringify({ ...account('j'), serviceUrl: 'nonsense site' });
  for (const damaged of ['not json', nowhere]) {
    expect(resolveJiraCreds(store({ jira: damaged, confluence }))).toBeNull();
  }
});
