import { basename, isAbsolute, join } from 'node:path';

import type { UserId } from '../../../shared/ids.ts';
import { asRecord, recordsOf, textsOf, type UnknownRecord } from '../../../shared/input.ts';
import { createSettingsFile } from '../../../shared/settingsFile.ts';
import type { CodingDraft, CodingSessionRecord, CodingSettings } from '../record/codingSession.ts';
import type { DesktopRow } from '../record/relayContract.ts';

/** A row that the relay hasn't accepted yet. */
export interface UnsentRow extends DesktopRow {
  /** The account whose phone it is for. */
  readonly userId: UserId;
}

/**
 * What the coding agent keeps between starts of the program. Reads return copies. A write resolves once
 * it is on disk.
 */
export interface CodingAgentStore {
  /** Returns the sessions whose run ended with the program, in the order of the file. */
  justInterrupted(): string[];

  settings(): CodingSettings;
  setEnabled(enabled: boolean): Promise<void>;
  /** Rejects with a message for the engineer if the key or the folder isn't valid. */
  setRepo(projectKey: string, path: string): Promise<void>;
  removeRepo(projectKey: string): Promise<void>;
  /** Returns the folder of the ticket's project. */
  repoFor(ticketKey: string): string | null;
  /**
   * Finds a repository by its key or by the name of its folder, in any letter case. A key as it is
   * stored comes first, since another repository's folder may have the same name.
   */
  repoNamed(name: string): { projectKey: string; path: string } | null;

  sessions(): CodingSessionRecord[];
  session(ref: string): CodingSessionRecord | null;
  putSession(record: CodingSessionRecord): Promise<void>;
  deleteSession(ref: string): Promise<void>;

  hasDrafts(): boolean;
  draft(ref: string): CodingDraft | null;
  putDraft(draft: CodingDraft): Promise<void>;
  deleteDraft(ref: string): Promise<void>;

  /**
   * Returns rows that were handled but that the relay may hand out again. Handling a reply twice would
   * pay for another run.
   */
  handledRows(): string[];
  putHandledRow(id: string): Promise<void>;
  /** For rows that the relay won't hand out any more. */
  deleteHandledRows(ids: readonly string[]): Promise<void>;

  /** Oldest first. */
  unsentRows(): UnsentRow[];
  putUnsentRow(row: UnsentRow): Promise<void>;
  deleteUnsentRows(clientIds: readonly string[]): Promise<void>;
}

/** Everything in the file, in the order in which it is written. */
interface StoredState {
  settings: { enabled: boolean; repoMap: Record<string, string> };
  sessions: CodingSessionRecord[];
  drafts: CodingDraft[];
  handledRows: string[];
  unsentRows: UnsentRow[];
}

interface StorePersistence {
  load(): Promise<unknown>;
  save(state: unknown): Promise<void>;
}

const PROJECT_KEY = /^[A-Z][A-Z0-9_]+$/;

export const codingAgentStorePath = (userData: string): string =>
  join(userData, 'kelvo-coding-agent.json');

export const fileStorePersistence = (path: string): StorePersistence =>
  createSettingsFile(path, { indent: 2 });

/** A Mac may store the letters of a folder's name in another form than a phone sends them. */
const looseName = (name: string) => name.trim().normalize().toLowerCase();

export function projectKeyOf(ticketKey: string): string {
  return (ticketKey.split('-', 1)[0] ?? '').toUpperCase();
}

