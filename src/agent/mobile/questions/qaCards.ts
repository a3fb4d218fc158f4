import { MOBILE_QA_PREFIX } from '../../../core/meetings/mobileQa.ts';
import type { CardSection, SurfacingCardPayload } from '../../../data/memory/card.ts';
import { getCard, saveCardNow } from '../../../data/memory/cardStore.ts';
import { asMeetingId, type MeetingId } from '../../../shared/ids.ts';
import { cutText } from '../../../shared/text.ts';
import type { MobileUser } from '../answerPort.ts';
import type { QaExchangeV1 } from '../relay/protocol.ts';

/** A question and answer from the phone, in the form of a card that was requested at the desk. */
interface QaCard extends SurfacingCardPayload {
  readonly id: string;
  readonly timestamp: string;
  readonly isRequested: true;
  readonly requestedQuery: string;
  readonly source: 'mobile';
  readonly freshnessNote: string;
  readonly deferToDesktop: boolean;
  readonly askedAt: string;
}

const TITLE_MAX = 80;

/** Returns the id of the artificial meeting under which the exchanges of one brief date are stored. */
export function mobileQaMeetingId(briefDate: string): MeetingId {
  return asMeetingId(MOBILE_QA_PREFIX + briefDate);
}

/** Stores the exchange, unless it already is. Returns whether it was new. */
export function keepExchange({ db, userId }: MobileUser, exchange: QaExchangeV1): boolean {
  if (getCard(db, userId, exchange.id)) return false;
  const meetingId = mobileQaMeetingId(exchange.briefDate);
  saveCardNow(db, { userId, meetingId, card: qaExchangeToCard(exchange) });
  return true;
}

export function qaExchangeToCard(exchange: QaExchangeV1): QaCard {
  const { id, at, question, answerMarkdown, freshnessNote, deferToDesktop } = exchange;
  return {
    id,
    type: 'context',
    title: truncateTitle(question),
    timestamp: at,
    isRequested: true,
    requestedQuery: question,
    sections: sectionsFromMarkdown(answerMarkdown),
    source: 'mobile',
    freshnessNote,
    deferToDesktop,
    askedAt: at,
  };
}

function truncateTitle(question: string): string {
  const title = question.trim();
  return title.length <= TITLE_MAX ? title : `${cutText(title, TITLE_MAX - 1).trimEnd()}…`;
}

/**
 * Each heading starts a section. Every other line is one item in it, and so is a fenced block of code.
 */
function sectionsFromMarkdown(markdown: string): CardSection[] {
  const sections: CardSection[] = [];
  let items: string[] | undefined;
  /** What ends the code. Empty outside a code block. */
  let fence = '';
  let margin = 0;
  for (const line of markdown.trimEnd().split(/\r?\n/)) {
    const text = line.trim();
    if (items && fence) {
      // In a list, code is indented further than it was written.
      const code = line.slice(Math.min(margin, line.search(/\S|$/)));
      items.push(`${items.pop()}\n${code}`);
      if (text.startsWith(fence) && /^`+$/.test(text)) fence = '';
      continue;
    }
    if (text === '') continue;
    const heading = /^#{1,6}\s+(\S.*)$/.exec(text)?.[1];
    if (heading !== undefined) {
      items = [];
      sections.push({ heading: heading.trim(), items });
      continue;
    }
    if (!items) {
      items = [];
      sections.push({ items });
    }
    const item = text.replace(/^[-*]\s+/, '');
    items.push(item);
    fence = /^(`{3,})[^`]*$/.exec(item)?.[1] ?? '';
    margin = line.indexOf(fence);
  }
  return sections;
}
