import type { CardContents, CardSection, StoredCardPayload } from '../memory/card.ts';
import { type CardForm, contentPieces } from '../memory/cardContents.ts';
import { ACCESS_CLAIM_RULE } from './accessClaimRule.ts';
import { type ProjectIdentity, renderProjectIdentityBlock } from './projectIdentityBlock.ts';

/** Short name of the tool through which a card chat run delivers its reply. */
export const EMIT_CARD_REPLY_TOOL = 'emit_card_reply';

/** A card as the page stores it, without the fields that no prompt shows. */
export type CardChatCard = CardContents &
  Pick<StoredCardPayload, 'id' | 'type' | 'title' | 'requestedQuery' | 'correctedByUser'> & {
    triggerTranscript?: string;
  };

export interface CardChatTurn extends Readonly<Partial<CardContents>> {
  readonly role: 'user' | 'assistant';
  readonly content: string;
}

/** What the user prompt for one turn of a card chat is made from. */
export interface CardChatPromptInput {
  readonly card: CardChatCard;
  /** "detail": more about the card itself. "thread": a question about it. */
  readonly mode: 'detail' | 'thread';
  readonly userMessage?: string | undefined;
  /** The thread so far, oldest turn first. */
  readonly priorTurns?: readonly CardChatTurn[] | undefined;
  readonly transcriptWindow?: string | undefined;
  readonly projectIdentity?: ProjectIdentity | null | undefined;
  /** The engineer's own name. */
  readonly userName?: string | undefined;
}

export function buildCardChatSystemPrompt(): string {
  return [
    "You are Kelvo, a private AI copilot for a senior software engineer. The engineer has a surfacing card from a meeting open in a side panel and wants more from it: either deeper detail on the card, or an answer to a follow-up question asked in the card's thread.",
    '',
    'HOW TO RESPOND — read carefully:',
    `- The ONLY way to respond is to CALL the \`${EMIT_CARD_REPLY_TOOL}\` tool. Any plain text you write is DISCARDED and never shown to the user. Do NOT describe your answer in prose. Call the tool exactly once.`,
    '- You may first gather grounding with the read-only tools (codebase, JIRA, Confluence, Figma, Slack) for any reference that the card or the question names.',
    '',
    'RULES:',
    ACCESS_CLAIM_RULE,
    '- The engineer clicked into this card and is waiting on the panel, possibly mid-meeting: aim to respond within a few seconds. Gather only what you need to answer, and emit the moment you can answer. Once another lookup would not change your reply, stop and emit.',
    '- Ground every specific claim in what the tools actually return. Never fabricate package versions, file paths or ticket keys; mark uncertainty instead of inventing specifics.',
    '- Bullets and code snippets only. No prose paragraphs.',
    '- No metadata, source citations, confidence scores or "Generated on..." lines.',
  ].join('\n');
}

export function buildCardChatUserPrompt(input: CardChatPromptInput): string {
  const transcript = input.transcriptWindow?.trim();
  return [
    ...renderProjectIdentityBlock(input.projectIdentity),
    ...serializeCard(input.card),
    ...(transcript
      ? ['', 'Recent meeting transcript (most recent last):', '"""', transcript, '"""']
      : []),
    ...(input.mode === 'thread'
      ? [
          ...serializeTurns(input.priorTurns ?? [], input.userName),
          '',
          `The engineer asks: ${input.userMessage ?? ''}`,
          ...THREAD_INSTRUCTIONS,
        ]
      : DETAIL_INSTRUCTIONS),
  ].join('\n');
}

const CODE_FENCE = '```';

