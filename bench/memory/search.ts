/*
 * Times `searchSegments` on the filled database with queries of one rare, three common or twelve
 * common words, and reports the 95th percentile for each kind. Every query also goes to a single
 * full-text statement, and the ratio compares the two totals. The seeded generator makes the
 * queries the same in every run.
 */
import { openDatabase } from '../../src/data/memory/database.ts';
import { searchSegments } from '../../src/data/memory/search.ts';
import { percentile } from '../../src/shared/figures.ts';
import type { Report } from '../report.ts';
import { timed } from '../shared/timed.ts';
import { filledPartition, seededRandom, WORDS } from './partition.ts';

const QUERIES = 50;
/** The hundred most common words make up half of what is said. */
const COMMON = WORDS.slice(0, 100);
const RARE = WORDS.slice(WORDS.length / 2);

const KINDS = [
  { name: 'rare', count: 1, words: RARE },
  { name: 'three', count: 3, words: COMMON },
  { name: 'twelve', count: 12, words: COMMON },
];

const BARE = `
SELECT ord, meeting_id, speaker, s.text, timestamp, snippet(seg_fts, 0, '', '', '…', 24)
FROM seg_fts JOIN transcript_segments s ON ord = seg_fts.rowid
WHERE seg_fts MATCH ? AND is_final = 1 ORDER BY bm25(seg_fts) LIMIT 200`;

/**
 * How long a search blocks everything else, also compared with the single statement that could replace
 * it.
 */
export async function benchSearch(report: Report): Promise<void> {
  const db = openDatabase(await filledPartition());
  const bare = db.prepare<[string]>(BARE);
  const random = seededRandom();
  let searched = 0;
  let bared = 0;
  for (const { name, count, words } of KINDS) {
    const times = Array.from({ length: QUERIES }, () => {
      const chosen = new Set<string>();
      // Draws again on duplicates, so that a query has exactly `count` different words.
      while (chosen.size < count) chosen.add(words[Math.floor(random() * words.length)]!);
      // SQLite's full-text syntax requires all words that merely stand side by side, so OR is
      // written out.
      bared += timed(() => bare.all([...chosen].join(' OR ')));
      return timed(() => searchSegments(db, [...chosen].join(' ')));
    });
    searched += times.reduce((sum, time) => sum + time, 0);
    report(`search.${name}`, percentile(times, 0.95), 'ms');
  }
  // Above 1, the search takes longer than the bare statement.
  report('search.ratio', searched / bared);
  db.close();
}
