/*
 * Keeps the conversation about a card and shows it as a list of questions with their answers or
 * problems. A conversation lives in a map shared by the whole page, under the card's id, so
 * several threads can show the same one and a reopened card finds it again. A question goes from
 * the ask line to the agent, and its outcome replaces the waiting entry. Every change to the
 * exchanges goes through a setter that redraws each registered view. The first thread for a card
 * also loads the stored turns.
 */
import type { CardChatTurn, CardMessage } from '../../../src/agent/cards/cardChat.ts';
import { readContents } from '../../../src/data/memory/cardContents.ts';
import type { ThreadTurn } from '../../../src/data/memory/cardStore.ts';
import type { MeetingId } from '../../../src/shared/ids.ts';
import { textField } from '../../../src/shared/input.ts';
import { el } from '../../../src/ui/elements.ts';
import { announce, note, reasonOf, toast } from '../../../src/ui/messages.ts';
import { createAskLine } from '../askLine.ts';
import { call } from '../bridge.ts';
import { wordsOf } from '../markdown.ts';
import { type Problem, problemOf } from '../problems.ts';
import { settingsLink } from '../problemView.ts';
import { createRows } from '../rows.ts';
import type { Session } from '../session.ts';
import { turnView } from '../turnView.ts';
import { contentViews } from './cardParts.ts';

const LOOKING = 'Looking for an answer';

/** A question about a card, and its result. */
interface Exchange {
  readonly question: string;
  readonly answer?: CardMessage;
  /**
   * Set instead of an answer when asking failed. While both are absent, the question is shown as
   * still being looked up.
   */
  readonly problem?: Problem;
}

/** What a question is about. */
interface Subject {
  readonly id: string;
  readonly meetingId: MeetingId;
  /** Returns the card's current state. */
  card(): { readonly id: string };
  /** Returns what was said most recently, while the meeting is going on. */
  talk(): string | undefined;
}

/** What has been said about a card. The card can be open in two places, which then both show this. */
interface Conversation {
  exchanges: readonly Exchange[];
  /**
   * Belongs to the conversation and not to a view, so a card that is open in two places still
   * takes one question at a time.
   */
  isAsking: boolean;
  readonly views: (() => void)[];
}
const conversations = new Map<string, Conversation>();

/** The conversation about one card. It continues while another card is visible. */
export interface Thread {
  readonly element: HTMLElement;
  readonly askLine: HTMLElement;
  focus(): void;
}

export function createThread(session: Session, subject: Subject): Thread {
  const { bridge, account } = session;
  const element = el('section', { className: 'thread', ariaLabel: 'Thread' });
  const begun = conversations.get(subject.id);
  const conversation = begun ?? { exchanges: [], isAsking: false, views: [] };
  conversations.set(subject.id, conversation);
  const set = (exchanges: readonly Exchange[]): void => {
    conversation.exchanges = exchanges;
    for (const show of conversation.views) show();
  };

  const showRows = createRows<Exchange>(element, (exchange) =>
    exchangeView(exchange, () => {
      // Checked before the exchange is removed. Otherwise ask would refuse the question after its
      // old entry had already gone, and the question would be lost.
      if (conversation.isAsking) return;
      // The exchange is found by identity, so an earlier question with the same words stays. The
      // repeated one moves to the end.
      set(conversation.exchanges.filter((each) => each !== exchange));
      ask(exchange.question);
    }),
  );
  const show = (): void => {
    element.hidden = conversation.exchanges.length === 0;
    showRows(conversation.exchanges);
  };
  conversation.views.push(show);

  // Turns a failure into a problem to show instead of rejecting, so that ask gets to clear
  // isAsking and the card accepts questions again.
  const answer = async (question: string): Promise<Omit<Exchange, 'question'>> => {
    try {
      const reply = await bridge.cardChat.run({
        card: subject.card(),
        mode: 'thread',
        userMessage: question,
        priorTurns: conversation.exchanges.flatMap(turnsOf),
        transcriptWindow: subject.talk(),
        userId: account.id,
        meetingId: subject.meetingId,
        requestId: crypto.randomUUID(),
      });
      if (!reply.ok) return { problem: await problemOf(session, reply) };
      warnIfNotStored(reply);
      return reply.mode === 'thread' ? { answer: reply.message } : {};
    } catch (error) {
      return { problem: { text: reasonOf(error), isInSettings: false } };
    }
  };

  const ask = (question: string): boolean => {
    if (conversation.isAsking) {
      toast('Kelvo is still answering your last question.');
      return false;
    }
    conversation.isAsking = true;
    const answered = answer(question);
    // Shown at once without an outcome, which exchangeView draws as a question in progress.
    set([...conversation.exchanges, { question }]);
    element.classList.add('asked');
    element.scrollIntoView({ block: 'end' });
    announce(LOOKING, element);
    answered
      .then((outcome) => {
        conversation.isAsking = false;
        // The last exchange is still this question: isAsking keeps others from being added or
        // removed, and stored turns that arrive meanwhile go in front.
        set([...conversation.exchanges.slice(0, -1), { question, ...outcome }]);
        // The first element after the question's own turn, which is the answer or the problem.
        const view = element.querySelector<HTMLElement>('.question:last-child > .turn ~ *');
        announce(view?.innerText ?? '', element);
      })
      .catch(note);
    return true;
  };

  show();
  // A later thread for the same card shares what the first one loads. Loading again would put the
  // stored turns in twice.
  if (!begun) {
    call(bridge.cardStore.thread(account.id, subject.id))
      .then(({ turns }) => set([...readTurns(turns), ...conversation.exchanges]))
      .catch(note);
  }
  const line = createAskLine(ask, 'Ask about this card');
  return { element, askLine: line.element, focus: line.focus };
}

/** Warns about an answer that is shown but will be gone after a restart. */
export function warnIfNotStored({ notKept }: { readonly notKept?: string }): void {
  if (notKept !== undefined) toast(`Kelvo can’t save this answer: ${notKept}`, 'error');
}

/**
 * A question that failed or is still open yields no turns, so the agent gets complete pairs of
 * question and answer.
 */
function turnsOf({ question, answer }: Exchange): CardChatTurn[] {
  return answer
    ? [
        { role: 'user', content: question },
        { role: 'assistant', ...answer },
      ]
    : [];
}

function readTurns(turns: readonly ThreadTurn[]): Exchange[] {
  const exchanges: Exchange[] = [];
  for (const { role, content } of turns) {
    if (role === 'user') exchanges.push({ question: String(content) });
    else exchanges.push({ question: '', ...exchanges.pop(), answer: readMessage(content) });
  }
  return exchanges;
}

/** Answers from earlier versions are plain text. */
function readMessage(content: unknown): CardMessage {
  if (typeof content === 'string') return { content, sections: [] };
  return { content: textField(content, 'content') ?? '', ...readContents(content) };
}

function exchangeView({ question, answer, problem }: Exchange, askAgain: () => void): HTMLElement {
  const again = el('button', { type: 'button', className: 'button' }, 'Ask again');
  again.addEventListener('click', askAgain);
  return el(
    'div',
    { className: 'question' },
    turnView('You', el('p', {}, question)),
    !answer && !problem && el('p', { className: 'quiet small busy' }, LOOKING),
    answer && turnView('Kelvo', el('p', {}, ...wordsOf(answer.content)), ...contentViews(answer)),
    problem && el('p', { className: 'problem' }, problem.text),
    problem && el('div', { className: 'row' }, again, problem.isInSettings && settingsLink()),
  );
}
