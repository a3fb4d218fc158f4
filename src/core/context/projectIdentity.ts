import type { IdentityPrefix, ProjectIdentity } from '../../data/prompts/projectIdentityBlock.ts';
import { compareTexts } from '../../shared/text.ts';
import { isTicketPrefix } from '../../shared/ticketPrefix.ts';

/** A text of the engineer's memory in which tickets may be named. */
export interface IdentityEvidenceDoc {
  readonly text: string;
  /** ISO 8601 in UTC. */
  readonly date: string;
  /** What is said of one meeting in several places has one source. */
  readonly sourceId: string;
}

export interface TicketKey {
  readonly prefix: string;
  readonly number: number;
}

const TICKET_RE = /\b([A-Z]{2,10})-(\d{1,6})\b/g;

/** One number alone, however often it is named, makes no board. */
const MIN_DISTINCT_TICKETS = 2;
const DEFAULT_CURRENT_WINDOW_DAYS = 90;
const DEFAULT_MAX_HISTORICAL = 3;
const DAY_MS = 86_400_000;

/** In the order of the text, repeated ones included. */
export function extractTicketKeys(text: string): TicketKey[] {
  return [...text.matchAll(TICKET_RE)]
    .map(([, prefix = '', digits]) => ({ prefix, number: Number(digits) }))
    .filter(({ prefix }) => isTicketPrefix(prefix));
}

export interface IdentityInput {
  /** The newest first. */
  readonly docs: readonly IdentityEvidenceDoc[];
  /** Epoch milliseconds. */
  readonly now: number;
  readonly currentWindowDays?: number;
  readonly maxHistorical?: number;
}

/**
 * The board with the most tickets among those seen lately, and boards that have gone quiet. None when
 * nothing was seen lately.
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

/** Each prefix with its evidence, in the order in which they are first met. */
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

/** "QPX" or "QPX — Storefront"; unlike a derived prefix, a set one may hold digits. */
const BOARD_LINE = /^([A-Z][A-Z0-9]{1,9})(?:\s*[—–:-]\s*(.+))?$/;

/** The engineer's own line as an identity; none when it is blank. Any text will do. */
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
