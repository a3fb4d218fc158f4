/*
 * Builds complete session and draft records, so that a test names only the fields it is about. The
 * caller's fields are spread last and replace the defaults. The paths are mere text, and nothing
 * is created on disk.
 */
import type { CodingDraft, CodingSessionRecord } from '../record/codingSession.ts';

/** Returns a session with these fields, for tests. */
export function codingSession(own: Partial<CodingSessionRecord> = {}): CodingSessionRecord {
  return {
    ref: 'session',
    origin: 'desk',
    userId: 'aase',
    ticketKey: null,
    title: 'Fix the footer',
    request: 'Fix the footer',
    target: 'repo',
    repoPath: '/src/shop',
    worktreeName: 'fix-the-footer',
    worktreePath: '/home/aase/Kelvo/coding/worktrees/shop/fix-the-footer',
    branch: 'kelvo/fix-the-footer',
    baseSha: null,
    state: 'review',
    costUsd: 0,
    lastSeq: 0,
    createdAt: '2026-05-04T08:00:00.000Z',
    updatedAt: '2026-05-04T08:00:00.000Z',
    ...own,
  };
}

/**
 * Returns a draft with these fields. By default it has the same `ref` and request as
 * `codingSession`.
 */
export function codingDraft(own: Partial<CodingDraft> = {}): CodingDraft {
  return {
    ref: 'session',
    origin: 'desk',
    userId: 'aase',
    ticketKey: null,
    ticketSummary: '',
    request: 'Fix the footer',
    target: 'repo',
    repoPath: '/src/shop',
    targetName: 'shop',
    worktreeName: 'fix-the-footer',
    brief: "I'll fix the footer.",
    createdAt: '2026-05-04T08:00:00.000Z',
    ...own,
  };
}
