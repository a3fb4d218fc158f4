/*
 * Turns the state of a meeting at one moment into the prompts for a gather: a system prompt
 * without parameters and a user prompt made of lines. The user prompt starts with the head from
 * gatherPromptHead, followed either by a capture start brief alone or by the transcript, the
 * topics already surfaced and one task. buildSurfacingUserPromptParts is where these are put
 * together, and both the joined and the split form derive from it. A separate, shorter prompt asks
 * for words to say at once, from the transcript and recent cards only. Nothing here keeps state
 * between calls.
 */
import { ACCESS_CLAIM_RULE } from './accessClaimRule.ts';
import { buildCaptureStartBriefPrompt, type CaptureStartBrief } from './captureStartBriefPrompt.ts';
import { EMIT_SURFACING_CARD_TOOL } from './emitSurfacingCardTool.ts';
import { gatherPromptHead, type GatherPromptHeadInput } from './gatherPromptHead.ts';
import { type RecentCard, renderRecentCards } from './recentCards.ts';
import { normalizeSurfacedRefs } from './surfacedRefs.ts';

/** What one gather is about. The first of the questions and triggers that is set defines the task. */
export interface SurfacingPromptInput extends GatherPromptHeadInput {
  /**
   * Trimmed and set between triple quotes in the prompt. With a captureStartBrief it isn't used at
   * all.
   */
  readonly transcriptWindow: string;
  /** As sent by the page: titles, or records with a title and possibly a card id. */
  readonly alreadySurfacedTitles?: unknown;
  /** The most recent one comes last. Only used to answer a question to the engineer. */
  readonly recentCards?: readonly RecentCard[] | undefined;
  /** Replaces everything after the head. */
  readonly captureStartBrief?: CaptureStartBrief | undefined;
  /** The question that the engineer typed. */
  readonly explicitQuery?: string | undefined;
  /** What another participant has just asked the engineer. */
  readonly directedQuestion?: string | undefined;
  /** The shared screen changed while nobody was talking about it. */
  readonly screenChangeTriggered?: boolean | undefined;
  /**
   * Used only when no question is set and no screen change triggered the gather. A blank topic
   * counts as none, and the model is then asked to decide for itself whether there is one.
   */
  readonly detectedTopic?: string | undefined;
  /** The request includes an image of the shared screen. */
  readonly visionFrameAttached?: boolean | undefined;
}

/**
 * Takes no input, so whatever differs between meetings or windows has to go into the user prompt.
 * The reply "NO_TOPIC" is agreed on here, and the tasks of the user prompt refer to the same
 * token: change it in all of these places together.
 */
export function buildSurfacingSystemPrompt(): string {
  return [
    'You are Kelvo, a real-time meeting copilot that surfaces private, useful context to a senior software engineer during a live meeting. Every few seconds you see a rolling window of the recent transcript.',
    '',
    'Surface a card ONLY when it gives the engineer something materially useful they do not already have: grounding on the system, ticket or design under active discussion, a trade-off worth weighing, or a sharp question to ask the room. Prefer fewer, higher-level cards: fold a whole thread into one consolidated card that leads with its single most important takeaway. When the window only continues or lightly elaborates something already surfaced, or adds nothing materially new, reply "NO_TOPIC": a quiet panel beats a firehose.',
    '',
    'HOW TO RESPOND:',
    `- To surface a card you must CALL \`${EMIT_SURFACING_CARD_TOOL}\`; any prose you write is discarded and never shown. You may first gather grounding with the read-only tools (codebase, JIRA, Confluence, Figma, Slack) for any reference the transcript names, and then call the tool exactly once. A card from the transcript alone is fine when no lookup is needed.`,
    '- When the window has nothing concrete, reply with the single token "NO_TOPIC" and stop.',
    '',
    'RULES:',
    ACCESS_CLAIM_RULE,
    '- The transcript is the primary source of truth. Use tools only to enrich references the transcript actually names; connected sources return something for any keyword, so never present unrelated hits as the answer.',
    '- When sources disagree, rank them by freshness, not formality: what was spoken in a meeting (this transcript or the meeting archive) outranks the codebase (what shipped), which outranks JIRA (in-flight state), which outranks written documents such as Confluence (often stale plans, superseded later). Lead with the most recent spoken decision and flag the conflict.',
    '- Credit a statement, proposal or decision to the person speaking it: the "Name:" label of that transcript line. A name the speaker merely mentions is not the source; when a speaker builds on someone else\'s earlier idea, the current proposal is the speaker\'s, and the other person gets credit only for their earlier point. With no label, or in doubt, state the point without a name.',
    '- The engineer is waiting on the panel during a live meeting: aim to respond within a few seconds. Gather only what grounds the card, emit as soon as you can, and stop once another lookup would not change the card.',
    '',
    'CARD TYPES:',
    '- "context": background or grounding on a topic, system or ticket; the common case.',
    '- "comparison": two options or approaches weighed; use `sideBySideDiagrams` or two sections.',
    '- "investigation": a concrete next step or thing to check.',
    '',
    'Short noun-phrase titles, terse high-signal bullets: the card is read at a glance mid-meeting, not as a document.',
  ].join('\n');
}

