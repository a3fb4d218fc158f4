import { comparableText } from '../../../src/agent/asr/comparableText.ts';
import { isLateForCard, LATE_MS } from '../../../src/agent/asr/lateForCard.ts';
import type {
  DeliveredCard,
  SurfacingEnvelope,
  SurfacingFailure,
} from '../../../src/agent/surfacing/surfacingEvents.ts';
import { note, reasonOf, toast } from '../../../src/ui/messages.ts';
import { call, NotAvailable } from '../bridge.ts';
import { FREE_TO_RETRY, PASSING, type Problem, problemOf } from '../problems.ts';
import type { Verdict } from '../scribe.ts';
import type { Session } from '../session.ts';
import type { Meeting, Notice, Part } from '../transcripts.ts';
import { sourceOf } from '../transcriptTurns.ts';
import {
  type CardContent,
  type MeetingCard,
  placed,
  readContent,
  storedFields,
} from './meetingCard.ts';
import { knownCards, knownTopics, recentTalk, shownCards } from './recentTalk.ts';

/** The cards of the meeting that is being recorded, and of the last one until the next starts. */
export interface LiveCards {
  /** In the order in which they are shown. */
  readonly cards: readonly MeetingCard[];
  readonly meeting: Meeting | undefined;
  /** What a transcription must not report as a new topic, including those of removed cards. */
  readonly knownTopics: readonly string[];
  /** The ids of cards that came up where the engineer wasn't looking. */
  readonly unseen: ReadonlySet<string>;
  /** Why it can't be determined right now whether anything deserves a card. */
  readonly problem: Problem | undefined;
  listen(listener: () => void): void;
  begin(meeting: Meeting): void;
  /** Has a card made from the calendar's invitation, if there is one. */
  prepare(meeting: Meeting): void;
  /**
   * Checks whether the latest text deserves a card. `onNoticed` is called if only this check finds a
   * topic, with the part that contains it.
   */
  checkForTopic(
    meeting: Meeting,
    part: Part,
    verdict: Verdict | undefined,
    onNoticed: (part: Part, notice: Notice) => void,
  ): void;
  /** The shared screen shows something new, but nobody is talking about it. */
  checkScreen(meeting: Meeting): void;
  /** Answers the engineer's question with a separate card. */
  ask(question: string): void;
  /** Retries a card that failed. After a temporary problem, that also happens automatically. */
  tryAgain(id: string): void;
  setSeen(id: string, isSeen: boolean): void;
  /** Removes an empty card. */
  close(id: string): void;
  /** Applies what the engineer did to a card. */
  change(id: string, change: Partial<CardContent>): void;
}

/** How long a card waits at least after a temporary problem. */
const FIRST_RETRY_MS = 10_000;
const KEEP_AGAIN_MS = 30_000;
/** If a search for a topic takes longer than this, the next one doesn't wait for it. */
const DETECTION_LIMIT_MS = 20_000;

type StoredFields = ReturnType<typeof storedFields>;

