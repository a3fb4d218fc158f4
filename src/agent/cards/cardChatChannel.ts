/*
 * Answers the page's follow-ups on a card. readRequest checks the untyped input and returns either
 * a typed request or a message for the page. answer then collects the engine, prompt, sources and
 * memory, and hands them to runCardChatPersisted. Refused input and thrown errors both come back
 * as failure results, so the page doesn't have to handle a rejected request.
 */
import type { MessageRouter } from '../../bridge/router.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { connectorsOf, meetingsIn, userNameOf } from '../../core/context/runSources.ts';
import { resolveEngine } from '../../core/run/engine.ts';
import { withContext } from '../../core/telemetry/eventLog.ts';
import { newRunId } from '../../core/telemetry/runId.ts';
import { resolveSystemPrompt } from '../../data/config/builtInBundle.ts';
import { CARD_TYPES, correctionOf } from '../../data/memory/card.ts';
import { readContents } from '../../data/memory/cardContents.ts';
import { errorText } from '../../shared/errors.ts';
import {
  asRecord,
  meetingIdOf,
  recordsOf,
  textField,
  type UnknownRecord,
  userIdOf,
} from '../../shared/input.ts';
import type {
  CardChatCard,
  CardChatFailure,
  CardChatRequest,
  CardChatResult,
  CardChatTurn,
} from './cardChat.ts';
import { runCardChatPersisted } from './persistedCardChat.ts';

/** Answers follow-ups on a card, each with a single reply. */
export function registerCardChatIpc(router: MessageRouter, context: AgentContext): void {
  router.handle('card-chat:run', async (_event, input) => {
    const request = readRequest(input);
    if (typeof request === 'string') {
      return { ok: false, error: request, errorCode: 'BAD_REQUEST' } satisfies CardChatFailure;
    }
    try {
      // The await matters: without it, a rejected run would leave the try block before the catch
      // could turn it into a result.
      return await answer(context, request, asRecord(input));
    } catch (error) {
      return { ok: false, error: errorText(error), errorCode: 'QUERY_THREW' };
    }
  });
}

async function answer(
  context: AgentContext,
  request: CardChatRequest,
  input: UnknownRecord,
): Promise<CardChatResult> {
  // Everything that belongs to the request must be read before the first await.
  const userId = userIdOf(input);
  const meetingId = meetingIdOf(input);
  const { identity, repoMap } = context.warmed.read(userId);
  const engine = resolveEngine('cardChat', context);
  const systemPrompt = resolveSystemPrompt(context.getBundle(), 'cardChat');
  const connectors = connectorsOf(context);
  const userName = userNameOf(context, userId);
  const own = { ...request, projectIdentity: identity, userName };
  // Without a user or a memory manager this is undefined. The run then still takes place, but has
  // no past meetings to search and gets no persistence.
  const memory = userId ? await context.getMemory()?.forUser(userId) : undefined;
  // The live transcript is included only during the meeting.
  const currentMeeting = request.transcriptWindow ? meetingId : undefined;
  // The run takes the page's `requestId` as its ID, so that events can be matched to the request.
  // A missing or empty one is replaced by a new ID.
  const deps = {
    engine,
    systemPrompt,
    sources: {
      repoServices: context.repoServices,
      compactRepoMap: repoMap || undefined,
      connectors,
      meetings: memory && meetingsIn(memory, userName, currentMeeting),
    },
    telemetry: withContext(context.telemetry, { meetingId, cardId: request.card.id }),
    interactions: context.interactions,
    meetingId,
    runId: textField(input, 'requestId') || newRunId(),
  };
  // Starts from the page's whole card, not the checked selection, so fields that the prompt
  // doesn't use are kept. The ID that was read comes last and therefore wins.
  const newCard = { ...asRecord(input['card']), id: request.card.id };
  const persistence = memory && { userId: memory.userId, meetingId, db: memory.db, newCard };
  return runCardChatPersisted(own, deps, persistence);
}

/** Returns the request, or a message that says what is missing. */
function readRequest(input: unknown): CardChatRequest | string {
  const { mode, card: givenCard, priorTurns } = asRecord(input);
  const card = readCard(asRecord(givenCard));
  if (!card) return 'A valid card is required.';
  const transcriptWindow = textField(input, 'transcriptWindow');
  // A request for detail needs no message or earlier turns, so it returns before those are
  // checked.
  if (mode === 'detail') return { card, mode, transcriptWindow };
  if (mode !== 'thread') return 'mode must be "detail" or "thread".';
  const userMessage = textField(input, 'userMessage');
  // Trimming serves only this check. The message is passed on with its spaces.
  if (!userMessage?.trim()) return 'userMessage is required in thread mode.';
  if (!Array.isArray(priorTurns)) return 'priorTurns must be an array in thread mode.';
  const turns = recordsOf(priorTurns).map(readTurn);
  return { card, mode, userMessage, priorTurns: turns, transcriptWindow };
}

/** Returns the parts of the page's card that a prompt shows. */
function readCard(card: UnknownRecord): CardChatCard | undefined {
  const id = textField(card, 'id');
  const title = textField(card, 'title');
  // Searching the known types also narrows the raw value to one of them. A type such as “summary”
  // matches none, and the card is refused.
  const type = CARD_TYPES.find((one) => one === card['type']);
  // The sections must be an array, but an empty one passes this check.
  if (id === undefined || !title?.trim() || !type || !Array.isArray(card['sections'])) {
    return undefined;
  }
  const requestedQuery = textField(card, 'requestedQuery');
  const triggerTranscript = textField(card, 'triggerTranscript');
  const correctedByUser = correctionOf(card);
  return {
    id,
    title,
    type,
    ...readContents(card),
    ...(requestedQuery && { requestedQuery }),
    ...(triggerTranscript && { triggerTranscript }),
    ...(correctedByUser && { correctedByUser }),
  };
}

/**
 * Lenient, unlike readCard: any role other than “user” counts as the assistant's, and missing
 * content becomes an empty string, so an odd turn doesn't fail the request.
 */
function readTurn(turn: UnknownRecord): CardChatTurn {
  return {
    role: turn['role'] === 'user' ? 'user' : 'assistant',
    content: textField(turn, 'content') ?? '',
    ...readContents(turn),
  };
}