/**
 * Returns the lines of the user prompt. The first `headLen` of them stay the same throughout the
 * meeting.
 */
export function buildSurfacingUserPromptParts(input: SurfacingPromptInput): {
  parts: string[];
  /**
   * The number of leading entries in parts that come from gatherPromptHead. It is 0 when no
   * source, identity or architecture map is known.
   */
  headLen: number;
} {
  const head = gatherPromptHead(input);
  // A brief takes the place of the transcript, the surfaced topics and the task, so any question
  // in the same input goes unused. The head still comes first, which keeps the start of the prompt
  // the same for both kinds of gather.
  const body = input.captureStartBrief
    ? [buildCaptureStartBriefPrompt(input.captureStartBrief)]
    : [
        ...transcriptBlock(input.transcriptWindow),
        ...alreadySurfacedBlock(input.alreadySurfacedTitles),
        ...taskBlock(input),
      ];
  return { parts: [...head, ...body], headLen: head.length };
}

export function buildSurfacingUserPrompt(input: SurfacingPromptInput): string {
  return buildSurfacingUserPromptParts(input).parts.join('\n');
}

/** Returns the prompt split after its head, so that a provider can cache the head. */
export function splitSurfacingUserPrompt(input: SurfacingPromptInput): {
  stableHead: string;
  variableTail: string;
} {
  const { parts, headLen } = buildSurfacingUserPromptParts(input);
  // The line break between the two halves is in neither of them. With a head, the full prompt is
  // stableHead, a line break and variableTail; with headLen 0, stableHead is empty and
  // variableTail is already the full prompt. An architecture map alone, for example, gives headLen
  // 5: the instruction, two quote lines around the map, and the closing empty line.
  return {
    stableHead: parts.slice(0, headLen).join('\n'),
    variableTail: parts.slice(headLen).join('\n'),
  };
}

/**
 * Asks for one answer that the engineer can say, from what is already known, while the gather is still
 * working.
 */
export function buildAnswerFirstPrompt(input: {
  /**
   * The caller has to pass a question that isn't blank: it is trimmed here, but not checked.
   */
  readonly directedQuestion: string;
  readonly transcriptWindow: string;
  readonly recentCards?: readonly RecentCard[] | undefined;
}): string {
  // Rendered before the prompt is put together, because cards without a title or content are
  // skipped. The heading for the cards may only appear if some lines remain.
  const cards = renderRecentCards(input.recentCards);
  return [
    `Another participant just asked the engineer out loud: "${input.directedQuestion.trim()}". The engineer must answer right now.`,
    '',
    ...transcriptBlock(input.transcriptWindow),
    ...(cards.length > 0
      ? [
          '',
          "Cards already on the engineer's screen from earlier this meeting (most recent last):",
          ...cards,
        ]
      : []),
    '',
    'Write the answer the engineer can say aloud word for word, using ONLY the transcript and cards above: one or two short plain sentences and nothing else, no preamble, no markup, no headings. When the answer cannot be derived from this material, write one sentence that says exactly what to check or what to ask back.',
  ].join('\n');
}