export async function createCodingAgentStore(
  persistence: StorePersistence,
): Promise<CodingAgentStore> {
  const state = readState(await persistence.load());
  const { settings } = state;
  const justInterrupted: string[] = [];
  state.sessions = state.sessions.map((session) => {
    if (session.state !== 'running' && session.state !== 'waiting') return session;
    justInterrupted.push(session.ref);
    return { ...session, state: 'interrupted' };
  });

  const save = () => persistence.save(state);
  const without = <Item extends { ref: string }>(items: readonly Item[], ref: string) =>
    items.filter((item) => item.ref !== ref);

  return {
    justInterrupted: () => [...justInterrupted],

    settings: () => structuredClone(settings),
    async setEnabled(enabled) {
      settings.enabled = enabled;
      await save();
    },
    async setRepo(projectKey, path) {
      const key = projectKey.trim().toUpperCase();
      if (!PROJECT_KEY.test(key)) throw new Error('Invalid JIRA project key (e.g. QPX).');
      if (!isAbsolute(path)) throw new Error('Repo folder must be an absolute path.');
      settings.repoMap[key] = path;
      await save();
    },
    async removeRepo(projectKey) {
      delete settings.repoMap[projectKey.trim().toUpperCase()];
      await save();
    },
    repoFor(ticketKey) {
      const key = projectKeyOf(ticketKey);
      return (Object.hasOwn(settings.repoMap, key) && settings.repoMap[key]) || null;
    },
    repoNamed(name) {
      const repos = Object.entries(settings.repoMap);
      const found =
        repos.find(([key]) => key === name.trim()) ??
        repos.find(([key, path]) =>
          [key, basename(path)].some((each) => looseName(each) === looseName(name)),
        );
      return found ? { projectKey: found[0], path: found[1] } : null;
    },

    sessions: () => structuredClone(state.sessions),
    session: (ref) => structuredClone(state.sessions.find((item) => item.ref === ref) ?? null),
    async putSession(record) {
      const index = state.sessions.findIndex(({ ref }) => ref === record.ref);
      if (index < 0) state.sessions.push(structuredClone(record));
      else state.sessions[index] = structuredClone(record);
      await save();
    },
    async deleteSession(ref) {
      state.sessions = without(state.sessions, ref);
      await save();
    },

    hasDrafts: () => state.drafts.length > 0,
    draft: (ref) => structuredClone(state.drafts.find((item) => item.ref === ref) ?? null),
    async putDraft(draft) {
      state.drafts = [...without(state.drafts, draft.ref), structuredClone(draft)];
      await save();
    },
    async deleteDraft(ref) {
      state.drafts = without(state.drafts, ref);
      await save();
    },

    handledRows: () => [...state.handledRows],
    async putHandledRow(id) {
      if (state.handledRows.includes(id)) return;
      state.handledRows.push(id);
      await save();
    },
    async deleteHandledRows(ids) {
      state.handledRows = state.handledRows.filter((id) => !ids.includes(id));
      await save();
    },

    unsentRows: () => structuredClone(state.unsentRows),
    async putUnsentRow(row) {
      state.unsentRows.push(structuredClone(row));
      await save();
    },
    async deleteUnsentRows(clientIds) {
      const left = state.unsentRows.filter(({ clientId }) => !clientIds.includes(clientId));
      if (left.length === state.unsentRows.length) return;
      state.unsentRows = left;
      await save();
    },
  };
}

function readState(stored: unknown): StoredState {
  const { settings, sessions, drafts, handledRows, unsentRows } = asRecord(stored);
  const { enabled, repoMap } = asRecord(settings);
  return {
    settings: {
      enabled: enabled === true,
      repoMap: Object.fromEntries(
        Object.entries(asRecord(repoMap)).filter(
          (entry): entry is [string, string] =>
            PROJECT_KEY.test(entry[0]) && typeof entry[1] === 'string' && isAbsolute(entry[1]),
        ),
      ),
    },
    sessions: entriesOf<CodingSessionRecord>(sessions),
    drafts: entriesOf<CodingDraft>(drafts),
    handledRows: textsOf(handledRows),
    unsentRows: recordsOf(unsentRows) as unknown as UnsentRow[],
  };
}

/** Entries from an earlier version have no target. */
function entriesOf<Entry>(list: unknown): Entry[] {
  const hasCurrentFormat = ({ ref, target }: UnknownRecord) =>
    typeof ref === 'string' && (target === 'repo' || target === 'scratch');
  return recordsOf(list).filter(hasCurrentFormat) as Entry[];
}