export function createLiveCards(session: Session): LiveCards {
  const { bridge, account } = session;
  const listeners: (() => void)[] = [];
  let meeting: Meeting | undefined;
  let cards: readonly MeetingCard[] = [];
  /** No longer shown, because they were empty or another card has replaced them. */
  let closed: readonly MeetingCard[] = [];
  const unseen = new Set<string>();
  let detectionProblem: Problem | undefined;
  /** How to start each card's run. */
  const starts = new Map<string, () => Promise<unknown>>();
  /** The card made from the invitation, which isn't shown before it is ready. */
  let firstId: string | undefined;
  /** The text in which each run searches for a topic. */
  const heard = new Map<string, { part: Part; onNoticed: (part: Part, notice: Notice) => void }>();
  const failures = new Map<string, SurfacingFailure>();
  /**
   * Runs that still have to find out whether there is a topic, starting with the current one. Each
   * needs to know what the previous one found: two at a time would find the same topic and make two
   * cards.
   */
  let pendingDetections: readonly { readonly id: string; readonly start: () => void }[] = [];
  let detectionLimit: ReturnType<typeof setTimeout> | undefined;
  /**
   * How many of the latest searches have had no answer in time. A slow model answers late, but after two
   * the engineer should know: some vendors' clients wait for ten minutes before they fail.
   */
  let unanswered = 0;

  const set = (next: readonly MeetingCard[]): void => {
    cards = next;
    for (const listener of listeners) listener();
  };
  /** If the topic already has a failed card, trying that again would make a second one. */
  const add = (card: Omit<MeetingCard, 'state' | 'say'>): void => {
    const title = comparableText(card.title);
    const problem = { text: 'There is a newer card about it.', isInSettings: false };
    const others = cards.map((each): MeetingCard => {
      const isReplaced = each.state === 'failed' && comparableText(each.title) === title;
      return isReplaced ? { ...each, state: 'empty', problem } : each;
    });
    set([...others, { state: 'gathering', say: '', ...card }]);
  };
  const patch = (id: string, change: Partial<MeetingCard>): void => {
    if (cards.some((card) => card.id === id)) {
      set(cards.map((card) => (card.id === id ? { ...card, ...change } : card)));
    }
  };
  const setDetectionProblem = (problem: Problem | undefined): void => {
    detectionProblem = problem;
    set(cards);
  };
  const endDetectionProblem = (): void => {
    unanswered = 0;
    if (detectionProblem) setDetectionProblem(undefined);
  };
  const tryAgain = (id: string): void => {
    const start = starts.get(id);
    if (!start) return;
    patch(id, { state: 'gathering', problem: undefined });
    run(id, start);
  };
  /** Nobody has time for this during a meeting. Each attempt comes after twice as long as the last. */
  const tryAgainLater = (id: string, problem: Problem): void => {
    const card = cards.find((each) => each.id === id);
    const dueSince = id === firstId ? meeting?.startedAt : card?.atMs;
    if (dueSince === undefined) return;
    const ageMs = Math.max(Date.now() - dueSince, FIRST_RETRY_MS);
    if (2 * ageMs > LATE_MS) return;
    setTimeout(() => {
      // The engineer may have tried in the meantime, or stopped the meeting.
      const isStillDue =
        id === firstId
          ? meeting?.endedAt === undefined
          : cards.find((each) => each.id === id)?.problem === problem;
      if (isStillDue) tryAgain(id);
    }, ageMs);
  };
  const fail = async (id: string, reason?: string): Promise<void> => {
    const failure = failures.get(id);
    const reported = await problemOf(session, failure ?? {});
    const problem = reason === undefined ? reported : { text: reason, isInSettings: false };
    // It hadn't found out yet whether there is a topic at all.
    const isUndecided = failures.has(id) && heard.has(id) && !cards.some((card) => card.id === id);
    if (isUndecided) setDetectionProblem(problem);
    patch(id, { state: 'failed', problem });
    const code = failure?.errorClass ?? failure?.errorCode;
    const isFree = FREE_TO_RETRY.includes(code) && !failure?.hasCost;
    if (PASSING.includes(code) && isFree) tryAgainLater(id, problem);
  };

  const startDetection = (): void => {
    clearTimeout(detectionLimit);
    const [next] = pendingDetections;
    if (!next) return;
    detectionLimit = setTimeout(() => {
      endDetection(next.id);
      unanswered += 1;
      if (unanswered < 2) return;
      problemOf(session, { errorClass: 'TIMEOUT' }).then(setDetectionProblem).catch(note);
    }, DETECTION_LIMIT_MS);
    next.start();
  };
  /** The run has reported what it found, or never will. */
  const endDetection = (id: string): void => {
    if (pendingDetections[0]?.id !== id) return;
    pendingDetections = pendingDetections.slice(1);
    startDetection();
  };

  const run = (id: string, start: () => Promise<unknown>): void => {
    starts.set(id, start);
    failures.delete(id);
    start()
      .finally(() => endDetection(id))
      .then(() => {
        // No card may look busy forever, whatever its run reports.
        if (cards.find((card) => card.id === id)?.state === 'gathering' && !failures.has(id)) {
          patch(id, { state: 'empty' });
        }
      })
      .catch((error: unknown) => fail(id, reasonOf(error)))
      .catch(note);
  };

  const surface = (
    of: Meeting,
    requestId: string,
    { isScreen = false, isStart = false } = {},
  ): void => {
    const id = `srf_${requestId}`;
    // Another attempt is about the same words.
    const talk = recentTalk(of);
    run(id, () => {
      const found = cards.find((card) => card.id === id)?.found;
      const others = [...closed, ...cards].filter((card) => card.id !== id);
      const { titles, recent } = shownCards(others, found ? undefined : of);
      return call(
        bridge.liveSurfacing.run(
          talk,
          requestId,
          titles,
          isScreen,
          found,
          account.id,
          of.id,
          recent,
          isStart,
        ),
      );
    });
  };

  /**
   * On a full disk, retries until there is room, and includes everything that the engineer has done to
   * the card by then.
   */
  const keep = async (of: Meeting, id: string, stored: StoredFields): Promise<void> => {
    const latest = cards.find((card) => card.id === id)?.content?.stored ?? stored;
    try {
      await call(bridge.cardStore.save(account.id, of.id, { ...latest, id }));
    } catch (error) {
      if (!(error instanceof NotAvailable)) {
        setTimeout(() => void keep(of, id, latest).catch(note), KEEP_AGAIN_MS);
      }
      throw error;
    }
  };

  /** Shows a card that has arrived, and stores what this page knows about it. */
  const finish = (id: string, delivered: DeliveredCard): void => {
    const { card, affectsUser } = delivered;
    const begun = cards.find((each) => each.id === id);
    const of = meeting;
    if (!of) return;
    const base: MeetingCard = begun ?? {
      id,
      reason: 'topic',
      state: 'gathering',
      title: card.title,
      atMs: Date.now(),
      quote: '',
      say: '',
    };
    const stored = storedFields(base, card, affectsUser === undefined ? {} : { affectsUser });
    const finished: MeetingCard = {
      ...base,
      state: 'finished',
      title: base.reason === 'topic' ? card.title : base.title,
      content: readContent(stored),
    };
    const replaced = cards.find((each) => each.id === finished.content?.supersedes);
    if (replaced) closed = [...closed, { ...replaced, state: 'empty', content: undefined }];
    set(placed(cards, finished));
    bridge.telemetry.emitUxEvent({
      kind: 'card_event',
      action: 'surfaced',
      cardId: id,
      meetingId: of.id,
      surface: 'live',
    });
    // Already stored as it arrived. This adds what the page knows about it.
    keep(of, id, stored).catch((error: unknown) => {
      if (delivered.cardId === undefined) {
        toast(`The card “${finished.title}” can’t be stored yet: ${reasonOf(error)}`, 'error');
      }
    });
  };

  const take =
    (prefix: string) =>
    ({ requestId, event }: SurfacingEnvelope): void => {
      const id = prefix + requestId;
      if (!starts.has(id)) return;
      if (event.type === 'topic_detected' && !cards.some((card) => card.id === id)) {
        const { topic, triggerPhrase = '', directedQuestion } = event.data;
        const kind = directedQuestion === undefined ? 'topic' : 'question';
        const detection = heard.get(id);
        // A run also reads the last few minutes, and what was transcribed while it was waiting.
        const isSaid = ({ lines }: Part): boolean =>
          triggerPhrase !== '' && lines.some((line) => line.text.includes(triggerPhrase));
        const part = detection && (meeting?.parts.findLast(isSaid) ?? detection.part);
        const text = directedQuestion ?? topic;
        const notice = { kind, text, ...(triggerPhrase && { said: triggerPhrase }) } as const;
        const source = part && sourceOf(notice, part.lines);
        add({
          id,
          reason: kind,
          title: text,
          atMs: source?.atMs ?? event.timestamp,
          quote: triggerPhrase,
          found: event.data,
        });
        if (part) detection.onNoticed(part, notice);
      }
      if (event.type !== 'detecting_topic') endDetection(id);
      if (event.type === 'answer_first') patch(id, { say: event.data.answer });
      if (event.type === 'error') failures.set(id, event.data);
      if (heard.has(id) && event.type !== 'detecting_topic' && !failures.has(id)) {
        endDetectionProblem();
      }
      if (event.type !== 'complete') return;
      if (event.data) finish(id, event.data);
      else if (failures.has(id)) fail(id).catch(note);
      else patch(id, { state: 'empty' });
    };
  bridge.liveSurfacing.onEvent(take('srf_'));
  bridge.askKelvo.onEvent(take('ask_'));

  return {
    get cards() {
      return cards;
    },
    get meeting() {
      return meeting;
    },
    get knownTopics() {
      return meeting ? knownTopics([...closed, ...cards], meeting) : [];
    },
    unseen,
    get problem() {
      return detectionProblem;
    },
    listen: (listener) => void listeners.push(listener),
    begin(next) {
      meeting = next;
      starts.clear();
      heard.clear();
      failures.clear();
      unseen.clear();
      pendingDetections = [];
      clearTimeout(detectionLimit);
      unanswered = 0;
      detectionProblem = undefined;
      closed = [];
      set([]);
    },
    prepare(of) {
      const requestId = crypto.randomUUID();
      firstId = `srf_${requestId}`;
      surface(of, requestId, { isStart: true });
    },
    checkForTopic(of, part, verdict, onNoticed) {
      const { notice, startMs, lines } = part;
      // Another provider may have been chosen, which needs no separate search.
      if (verdict) endDetectionProblem();
      const isWorthIt = verdict ? notice !== undefined : lines.length > 0;
      if (of !== meeting || !isWorthIt || isLateForCard(startMs)) return;
      const requestId = crypto.randomUUID();
      if (notice) {
        // The same words again are the model's own echo, unless somebody is waiting for an answer.
        const isEcho = knownCards([...closed, ...cards], of).some(
          ({ found }) => (found?.triggerPhrase || found?.topic) === (notice.said ?? notice.text),
        );
        if (notice.kind === 'topic' && isEcho) return;
        const source = sourceOf(notice, lines);
        add({
          id: `srf_${requestId}`,
          reason: notice.kind,
          title: notice.text,
          atMs: source?.atMs ?? startMs,
          quote: source?.text ?? '',
          found: verdict,
        });
        surface(of, requestId);
        return;
      }
      const id = `srf_${requestId}`;
      heard.set(id, { part, onNoticed });
      pendingDetections = [...pendingDetections, { id, start: () => surface(of, requestId) }];
      if (pendingDetections.length === 1) startDetection();
    },
    checkScreen: (of) => surface(of, crypto.randomUUID(), { isScreen: true }),
    ask(question) {
      const of = meeting;
      if (!of) return;
      const requestId = crypto.randomUUID();
      const id = `ask_${requestId}`;
      const { titles } = shownCards(cards);
      add({ id, reason: 'request', title: question, atMs: Date.now(), quote: '' });
      run(id, () =>
        call(bridge.askKelvo.run(recentTalk(of), question, requestId, titles, account.id, of.id)),
      );
    },
    tryAgain,
    setSeen(id, isSeen) {
      if (isSeen !== unseen.has(id)) return;
      if (isSeen) unseen.delete(id);
      else unseen.add(id);
      set(cards);
    },
    close(id) {
      closed = [...closed, ...cards.filter((card) => card.id === id)];
      set(cards.filter((card) => card.id !== id));
    },
    change(id, change) {
      const content = cards.find((card) => card.id === id)?.content;
      if (content) patch(id, { content: { ...content, ...change } });
    },
  };
}
