import type { MobileTurnV1 } from '../../../src/agent/mobile/relay/protocol.ts';
import { localDay } from '../../../src/shared/localTime.ts';
import { ignoreMisplacedClicks } from '../../../src/ui/doubleClicks.ts';
import { el, fill, isInView, quiet } from '../../../src/ui/elements.ts';
import { hideNeedlessFrames } from '../../../src/ui/focusFrames.ts';
import { announce, reasonOf, toast } from '../../../src/ui/messages.ts';
import { runTask, taskButton } from '../../../src/ui/tasks.ts';
import { createAskLine } from '../askLine.ts';
import { logo } from '../frame.ts';
import {
  ask,
  isPaired,
  isPairedBy,
  NotPaired,
  OldAddress,
  onPairingChanged,
  pair,
  readCoding,
  readDay,
  readQuestions,
  unpair,
} from './backEnd.ts';
import { createCodingView } from './codingView.ts';
import { dayView } from './dayView.ts';
import { questionView } from './questionsView.ts';

/** As often as the desktop updates its progress. */
const CHECK_MS = 1500;
/**
 * What a follow-up question may refer to: the last ones, unless they belong to another conversation.
 */
const MAX_TURNS = 6;
const CONVERSATION_MS = 60 * 60_000;

function showPairing(givenCode = ''): void {
  const code = el('input', {
    value: givenCode,
    className: 'field',
    type: 'text',
    autocomplete: 'off',
    autocapitalize: 'characters',
    spellcheck: false,
    required: true,
    ariaLabel: 'Pairing code',
    placeholder: 'Pairing code',
  });
  const button = el('button', { className: 'button main' }, 'Pair this phone');
  const form = el('form', {}, code, button);
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    void runTask(button, async () => {
      await pair(code.value);
      showDay();
    });
  });
  document.body.className = '';
  document.body.replaceChildren(
    el(
      'main',
      { className: 'welcome pairing' },
      logo(),
      el('h1', {}, 'Kelvo on the phone'),
      quiet(
        'In the Kelvo window, open Settings, then Phone, and choose \u201CPair a browser\u201D.',
      ),
      form,
    ),
  );
  code.focus();
  if (givenCode) form.requestSubmit();
}

function showDay(): void {
  // The link's code can't be used again.
  history.replaceState(null, '', location.pathname);
  const day = el('div');
  const questions = el('section', { className: 'questions', ariaLabel: 'Questions' });
  const coding = createCodingView();
  const leave = async (): Promise<void> => {
    await unpair();
    showPairing();
  };
  const unpairing = taskButton('Unpair this phone', leave, { className: 'plain' });
  const main = el('main', {}, day, questions, coding.element, unpairing);
  const conversationId = crypto.randomUUID();
  let briefDate: string | undefined;
  let turns: MobileTurnV1[] = [];
  const shown = new Map<string, string>();
  /** Somebody who opens the page wants to see their day first. */
  let isOpening = true;

  const drawDay = async (): Promise<void> => {
    const ofNow = await readDay();
    const { bundle } = ofNow;
    // On a page that stays open overnight, "today" becomes a different day.
    const state = JSON.stringify([bundle?.briefDate, bundle?.generatedAt, localDay(new Date())]);
    if (shown.get('day') === state) return;
    shown.set('day', state);
    briefDate = bundle?.briefDate;
    fill(day, ...dayView(ofNow));
    day.querySelector('details')?.setAttribute('open', '');
  };

  const drawQuestions = async (): Promise<void> => {
    const asked = await readQuestions();
    const isRecent = (at: string): boolean => Date.now() - Date.parse(at) < CONVERSATION_MS;
    turns = asked.filter(({ state, at }) => state === 'settled' && isRecent(at)).slice(-MAX_TURNS);
    for (const question of asked) {
      const state = JSON.stringify(question);
      if (shown.get(question.id) === state) continue;
      shown.set(question.id, state);
      const view = questionView(question);
      const old = [...questions.children].find(
        (each) => each instanceof HTMLElement && each.dataset['id'] === question.id,
      );
      const isSettled = question.state === 'settled';
      // While Kelvo is looking for the answer, the user may read something else.
      const isFollowed = !old || isSettled || isInView(old);
      if (old) old.replaceWith(view);
      else questions.append(view);
      if (isOpening) continue;
      if (isFollowed) view.scrollIntoView({ block: 'nearest' });
      if (isSettled) announce(view.innerText);
    }
    isOpening = false;
  };

  const look = async (): Promise<void> => {
    try {
      await drawDay();
      await drawQuestions();
      coding.draw(await readCoding());
    } catch (error) {
      // After any other failure, the next attempt may succeed.
      if (error instanceof NotPaired && main.isConnected) await leave();
      if (error instanceof OldAddress) {
        fill(day, quiet(error.message));
        return;
      }
    }
    if (!main.isConnected) return;
    const checkAgain = (): void => void look();
    // A phone in a pocket, or a hidden page, sends no requests.
    if (document.hidden) addEventListener('visibilitychange', checkAgain, { once: true });
    else setTimeout(checkAgain, CHECK_MS);
  };

  const line = createAskLine((question) => {
    const now = new Date();
    ask({
      id: crypto.randomUUID(),
      at: now.toISOString(),
      question,
      briefDate: briefDate ?? localDay(now),
      history: turns.map(({ question: asked, answerMarkdown }) => ({
        question: asked,
        answerMarkdown,
      })),
      conversationId,
    }).then(drawQuestions, (error: unknown) => {
      toast(reasonOf(error), 'error');
      // The words must not be lost.
      const input = line.element.querySelector('textarea');
      if (input?.value === '') input.value = question;
    });
    return true;
  }, 'Ask Kelvo');

  document.body.className = 'phone';
  document.body.replaceChildren(main, line.element);
  void look();
}

/** The link to this page has a code after its "#", which is never sent to a server. */
function start(): void {
  const code = location.hash.slice(1);
  if (code ? isPairedBy(code) : isPaired()) showDay();
  else showPairing(code);
}

ignoreMisplacedClicks();
hideNeedlessFrames();
start();
addEventListener('hashchange', start);
// What is shown here may belong to another person by now.
onPairingChanged(() => location.reload());
