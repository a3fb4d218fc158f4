import * as z from 'zod';

import {
  CARD_TYPES,
  SECTION_SOURCES,
  type SurfacingCardPayload,
} from '../../../data/memory/card.ts';
import { hasContents } from '../../../data/memory/cardContents.ts';
import { defineTerminalTool } from '../defineTerminalTool.ts';
import {
  type BRIEFING_SECTION_KEYS,
  normalizeBriefingSections,
} from '../deliveries/briefingSections.ts';
import { normalizeMobileAnswer } from '../deliveries/mobileAnswer.ts';
import { normalizeCard } from '../deliveries/normalizeCard.ts';

const section = z.strictObject({
  heading: z.string().optional(),
  items: z.array(z.string()),
});

const diagram = z.strictObject({ label: z.string().optional(), content: z.string() });

export const emitSurfacingCard = defineTerminalTool({
  name: 'mcp__kelvo__emit_surfacing_card',
  description:
    'Emits the finished surfacing card for the current topic. Call it EXACTLY ONCE, and ONLY with a concrete topic worth surfacing and enough grounding; never for small talk or an unfinished thought.',
  input: {
    type: z
      .enum(CARD_TYPES)
      .describe(
        'context: grounding or background. comparison: two options weighed. investigation: a thing to check.',
      ),
    title: z
      .string()
      .describe('A short noun-phrase title that can be taken in at a glance, mid-meeting.'),
    sections: z
      .array(
        section.extend({
          source: z
            .enum(SECTION_SOURCES)
            .optional()
            .describe(
              'What this section rests on. Sources differ in what they can support, and the engineer reads the card without knowing which one you used. transcript: someone said it in this meeting. screen: it is on the shared screen right now, the board or document that the room is looking at. jira: a ticket search or fetch; this is evidence that the ticket EXISTS and whom it is nominally assigned to, NOT of what anyone works on today, and it reaches across projects that the engineer may have left. confluence, slack, figma, repo, archive, memory: that store. inferred: your own reasoning with no source behind it; label it as such rather than borrow the authority of the sections around it. Omit only when you genuinely cannot tell: a wrong label is worse than none.',
            ),
        }),
      )
      .describe(
        'Terse, high-signal bullet sections. Items may mark the key terms that a reader must pick out at a glance in **bold** and a meaning-changing qualifier in *italics*: emphasis goes on terms, never on whole sentences.',
      ),
    diagrams: z.array(diagram).optional(),
    sideBySideDiagrams: z.strictObject({ left: diagram, right: diagram }).optional(),
    supersedes: z
      .string()
      .optional()
      .describe(
        'The [id] of an earlier card, from the prompt\'s "Already surfaced" list, that this card CORRECTS AND REPLACES. Use it when you now have better evidence than that card was built from. A ticket search says that a ticket exists and whom it is nominally assigned to, not what anyone works on today, across projects that the engineer may have left; the board or document on screen is what the room looks at now; what people say they are doing tells who owns what. When a later, stronger source contradicts a card already surfaced, restate it and set this field, rather than leave the weaker claim standing or repeat it silently as new. Omit it for an ordinary new card.',
      ),
  } satisfies Record<keyof SurfacingCardPayload, z.ZodType>,
  callback: 'onCard',
  deliver(args, onCard, { cardEvidence }) {
    const card = normalizeCard(args, cardEvidence);
    if (!card || !hasContents(card)) return false;
    onCard(card);
    return true;
  },
  accepted: 'Surfaced. Stop now.',
  rejected: 'Card rejected: needs a type, a title, and at least one section.',
});

export const emitCardReply = defineTerminalTool({
  name: 'mcp__kelvo__emit_card_reply',
  description:
    'Emits the finished reply for the card that the engineer has open. Call it EXACTLY ONCE, when the answer is ready: it is the ONLY way the answer reaches the user.',
  input: {
    content: z
      .string()
      .optional()
      .describe(
        'A plain-text summary of one or two lines for the chat bubble. REQUIRED when answering a thread question, optional for a detail expansion.',
      ),
    sections: z
      .array(section)
      .describe('Terse, high-signal bullet sections: at least one section with at least one item.'),
    diagrams: z.array(diagram).optional(),
  },
  callback: 'onReply',
  deliver: (args, onReply) => onReply(args),
  accepted: 'Reply delivered. Stop now.',
  rejected:
    'Reply rejected: needs at least one section with at least one item (and `content` when answering a thread question).',
});

const bullets = (meaning: string) =>
  z
    .array(z.string())
    .describe(
      `${meaning} Up to 3 bullets, each one scannable line; when there is genuinely nothing, the single bullet "Nothing notable."`,
    );

export const emitBriefing = defineTerminalTool({
  name: 'mcp__kelvo__emit_briefing',
  description:
    'Delivers the finished pre-meeting briefing. Call it EXACTLY ONCE, when you have gathered everything you need: it is the ONLY way the briefing reaches the user. All five sections are required.',
  input: {
    context: bullets(
      'What this meeting is likely about, from the title, the prior instance and project memory.',
    ),
    recentActivity: bullets(
      'Relevant decisions, actions or changes since the last related discussion.',
    ),
    keyItems: bullets('Open tickets, pull requests or documents relevant to the agenda.'),
    openThreads: bullets(
      'Unresolved questions or recurring themes; surface anything left open from a prior instance.',
    ),
    headsUp: bullets('Anything the engineer should be aware of going in.'),
  } satisfies Record<(typeof BRIEFING_SECTION_KEYS)[number], z.ZodType>,
  callback: 'onBriefing',
  deliver(args, onBriefing) {
    const sections = normalizeBriefingSections(args);
    if (sections) onBriefing(sections);
    return sections !== null;
  },
  accepted: 'Briefing delivered. Stop now.',
  rejected: 'Briefing rejected: needs at least one bullet in at least one section.',
});

export const emitMobileAnswer = defineTerminalTool({
  name: 'mcp__kelvo__emit_mobile_answer',
  description:
    "Delivers the finished answer to the phone. Call it EXACTLY ONCE, when the answer is ready: it is the ONLY way the answer reaches the user. `spokenAnswer` is read aloud (conversational, at most about 75 words, no markdown), `answerMarkdown` is its fuller written twin, kept in the user's history, and `freshnessNote` states how current the data is.",
  input: {
    spokenAnswer: z
      .string()
      .describe(
        'The answer as it will be spoken: direct, warm, at most about 75 words, no markdown and no links.',
      ),
    answerMarkdown: z
      .string()
      .describe(
        'The full written answer: tight markdown with the specific tickets, pull requests, names and dates.',
      ),
    freshnessNote: z
      .string()
      .describe('How current the data is, for example "answered live from your desktop just now".'),
  },
  callback: 'onMobileAnswer',
  deliver(args, onMobileAnswer) {
    const answer = normalizeMobileAnswer(args);
    if (answer) onMobileAnswer(answer);
    return answer !== null;
  },
  accepted: 'Answer delivered. Stop now.',
  rejected: 'Answer rejected: needs a non-empty spokenAnswer and answerMarkdown.',
});
