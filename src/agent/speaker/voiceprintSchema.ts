/** What one meeting holds for one name. */
const MEETING_COLUMNS = `
    user_id TEXT NOT NULL,
    name TEXT NOT NULL,
    meeting_id TEXT NOT NULL,
    vec BLOB NOT NULL,
    seconds REAL NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (user_id, name, meeting_id)`;

/**
 * The voiceprint tables in a user's memory file. The script only adds what is missing and never changes
 * existing rows. Every vector has length 1.
 */
export const CREATE_SQL = `
  -- A confirmed person, or one who waits for the engineer's confirmation.
  CREATE TABLE IF NOT EXISTS voiceprint_person (
    user_id TEXT NOT NULL,
    name TEXT NOT NULL,
    centroid BLOB NOT NULL,
    seconds REAL NOT NULL,
    meetings INTEGER NOT NULL,
    confirmed_at TEXT,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (user_id, name)
  );

  -- The meetings that a confirmed person's voiceprint is made of.
  CREATE TABLE IF NOT EXISTS voiceprint_contribution (${MEETING_COLUMNS});
  CREATE INDEX IF NOT EXISTS idx_vp_contrib_meeting
    ON voiceprint_contribution (user_id, meeting_id);

  -- The meetings that speak for a name that isn't confirmed.
  CREATE TABLE IF NOT EXISTS voiceprint_proposal (${MEETING_COLUMNS});

  -- The voices that were named in a meeting: what its contribution or proposal is made of.
  CREATE TABLE IF NOT EXISTS voiceprint_part (
    user_id TEXT NOT NULL,
    name TEXT NOT NULL,
    meeting_id TEXT NOT NULL,
    part_key TEXT NOT NULL,
    vec BLOB NOT NULL,
    seconds REAL NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (user_id, name, meeting_id, part_key)
  );
  CREATE INDEX IF NOT EXISTS idx_vp_part_meeting ON voiceprint_part (user_id, meeting_id);

  -- Names that the engineer never wants to be asked about again.
  CREATE TABLE IF NOT EXISTS voiceprint_declined (
    user_id TEXT NOT NULL,
    name TEXT NOT NULL,
    declined_at TEXT NOT NULL,
    PRIMARY KEY (user_id, name)
  );
`;