/**
 * Gives four lines even for an empty transcript, so the model sees an empty quoted block rather
 * than none. The callers add the empty line that separates it from what follows.
 */
function transcriptBlock(transcriptWindow: string): string[] {
  return ['Recent meeting transcript (most recent last):', '"""', transcriptWindow.trim(), '"""'];
}

/**
 * Lists what the model must not surface again. The card id is printed in brackets because the
 * model can only pass it as `supersedes` if it has seen it: a record with the title "Cache" and
 * the id srf_1 becomes "- [srf_1] Cache", while the plain title "Cache" becomes "- Cache". Input
 * that isn't an array, or has no usable title, gives no lines, not even the heading.
 */
function alreadySurfacedBlock(sent: unknown): string[] {
  const refs = normalizeSurfacedRefs(sent);
  if (refs.length === 0) return [];
  return [
    '',
    'Already surfaced earlier this meeting — do NOT surface these topics again (the engineer may even be reading one aloud; that is not a new topic):',
    ...refs.map(({ cardId, title }) => `- ${cardId ? `[${cardId}] ` : ''}${title}`),
    "These cards are not frozen: when a later, stronger source contradicts one of them, restate it and pass that card's [id] as `supersedes`, since the engineer is still looking at the stale one.",
  ];
}

/** Somebody is waiting for the answer, so "no topic" isn't enough. */
export function isAnswerDue(input: SurfacingPromptInput): boolean {
  // Uses || rather than ?? so that a typed question of only spaces, which trims to an empty
  // string, falls through to the directed question. This has to agree with the order in taskBlock,
  // which treats blank questions the same way; otherwise a caller would expect an answer from a
  // prompt that permits NO_TOPIC.
  const asked = input.explicitQuery?.trim() || input.directedQuestion?.trim();
  return Boolean(asked) && !input.captureStartBrief;
}

/**
 * Shared by the tasks for a typed and for a directed question. It has to be said explicitly,
 * because the system prompt permits NO_TOPIC and the list of surfaced topics forbids repeating
 * them, and a question may well be about one of those.
 */
const ANSWER_IS_DUE =
  'An answer is always due here, also on what was surfaced before: never reply NO_TOPIC.';

/**
 * This line shows in the record of a gather that the engineer asked, and that no topic was detected.
 */
export function typedQuestionLine(question: string): string {
  return `The engineer asked you directly: "${question.trim()}".`;
}

/**
 * Chooses exactly one task; the order of the checks is the priority: typed question, directed
 * question, screen change, then the detected topic or an open decision. With both a typed and a
 * directed question, for example, only the typed one reaches the prompt. Each task starts with an
 * empty line, which separates it from the transcript or the list before it.
 */
