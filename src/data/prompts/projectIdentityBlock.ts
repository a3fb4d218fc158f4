/** One of the engineer's ticket prefixes, with the evidence for it. */
export interface IdentityPrefix {
  readonly prefix: string;
  /** How many different ticket numbers were seen. 0 if the engineer set the prefix. */
  readonly tickets: number;
  /** How many different meetings and notes contained it. */
  readonly sources: number;
  /** YYYY-MM-DD. Empty if the engineer set the prefix. */
  readonly lastSeen: string;
}

/** The engineer's current project. */
export interface ProjectIdentity {
  /** Derived from meetings, or set by the engineer. */
  readonly origin: 'derived' | 'override';
  /** The current board. Null if the engineer's line is free text. */
  readonly dominant: IdentityPrefix | null;
  /** Boards that have gone quiet, most recent first. */
  readonly historical: readonly IdentityPrefix[];
  readonly boardName?: string | undefined;
  /** The engineer's line as written. */
  readonly overrideText?: string | undefined;
}

const OFF_BOARD_RULE = [
  "- A ticket on the current board is plausibly this engineer's active work.",
  '- A ticket OUTSIDE that board is NOT evidence of current work, whatever its status field says — a tracker will happily report `In Progress` with this engineer as assignee on a ticket abandoned a year ago and never closed. Check its last-updated date before presenting it as what they are working on, and say how old it is.',
];

/**
 * Returns the identity as prompt lines that end with an empty one. No lines if there is nothing to say.
 */
export function renderProjectIdentityBlock(identity: ProjectIdentity | null | undefined): string[] {
  if (!identity) return [];
  const isOverride = identity.origin === 'override';
  const body = isOverride ? [identity.overrideText ?? ''] : boardLines(identity);
  if (body.length === 0) return [];
  return [
    isOverride
      ? 'Project identity for this engineer (set explicitly by them — authoritative):'
      : 'Project identity for this engineer (derived from their own meeting history):',
    '"""',
    ...body,
    '"""',
    ...OFF_BOARD_RULE,
    '',
  ];
}

function boardLines({ dominant, boardName, historical }: ProjectIdentity): string[] {
  if (!dominant) return [];
  const { prefix, tickets, sources, lastSeen } = dominant;
  const evidence =
    tickets > 0
      ? ` — ${tickets} distinct tickets across ${sources} of their recent meetings, most recently ${lastSeen}.`
      : '.';
  const lines = [`Current board: ${prefix}${boardName ? ` (${boardName})` : ''}${evidence}`];
  if (historical.length > 0) {
    const quiet = historical.map((old) => `${old.prefix} (last seen ${old.lastSeen})`).join(', ');
    lines.push(`Ticket prefixes from their older meetings, quiet since: ${quiet}.`);
  }
  return lines;
}
