/*
 * Runs the importer against a temporary folder, an in-memory database and a faked back end, and
 * checks the reply, the stored entries and the marker file together. Folder and store are made
 * anew before each test. The helper reads both when a run starts, so a test can point dir
 * elsewhere between two runs of the same importer.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterEach, beforeEach, describe, expect, it } from 'vitest';

import { openDatabase } from './database.ts';
import { createLocalStore, type LocalStore } from './localStore.ts';
import { getProjectMemory } from './projectMemory.ts';
import { createProjectMemoryImporter } from './projectMemoryImport.ts';

/**
 * Three entries survive: the two decisions with text, and the one about Ana. The blank text, the
 * null, the unknown section and the section that isn't a list are dropped. The blank meeting id is
 * left out, and the reason 5 becomes an empty string.
 */
const CLOUD = {
  sections: {
    decisions: [
      { content: 'Use queues', reason: 'load', sourceMeetingId: 'm1', kind: 'x' },
      { content: 'No cron', sourceMeetingId: ' ' },
      { content: '  ' },
      null,
    ],
    hobbies: [{ content: 'Chess' }],
    themes: [],
    team: [{ content: 'Ana leads', reason: 5 }],
    user: 'text',
  },
};

let dir: string;
let store: LocalStore;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'memory-import-'));
  store = createLocalStore(openDatabase(':memory:'));
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

function importer(answer: () => Response) {
  const requests: [url: string, authorization: string | null][] = [];
  let drains = 0;
  const run = createProjectMemoryImporter({
    forUser: async () => ({
      dir,
      store,
      sync: { drainAll: async () => ++drains },
      getToken: async () => 'token',
    }),
    webAppUrl: 'https://app.example/',
    fetchFn: async (url, init) => {
      const request = new Request(url, init);
      requests.push([request.url, request.headers.get('authorization')]);
      return answer();
    },
  });
  return { run, requests, drains: () => drains };
}

describe('the import of project memory', () => {
  it('copies the entries of known sections once, even for overlapping requests', async () => {
    const { run, requests, drains } = importer(() => Response.json(CLOUD));
    const done = { ok: true, imported: 3, skipped: false };
    expect(await Promise.all([run('u'), run('u')])).toEqual([done, done]);
    expect(await run('u')).toEqual({ ok: true, imported: 0, skipped: true });
    expect(requests).toEqual([['https://app.example/api/desktop/project-memory', 'Bearer token']]);
    // The two overlapping calls share one run, which drains once. The skipped run drains as well,
    // though it makes no request.
    expect(drains()).toBe(2);
    expect(readdirSync(dir)).toEqual(['migrated.json']);
    const { decisions, team } = getProjectMemory(store).sections;
    expect(decisions).toMatchObject([
      { content: 'Use queues', reason: 'load', sourceMeetingId: 'm1' },
      { content: 'No cron', reason: '' },
    ]);
    expect(decisions[1]).not.toHaveProperty('sourceMeetingId');
    expect(team).toMatchObject([{ content: 'Ana leads', reason: '' }]);
  });

  // A null reply counts as success but leaves no marker, so a later run asks again. A sections
  // object completes the import even if it is empty.
  it.each<[string, () => Response, object, string[]]>([
    ['no reply', () => Response.error(), { ok: false, error: 'fetch failed' }, []],
    [
      'a refusal',
      () => Response.json(CLOUD, { status: 401 }),
      { ok: false, error: 'fetch failed' },
      [],
    ],
    ['a web page', () => new Response('<html>'), { ok: false, error: 'fetch failed' }, []],
    ['an empty reply', () => Response.json(null), { ok: true, imported: 0, skipped: false }, []],
    [
      'an empty memory',
      () => Response.json({ sections: {} }),
      { ok: true, imported: 0, skipped: false },
      ['migrated.json'],
    ],
  ])('can be requested again unless it was completed: %s', async (...row) => {
    const [, answer, reply, files] = row;
    expect(await importer(answer).run('u')).toEqual(reply);
    expect(readdirSync(dir)).toEqual(files);
    expect(store.count().total).toBe(0);
  });

  it('writes nothing twice after it failed halfway', async () => {
    const { run } = importer(() => Response.json(CLOUD));
    // Two rows go in before the third insert aborts, so a count of 0 shows that they were rolled
    // back.
    store.db.exec(`CREATE TRIGGER full BEFORE INSERT ON memory_records WHEN new.seq = 3
                   BEGIN SELECT raise(ABORT, 'disk full'); END`);
    await expect(run('u')).rejects.toThrow('disk full');
    expect(store.count().total).toBe(0);
    store.db.exec('DROP TRIGGER full');
    const folder = dir;
    // With the folder missing, the entries are committed and only the marker can't be written. The
    // next run finds all three in the log and writes none, but doesn't count as skipped.
    dir = join(folder, 'missing');
    await expect(run('u')).rejects.toThrow('ENOENT');
    dir = folder;
    expect(await run('u')).toEqual({ ok: true, imported: 0, skipped: false });
    expect(store.count().total).toBe(3);
  });
});
