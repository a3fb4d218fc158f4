/*
 * Runs the discovery cache against a fake HTTP layer, with two clocks moved by hand. `startWorld`
 * builds a scripted tracker, a wiki that answers, a key store and a list of repositories, and logs
 * each request in `asked`. Its `pass` moves the clock that decides whether an answer has expired,
 * while the timers of vitest drive the limit on waiting. The tests compare both the result and the
 * log, so a needless request fails them as much as a wrong list.
 */
import { beforeEach, expect, it, vi } from 'vitest';

import { holdTimers } from '../../shared/testTimers.ts';
import type { HttpFetch } from '../connectors/clients/http.ts';
import { connectorsForRun, createConnectorClients } from '../connectors/connectors.ts';
import type { RepoServices } from '../tools/localRepoServices.ts';
import { createStaticDiscoveryCache } from './staticDiscovery.ts';

beforeEach(holdTimers);

const MINUTE = 60_000;
const CREDS = JSON.stringify({
  apiKey: 'k',
  serviceUrl: 'acme',
  serviceEmail: 'm@a.test',
});

/** How the tracker and the wiki react to the next requests. The last entry repeats. */
function startWorld(tracker: ('ok' | 'down' | 'hangs')[], isConnected = true) {
  // Both services are asked in parallel, so tests sort this log before they compare it.
  const asked: string[] = [];
  const fetchImpl: HttpFetch = async (url) => {
    const isTracker = url.includes('/project/');
    asked.push(isTracker ? 'tracker' : 'wiki');
    // Only tracker requests use up the script. With ['down', 'down', 'ok', 'down'], the third one
    // succeeds and all later ones fail.
    const does = isTracker ? (tracker.length > 1 ? tracker.shift() : tracker[0]) : 'ok';
    // This promise never settles, so only the cache's own limit can end the wait.
    if (does === 'hangs') await new Promise(() => undefined);
    if (does === 'down') throw new Error('down');
    // The second entry has no name, so the cache drops it and PROJECTS lists QPX alone.
    const values = [{ key: 'QPX', name: 'Storefront' }, { key: 'NO' }];
    return Response.json(isTracker ? { values } : { results: [{ key: 'ENG', name: 'Team' }] });
  };
  const keyStore = { get: (slot: string) => (isConnected && slot === 'jira' ? CREDS : null) };
  // `listRepos` hands out this same array each time, so a test can change it in place.
  const repos = [{ id: 'r', name: 'shop', path: '/', addedAt: '', remote: 'x' }];
  const repoServices = { listRepos: async () => repos } as unknown as RepoServices;
  let now = 0;
  return {
    asked,
    repos,
    deps: {
      repoServices,
      connectors: connectorsForRun(createConnectorClients(fetchImpl), keyStore),
    },
    cache: createStaticDiscoveryCache({ now: () => now, limitMs: MINUTE }),
    pass: (ms: number) => (now += ms),
  };
}

const REPOS = [{ id: 'r', name: 'shop' }];
const PROJECTS = [{ key: 'QPX', name: 'Storefront' }];
const SPACES = [{ key: 'ENG', name: 'Team' }];
const ALL = { repos: REPOS, jiraProjects: PROJECTS, confluenceSpaces: SPACES };

it('asks each service once in half an hour, however many gathers start', async () => {
  const { cache, deps, asked, pass } = startWorld(['ok']);
  expect(cache.peek()).toBeUndefined();
  expect(await Promise.all([cache.get(deps), cache.get(deps)])).toEqual([ALL, ALL]);
  // The answers came at time 0 and expire at exactly 30 minutes, so one millisecond earlier they
  // still count.
  pass(30 * MINUTE - 1);
  expect(await cache.get(deps)).toEqual(ALL);
  expect(cache.peek()).toEqual(ALL);
  expect(asked.toSorted()).toEqual(['tracker', 'wiki']);
  pass(1);
  // The repositories remain because the last `get` read them again, one millisecond before, which
  // renewed their expiry. The other two lists have just run out.
  expect(cache.peek()).toEqual({ repos: REPOS });
  await cache.get(deps);
  expect(asked).toHaveLength(4);
});