function serializeCard(card: CardChatCard): string[] {
  const { requestedQuery, triggerTranscript, correctedByUser } = card;
  return [
    'The card the engineer is looking at:',
    `Type: ${card.type}`,
    `Title: ${card.title}`,
    ...contentPieces(card, LINES),
    ...(requestedQuery ? [`The engineer originally asked Kelvo: "${requestedQuery}"`] : []),
    ...(triggerTranscript
      ? ['Transcript excerpt that triggered this card:', `> ${triggerTranscript}`]
      : []),
    ...(correctedByUser?.note
      ? [
          'The engineer corrected this card. Their words hold over all of it that says otherwise:',
          `> ${correctedByUser.note.replaceAll('\n', '\n> ')}`,
        ]
      : []),
  ];
}

function serializeTurns(turns: readonly CardChatTurn[], userName: string | undefined): string[] {
  if (turns.length === 0) return [];
  const userLabel = userName?.trim() || 'User';
  return [
    '',
    'Thread history (oldest first):',
    ...turns.flatMap((turn) => [
      `${turn.role === 'user' ? userLabel : 'Kelvo'}: ${turn.content}`,
      ...contentPieces(turn, LINES).map((line) => `  ${line}`),
    ]),
  ];
}

const LINES: CardForm<string> = {
  // The page may send a section without its items.
  sections: (sections: readonly Partial<CardSection>[]) =>
    sections.flatMap(({ heading, items = [] }) => [
      ...(heading ? [`${heading}:`] : []),
      ...items.map((item) => `- ${item}`),
    ]),
  diagrams: (diagrams) =>
    diagrams.flatMap(({ label, content }) => [
      ...(label ? [`Diagram — ${label}:`] : []),
      ...fenced(content),
    ]),
  sideBySideDiagrams: ({ left, right }) => [
    `Diagram (left) — ${left.label ?? ''}:`,
    ...fenced(left.content),
    `Diagram (right) — ${right.label ?? ''}:`,
    ...fenced(right.content),
  ],
};

function fenced(content: string): string[] {
  return [CODE_FENCE, content, CODE_FENCE];
}

const DETAIL_INSTRUCTIONS = [
  '',
  'Give engineering-depth detail on the card above. This is the deeper reference layer the engineer reads at his desk, not the room-facing summary that the card already is.',
  '',
  'Readers here need concrete references they can act on:',
  '- exact package names and version constraints (for example `jose@5.2.0`);',
  '- specific file path or module names where the relevant code lives;',
  '- named APIs, SDK methods or endpoints involved;',
  '- concrete migration steps or breaking changes with version numbers, and CVE identifiers if a security concern is relevant;',
  '- real artefact references when the tools return them: ticket keys, PR numbers, commit SHAs.',
  '',
  'Shape: 2-4 terse bullet sections. Add diagrams only when they clarify a flow or an architecture, not to pad. If the tools return nothing concrete, give the best known-good engineering reference for the topic and mark the uncertainty rather than inventing specifics.',
  '',
  'When ready, call emit_card_reply exactly once with your sections (content is optional in detail mode).',
];

const THREAD_INSTRUCTIONS = [
  '',
  'Answer the question above. The card is context, not a constraint on your answer. First decide what kind of question it is:',
  '- General knowledge (for example "what does idempotent mean?"): answer it directly and plainly, as you would anywhere else. Do NOT bend the answer toward the card and do not force a connection to it. Reference the card only if that genuinely sharpens the answer, and then in at most one line.',
  "- Specific to this card, the meeting or the engineer's situation: ground the answer in the card (with a quick lookup if it helps) and add information that the card does not already contain.",
  'If the question could be read either way, ground it in the card.',
  '',
  'Shape: 3-5 bullet points OR one code block, never prose paragraphs. Do not repeat a bullet that is already in the card or in a prior thread message. Do not suggest what the engineer should do: he decides.',
  '',
  'If the question asks for code ("show me the code", "how would this look", "implementation", "example"), the reply MUST include at least one literal code snippet wrapped in triple backticks: real, runnable code in the relevant language, in a section of its own. Descriptive bullets about the code are not enough.',
  '',
  'When ready, call emit_card_reply exactly once. `content` is REQUIRED in thread mode: a one-or-two-line plain-text summary shown as the chat bubble above your sections.',
];
