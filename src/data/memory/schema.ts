/**
 * Returns the SQL for a field of a record's payload. The indexes below use exactly this text, and only
 * queries with the same text can use them. SQLite's JSON functions fail for a damaged payload, and a
 * single such row would hide all others.
 */
export const payloadMember = (name: string): string =>
  `iif(json_valid(payload), json_extract(payload, '$.${name}'), NULL)`;

/**
 * Applied every time a file is opened. Each statement creates its object only if it is missing, so a
 * file from an earlier version gets every table, index and trigger that has been added since. Changes
 * to existing objects need a migration (migrations.ts).
 *
 * Add tables only at the end, and columns only at the end of their table. The first page of a damaged
 * file may be replaced with that of a new one, which must describe the older file's tables too.
 */
export const SCHEMA = `
CREATE TABLE IF NOT EXISTS memory_records (
  id TEXT PRIMARY KEY,
  record_type TEXT NOT NULL,
  user_id TEXT NOT NULL,
  seq INTEGER NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  tier TEXT NOT NULL,
  payload TEXT NOT NULL,
  synced INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS idx_records_type_seq ON memory_records (record_type, seq);
CREATE INDEX IF NOT EXISTS idx_records_synced ON memory_records (synced, seq);
CREATE INDEX IF NOT EXISTS idx_records_analysis
  ON memory_records (${payloadMember('meetingId')}, seq) WHERE record_type = 'meeting_analysis';
CREATE INDEX IF NOT EXISTS idx_records_series
  ON memory_records (${payloadMember('seriesMasterId')}, ${payloadMember('startedAt')}, seq)
  WHERE record_type = 'meeting_series_instance';

CREATE TABLE IF NOT EXISTS transcript_segments (
  ord INTEGER PRIMARY KEY AUTOINCREMENT,
  meeting_id TEXT NOT NULL,
  text TEXT NOT NULL,
  speaker TEXT,
  channel TEXT,
  timestamp TEXT NOT NULL,
  is_final INTEGER NOT NULL,
  confidence REAL,
  window_ms INTEGER
);
CREATE INDEX IF NOT EXISTS idx_segments_meeting
  ON transcript_segments (meeting_id, is_final, timestamp);
CREATE INDEX IF NOT EXISTS idx_segments_speaker
  ON transcript_segments (speaker, timestamp) WHERE is_final = 1;

CREATE TABLE IF NOT EXISTS briefing_cache (
  key TEXT NOT NULL,
  user_id TEXT NOT NULL,
  draft TEXT NOT NULL,
  expires_at INTEGER NOT NULL,
  PRIMARY KEY (user_id, key)
);

CREATE TABLE IF NOT EXISTS surfacing_cards (
  user_id TEXT NOT NULL,
  card_id TEXT NOT NULL,
  meeting_id TEXT NOT NULL,
  payload TEXT NOT NULL,
  detail TEXT,
  created_at TEXT NOT NULL,
  PRIMARY KEY (user_id, card_id)
);
CREATE INDEX IF NOT EXISTS idx_surfacing_cards_meeting
  ON surfacing_cards (user_id, meeting_id, created_at);

-- The last change to a meeting's cards: what is made from them is made anew once it moves on.
CREATE TABLE IF NOT EXISTS card_changes (
  change INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id TEXT NOT NULL,
  meeting_id TEXT NOT NULL,
  UNIQUE (user_id, meeting_id)
);
CREATE TRIGGER IF NOT EXISTS surfacing_cards_ai AFTER INSERT ON surfacing_cards BEGIN
  DELETE FROM card_changes WHERE user_id = new.user_id AND meeting_id = new.meeting_id;
  INSERT INTO card_changes (user_id, meeting_id) VALUES (new.user_id, new.meeting_id);
END;
CREATE TRIGGER IF NOT EXISTS surfacing_cards_ad AFTER DELETE ON surfacing_cards BEGIN
  DELETE FROM card_changes WHERE user_id = old.user_id AND meeting_id = old.meeting_id;
  INSERT INTO card_changes (user_id, meeting_id) VALUES (old.user_id, old.meeting_id);
END;
CREATE TRIGGER IF NOT EXISTS surfacing_cards_au
  AFTER UPDATE OF payload, meeting_id ON surfacing_cards BEGIN
  DELETE FROM card_changes
    WHERE user_id = new.user_id AND meeting_id IN (old.meeting_id, new.meeting_id);
  INSERT INTO card_changes (user_id, meeting_id)
    SELECT new.user_id, old.meeting_id UNION SELECT new.user_id, new.meeting_id;
END;

CREATE TABLE IF NOT EXISTS card_threads (
  user_id TEXT NOT NULL,
  card_id TEXT NOT NULL,
  seq INTEGER NOT NULL,
  role TEXT NOT NULL,
  content TEXT NOT NULL,
  created_at TEXT NOT NULL,
  PRIMARY KEY (user_id, card_id, seq)
);

CREATE VIRTUAL TABLE IF NOT EXISTS seg_fts USING fts5(
  text,
  content='transcript_segments',
  content_rowid='ord',
  tokenize='porter unicode61'
);
CREATE TRIGGER IF NOT EXISTS seg_fts_ai AFTER INSERT ON transcript_segments BEGIN
  INSERT INTO seg_fts (rowid, text) VALUES (new.ord, new.text);
END;
CREATE TRIGGER IF NOT EXISTS seg_fts_ad AFTER DELETE ON transcript_segments BEGIN
  INSERT INTO seg_fts (seg_fts, rowid, text) VALUES ('delete', old.ord, old.text);
END;
CREATE TRIGGER IF NOT EXISTS seg_fts_au AFTER UPDATE OF text ON transcript_segments BEGIN
  INSERT INTO seg_fts (seg_fts, rowid, text) VALUES ('delete', old.ord, old.text);
  INSERT INTO seg_fts (rowid, text) VALUES (new.ord, new.text);
END;

CREATE VIRTUAL TABLE IF NOT EXISTS doc_fts USING fts5(
  meeting_id UNINDEXED,
  doc,
  tokenize='porter unicode61'
);

-- Which row of doc_fts holds a meeting's document, and from what it was made.
CREATE TABLE IF NOT EXISTS meeting_docs (
  doc_row INTEGER PRIMARY KEY,
  meeting_id TEXT NOT NULL UNIQUE,
  made_from TEXT NOT NULL
);

-- Tells the file from any other, so that only its own list of tables is used to repair it.
CREATE TABLE IF NOT EXISTS file_mark (mark TEXT NOT NULL);

-- Meetings whose analysis the project memory hasn't learnt from yet, and from what it was made.
CREATE TABLE IF NOT EXISTS unlearnt_meetings (
  meeting_id TEXT PRIMARY KEY,
  made_from TEXT NOT NULL
);
`;
