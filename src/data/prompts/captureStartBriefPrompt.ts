import { EMIT_SURFACING_CARD_TOOL } from './emitSurfacingCardTool.ts';

/** The calendar invitation for the meeting that is about to start. */
export interface CaptureStartBriefEvent {
  readonly title: string;
  /** Local time with its offset. */
  readonly startAt: string;
  readonly attendeeNames: readonly string[];
  readonly bodyPreview?: string | undefined;
}

export interface CaptureStartBrief {
  readonly event: CaptureStartBriefEvent;
  readonly jiraProjects?: readonly { key: string; name: string }[] | undefined;
}

/**
 * For the minute in which people join. Nobody is talking yet, so the invitation replaces the
 * transcript.
 */
export function buildCaptureStartBriefPrompt({
  event,
  jiraProjects = [],
}: CaptureStartBrief): string {
  const invited = event.attendeeNames.filter((name) => name.trim() !== '');
  const notes = event.bodyPreview?.trim();
  const projects = jiraProjects
    .filter((project) => project.key)
    .map(({ key, name }) => (name ? `${key} (${name})` : key));
  return [
    `The engineer just hit record and is joining a meeting that is about to start: "${event.title.trim()}" (scheduled ${event.startAt}). Nobody is talking yet: he has roughly one quiet minute while people join, the only moment in the meeting when he can read something properly.`,
    '',
    `Spend that minute working out what the meeting is going to be about and what he needs to hold when it starts. Use the read-only tools, because the invite names the work: the tickets on the relevant board (what sits in refinement, in progress or blocked, and who owns it), recent code changes touching it, and the documents or decisions behind it. Then call \`${EMIT_SURFACING_CARD_TOOL}\` exactly once.`,
    ...(invited.length > 0 ? ['', `Invited: ${invited.join(', ')}.`] : []),
    ...(notes ? ['', 'Invite notes:', '"""', notes, '"""'] : []),
    ...(projects.length > 0
      ? [
          '',
          `Jira projects available to search: ${projects.join(', ')}. Work out which one the invite is about; do not guess a ticket id — search for it.`,
        ]
      : []),
    '',
    'Shape the card as a PAIR, the same way an answer card works:',
    '1. The first section says what the meeting is about and where it stands, in one or two plain sentences he could say out loud if someone asked "where are we up to?".',
    '2. The second section carries the heading exactly "High-level picture" and gives two to four sentences of orientation: the state of the work, the mechanism or constraint that makes it interesting, what is likely to be contentious. Write it for someone who has not opened the ticket in a week.',
    '3. The remaining sections hold the specific items he scans while people say hello: ticket ids with status and owner, relevant files or recent changes, open questions.',
    '',
    'Use **bold** for the key terms (ticket ids, statuses, component and file names) and *italic* for a qualifier that changes the meaning: he is skimming.',
    '',
    'When the invite and what the tools find yield nothing concrete (no tickets, no recent work, nothing but a title), reply "NO_TOPIC" instead of emitting a filler card.',
  ].join('\n');
}