function taskBlock(input: SurfacingPromptInput): string[] {
  const explicitQuery = input.explicitQuery?.trim();
  if (explicitQuery) {
    return [
      '',
      `${typedQuestionLine(explicitQuery)} Answer this question. Gather grounding with the read-only tools for any reference it names, and call \`${EMIT_SURFACING_CARD_TOOL}\` exactly once with a card that answers it. ${ANSWER_IS_DUE} When nothing is to be found, the card says so, and what to check or whom to ask. Use the transcript to resolve what "this", "that" or unnamed references mean.`,
    ];
  }
  const directedQuestion = input.directedQuestion?.trim();
  // Recent cards are passed on only here, so the other tasks never show their content to the
  // model.
  if (directedQuestion) return answerTask(directedQuestion, input.recentCards);
  // Returns before the topic is looked at, so a detectedTopic and the lines about an attached
  // image have no effect on this task. Its own text already says that an image is attached.
  if (input.screenChangeTriggered) {
    return [
      '',
      `Nobody is speaking about the screen, but the shared screen just changed to a new view (attached as an image). Surface a card only for a genuinely valuable, concrete insight worth raising unprompted: a meaningful architecture or diagram, a specific ticket, a substantive slide or design. For navigation, an editor, chat, an ordinary web page or anything unremarkable reply "NO_TOPIC". The bar is high: in doubt, stay silent. If you do surface, read the card from the image and call \`${EMIT_SURFACING_CARD_TOOL}\` exactly once.`,
    ];
  }
  // A blank topic becomes an empty string and so selects the open decision below. That is the only
  // one of the two texts that lets the model reply NO_TOPIC; a detected topic asks for a card.
  const topic = input.detectedTopic?.trim();
  return [
    '',
    topic
      ? `A concrete topic has already been detected in this window: "${topic}". Write a card about this topic. Ground it with a tool only where a named reference needs it, else write the card from the transcript alone, and call \`${EMIT_SURFACING_CARD_TOOL}\` exactly once.`
      : 'Decide: is there a new, concrete, surfaceable topic here? If not, reply NO_TOPIC. If so, gather grounding and call emit_surfacing_card once.',
    ...(input.visionFrameAttached ? VISION_LINES : []),
  ];
}

/**
 * Added only to the last task of taskBlock, and only when an image is attached. The first entry is
 * empty to set the lines apart from the task. The transcript labels have to keep precedence over
 * what the image shows, in line with the rule on crediting speakers in the system prompt.
 */
const VISION_LINES = [
  '',
  `You can see the current shared screen (attached as an image). The screen is usually enough on its own: the engineer is waiting, so reach for a tool only when a specific named outside reference needs enrichment beyond the screen, and otherwise call \`${EMIT_SURFACING_CARD_TOOL}\` straight away.`,
  '',
  'The meeting window in the image is a roster: participant name tiles, the active-speaker highlight, a name overlay and chat author names corroborate who said what, but NEVER override the transcript\'s "Name:" labels. The highlight shows only who speaks at this instant, so stable tiles and the overlay outrank it. Replace a placeholder or missing label (such as "Speaker 2") by the name the screen clearly shows, else state the point without a name. Ignore name tiles inside shared-screen content.',
];

/**
 * Builds the task for a question from another participant. The question must already be trimmed
 * and not blank, as taskBlock ensures, since it is put between quotes unchanged. Unlike
 * buildAnswerFirstPrompt, this asks for a full card and permits tools, but the recent cards are
 * added so that lookups can be skipped when they already hold the answer.
 */
function answerTask(question: string, recentCards: readonly RecentCard[] | undefined): string[] {
  const cards = renderRecentCards(recentCards);
  return [
    '',
    `Another participant just asked the engineer directly: "${question}". The engineer must answer right now. Ground the answer with the read-only tools (code, tickets, documents) and call \`${EMIT_SURFACING_CARD_TOOL}\` exactly once. ${ANSWER_IS_DUE}`,
    '',
    'Build the card as a PAIR: a line to say and the understanding behind it. Either half alone fails.',
    '1. The first section is the answer itself, in one or two short plain sentences the engineer can say aloud unchanged. When the honest answer is unclear, it says exactly what to check or what to ask back.',
    '2. The second section carries the heading exactly "High-level picture" and gives two to four sentences of causal orientation: what is being discussed, the mechanism behind it from first principles, why it is a problem. Write it for a competent engineer who is new to this part of the system, with a concrete analogy when the mechanism is not obvious, at full depth every time.',
    '3. The remaining sections give the specific grounding: files, tickets, documents, facts.',
    '',
    'In sections two and three use **bold** for the key terms and *italic* for qualifiers that change the meaning, never for whole sentences.',
    '',
    'Resolve "this" and "that" from the transcript.',
    ...(cards.length > 0
      ? [
          '',
          "Cards already on the engineer's screen from earlier this meeting (most recent last) — if the transcript plus these already contain the answer, answer from them WITHOUT tool calls; use tools only for what's missing:",
          ...cards,
        ]
      : []),
  ];
}
