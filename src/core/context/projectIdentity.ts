import type { IdentityPrefix, ProjectIdentity } from '../../data/prompts/projectIdentityBlock.ts';
import { compareTexts } from '../../shared/text.ts';
import { isTicketPrefix } from '../../shared/ticketPrefix.ts';

/** Text in the engineer's memory that may mention tickets. */
export interface IdentityEvidenceDoc {
  readonly text: string;
  /** ISO 8601 in UTC. */
  readonly date: string;
  /** Texts about the same meeting have the same source. */
  readonly sourceId: string;
}

export interface TicketKey {
  readonly prefix: string;
  readonly number: number;
}

const TICKET_RE = /\b([A-Z]{2,10})-(\d{1,6})\b/g;

/** A single ticket, however often it is mentioned, doesn't make a board. */
const MIN_DISTINCT_TICKETS = 2;
const DEFAULT_CURRENT_WINDOW_DAYS = 90;
const DEFAULT_MAX_HISTORICAL = 3;
const DAY_MS = 86_400_000;

/** In the order of the text, including repeated ones. */
export function extractTicketKeys(text: string): TicketKey[] {
  return [...text.matchAll(TICKET_RE)]
    .map(([, prefix = '', digits]) => ({ prefix, number: Number(digits) }))
    .filter(({ prefix }) => isTicketPrefix(prefix));
}

interface IdentityInput {
  /** Newest first. */
  readonly docs: readonly IdentityEvidenceDoc[];
  /** Epoch milliseconds. */
  readonly now: number;
  readonly currentWindowDays?: number;
  readonly maxHistorical?: number;
}

/**
 * Returns the board with the most tickets among those seen recently, and the boards that have gone
 * quiet. Null if none has been seen recently.
 */
export function deriveProjectIdentity(input: IdentityInput): ProjectIdentity | null {
  const { currentWindowDays = DEFAULT_CURRENT_WINDOW_DAYS } = input;
  const oldest = input.now - currentWindowDays * DAY_MS;
  const boards = countTickets(input.docs).filter(({ tickets }) => tickets >= MIN_DISTINCT_TICKETS);
  const isCurrent = ({ lastSeen }: IdentityPrefix) => Date.parse(lastSeen) >= oldest;
  const laterFirst = (a: IdentityPrefix, b: IdentityPrefix) => compareTexts(b.lastSeen, a.lastSeen);

  const [dominant] = boards
    .filter(isCurrent)
    .toSorted((a, b) => b.tickets - a.tickets || b.sources - a.sources || laterFirst(a, b));
  if (!dominant) return null;
  const historical = boards
    .filter((board) => !isCurrent(board))
    .toSorted(laterFirst)
    .slice(0, input.maxHistorical ?? DEFAULT_MAX_HISTORICAL);
  return { origin: 'derived', dominant, historical };
}

/** Returns each prefix with its evidence, in the order in which they first occur. */
function countTickets(docs: readonly IdentityEvidenceDoc[]): IdentityPrefix[] {
  const seen = new Map<string, { tickets: Set<number>; sources: Set<string>; lastSeen: string }>();
  for (const { text, date, sourceId } of docs) {
    const day = date.slice(0, 10);
    for (const { prefix, number } of extractTicketKeys(text)) {
      let board = seen.get(prefix);
      if (!board)
        seen.set(prefix, (board = { tickets: new Set(), sources: new Set(), lastSeen: day }));
      board.tickets.add(number);
      board.sources.add(sourceId);
      if (day > board.lastSeen) board.lastSeen = day;
    }
  }
  return [...seen].map(([prefix, { tickets, sources, lastSeen }]) => ({
    prefix,
    tickets: tickets.size,
    sources: sources.size,
    lastSeen,
  }));
}

/** "QPX" or "QPX — Storefront". Unlike a derived prefix, this one may contain digits. */
const BOARD_LINE = /^([A-Z][A-Z0-9]{1,9})(?:\s*[—–:-]\s*(\S.*))?$/;

/**
 * Reads the line that the engineer wrote as an identity. Any text is valid; returns null if it is
 * blank.
 */
export function parseIdentityOverride(line: string): ProjectIdentity | null {
  const overrideText = line.trim();
  if (overrideText === '') return null;
  const [, prefix, boardName] = BOARD_LINE.exec(overrideText) ?? [];
  return {
    origin: 'override',
    dominant: prefix === undefined ? null : { prefix, tickets: 0, sources: 0, lastSeen: '' },
    historical: [],
    ...(boardName === undefined ? {} : { boardName: boardName.trim() }),
    overrideText,
  };
}