it('lists the repositories that are connected now', async () => {
  const { cache, deps, repos } = startWorld(['ok']);
  expect(await cache.get(deps)).toEqual(ALL);
  repos.splice(0, 1, { id: 's', name: 'api', path: '/', addedAt: '', remote: 'y' });
  expect(await cache.get(deps)).toEqual({ ...ALL, repos: [{ id: 's', name: 'api' }] });
});

it('asks a tracker that failed again, and blocks all tickets in the meantime', async () => {
  // The first `get` and the first `egressPolicy` use up the two failures. An empty list never gets
  // an expiry time, so the next call asks again at once and succeeds.
  const { cache, deps, asked, pass } = startWorld(['down', 'down', 'ok', 'down']);
  expect(await cache.get(deps)).toEqual({ repos: REPOS, confluenceSpaces: SPACES });
  expect(await cache.egressPolicy(deps)).toEqual({ projectsUnknown: true });
  expect(await cache.egressPolicy(deps)).toEqual({ projectKeys: ['QPX'] });
  expect(await cache.get(deps)).toEqual(ALL);
  expect(asked.toSorted()).toEqual(['tracker', 'tracker', 'tracker', 'wiki']);
  // What was known stays valid while it is down.
  pass(30 * MINUTE);
  // The expired list causes a fourth tracker request, which fails. A failed load leaves the old
  // items in place, and they still count as known.
  expect(await cache.egressPolicy(deps)).toEqual({ projectKeys: ['QPX'] });
});

it('waits only once for a tracker that hangs, and only for a limited time', async () => {
  const { cache, deps, asked } = startWorld(['hangs']);
  const others = { repos: REPOS, confluenceSpaces: SPACES };
  const first = cache.get(deps);
  // The repositories and the wiki must have answered before time moves, or the limit would cut
  // them off too.
  await vi.waitFor(() => expect(cache.peek()).toEqual(others));
  vi.advanceTimersByTime(MINUTE);
  expect(await first).toEqual(others);
  // Time stands still, so this would wait forever.
  expect(await cache.get(deps)).toEqual(others);
  // The tracker never answered, so its empty list must not pass for "no projects". The earlier
  // wait is still stored and already over, so this call returns without a new request.
  expect(await cache.egressPolicy(deps)).toEqual({ projectsUnknown: true });
  expect(asked.toSorted()).toEqual(['tracker', 'wiki']);
});

it('asks again when another account is connected', async () => {
  const { cache, deps, asked } = startWorld(['ok', 'down']);
  expect(await cache.get(deps)).toEqual(ALL);
  const apiKey = 'of another site';
  const get = (slot: string) => (slot === 'jira' ? CREDS.replace('"k"', `"${apiKey}"`) : null);
  // The credentials identify the account, so a different key alone discards the lists, although
  // QPX hasn't expired yet.
  const moved = { ...deps, connectors: { ...deps.connectors, keyStore: { get } } };
  expect(await cache.egressPolicy(moved)).toEqual({ projectsUnknown: true });
  expect(asked.filter((service) => service === 'tracker')).toHaveLength(2);
});

it('lists nothing from services that aren’t connected, and forgets those that no longer are', async () => {
  const { cache, deps, pass } = startWorld(['ok']);
  const { deps: others, asked } = startWorld(['ok'], false);
  expect(await cache.get({ connectors: others.connectors })).toEqual({});
  expect(cache.peek()).toBeUndefined();
  // A service without credentials counts as answered, which gives an empty list of keys. Only a
  // failure or a missing answer gives `projectsUnknown`.
  expect(await cache.egressPolicy(others)).toEqual({ projectKeys: [] });
  expect(await cache.get(deps)).toEqual(ALL);
  pass(30 * MINUTE);
  expect(await cache.get(others)).toEqual({ repos: REPOS });
  expect(asked).toEqual([]);
});
