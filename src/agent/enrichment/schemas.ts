import type { CompletionCall } from '../../core/providers/contracts.ts';
import { PROJECT_MEMORY_SECTIONS } from '../../data/memory/projectMemory.ts';
import type { UnknownRecord } from '../../shared/input.ts';

/**
 * The form of the model's two replies. The descriptions are sent to it as rules. Strict output has no
 * optional properties, so anything absent is an empty string or list.
 */
type OutputSchema = NonNullable<CompletionCall['jsonSchema']>;

const AFFECTS_USER_DESCRIPTION =
  'Whether this item affects the signed-in user. Set to true when the user directly owns/is named or is expected to answer, or when the outcome changes their work. Set false when identity is unknown or the item concerns someone else. Never guess when identity is unclear. Default false.';

const text = (description?: string): UnknownRecord => ({
  type: 'string',
  ...(description === undefined ? {} : { description }),
});

const closed = (properties: UnknownRecord): UnknownRecord => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
  additionalProperties: false,
});

const listOf = (items: UnknownRecord, description: string): UnknownRecord => ({
  type: 'array',
  description,
  items,
});

const affectsUser: UnknownRecord = { type: 'boolean', description: AFFECTS_USER_DESCRIPTION };

export const MEETING_ANALYSIS_JSON_SCHEMA: OutputSchema = {
  name: 'meeting_analysis',
  schema: closed({
    summary: text('2-4 sentence overview of the meeting.'),
    shortSummary: text('One-line summary.'),
    decisions: listOf(
      closed({
        decision: text(),
        context: text('Brief context for the decision. Empty string when none.'),
        participants: listOf(
          text(),
          'Participants involved in the decision. Empty array when unknown.',
        ),
        affectsUser,
      }),
      'Decisions made in the meeting. Empty array when none.',
    ),
    actions: listOf(
      closed({
        action: text(),
        owner: text('Owner as stated in the meeting. Do not invent owners.'),
        deadline: text(
          'Deadline as stated. Empty string when none was stated — do not invent dates.',
        ),
        context: text('Brief context. Empty string when none.'),
        affectsUser,
      }),
      'Action items with owners. Empty array when none.',
    ),
    topics: listOf(
      closed({ name: text(), summary: text('Short topic summary. Empty string when none.') }),
      'Topics discussed. Empty array when none.',
    ),
    openQuestions: listOf(
      closed({ text: text(), affectsUser }),
      'Questions left open. Empty array when none.',
    ),
    nextSteps: listOf(closed({ text: text(), affectsUser }), 'Next steps. Empty array when none.'),
  }),
};

export const ENRICHMENT_ENTRIES_JSON_SCHEMA: OutputSchema = {
  name: 'project_memory_entries',
  schema: closed({
    entries: listOf(
      closed({
        section: {
          type: 'string',
          enum: PROJECT_MEMORY_SECTIONS,
          description: 'The project-memory section this entry belongs to.',
        },
        content: text('The concise fact.'),
        reason: text('Why it matters (enables future judgment).'),
        supersedes: text(
          "When this entry REPLACES an existing Project Memory entry that is no longer true (a changed decision, target, owner or role), copy that old entry's text here exactly — it is then retired. Empty string when this entry replaces nothing. Never retire an entry that is still true.",
        ),
      }),
      'Entries to ADD to the project memory. Empty array if nothing new is worth recording.',
    ),
  }),
};
