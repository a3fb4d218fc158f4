import { ignoreMisplacedClicks } from '../../../ui/doubleClicks.ts';
import { hideNeedlessFrames } from '../../../ui/focusFrames.ts';
import { forgetFailures, note, toast } from '../../../ui/messages.ts';
import { sendOnEnter } from '../../../ui/sendOnEnter.ts';
import { holdBriefly, runTask } from '../../../ui/tasks.ts';
import { requestFor } from '../record/codingRun.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { call, program } from './bridge.ts';
import { showConfirm } from './confirmCard.ts';
import { deletionWarning } from './labels.ts';
import { createNewSession } from './newSession.ts';
import { onClick, part } from './part.ts';
import { createSessionList } from './sessionList.ts';
import { createSessionView } from './sessionView.ts';
import { createTimeline } from './timeline.ts';

/** A popped-out window shows one session and nothing else. */
const popOutRef = new URLSearchParams(location.search).get('ref') ?? undefined;

let selected = popOutRef;
/** The session on the screen, as it was last drawn. */
let shown: { readonly record: CodingSessionRecord; readonly running: boolean } | undefined;
let draft: string | undefined;
/** What the engineer had typed for the plan on the screen. */
let planned = '';
/** Steps that arrived before the session was on the screen. */
let earlySteps: CodingStepEvent[] = [];

const newSession = createNewSession();
const list = createSessionList(select);
const timeline = createTimeline();
const view = createSessionView(say);

/**
 * Returns a function that runs the task, and runs it again if it is called in the meantime. The last
 * result is therefore always up to date.
 */
function latest(task: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined;
  let isDue = false;
  return () => {
    isDue = true;
    running ??= (async () => {
      try {
        while (isDue) {
          isDue = false;
          await task();
        }
      } finally {
        running = undefined;
      }
    })();
    return running;
  };
}

const loadList = latest(async () => {
  const state = await call(program.state()).catch(note);
  if (!state) return;
  part('off').hidden = state.enabled;
  newSession.offer(state.repoMap);
  list.show(state.sessions);
  list.mark(selected);
  // It was deleted in another window, or somebody else has signed in.
  if (shown && !state.sessions.some(({ ref }) => ref === shown?.record.ref)) leaveGone();
});

const loadView = latest(async () => {
  const ref = selected;
  if (ref === undefined) return;
  const reply = await call(program.attach(ref)).catch(note);
  if (!reply?.view || ref !== selected) return;
  const focused = document.activeElement;
  shown = reply.view;
  showStage('session');
  view.show(reply.view);
  timeline.add(reply.view.events);
  timeline.add(earlySteps);
  earlySteps = [];
  // The element that had the keyboard's focus may be gone.
  if (focused !== document.body && !focused?.checkVisibility()) focusInput();
});

function showStage(stage: 'nothing' | 'confirm' | 'session'): void {
  for (const id of ['nothing', 'confirm', 'session']) part(id).hidden = id !== stage;
  part('another').hidden = stage !== 'session';
}

/** Moves the focus to the field that the engineer needs next. */
function focusInput(): void {
  const line = ['words', 'request', 'timeline'].find((id) => part(id).checkVisibility());
  if (line) part(line).focus();
}

function leaveSession(): void {
  selected = undefined;
  shown = undefined;
  earlySteps = [];
  forgetFailures();
  list.mark(undefined);
}

function showForm(): void {
  leaveSession();
  timeline.clear();
  showStage('nothing');
  focusInput();
}

/** Stops showing a session that is gone. */
function leaveGone(): void {
  if (popOutRef !== undefined) window.close();
  showForm();
}

function select(ref: string): void {
  draft = undefined;
  if (ref !== selected) {
    leaveSession();
    timeline.clear();
    selected = ref;
  }
  list.mark(ref);
  void loadView();
}

async function say(text: string, question = view.shownQuestion()): Promise<void> {
  const words = text.trim();
  if (selected === undefined || words === '') return;
  try {
    await call(program.sendText(selected, words, question), 'Not sent');
  } finally {
    await loadView();
  }
}

async function prepare(): Promise<void> {
  const typed = newSession.read();
  const { request, ticket, target } = typed;
  if (ticket === '' && target === '') return newSession.askWhere();
  // A ticket is enough to say what has to be done.
  const words = request || (ticket && requestFor(ticket.toUpperCase()));
  const { confirm } = await call(program.prepare(words, ticket, target), 'Could not prepare');
  leaveSession();
  timeline.clear();
  draft = confirm.problem === null ? confirm.ref : undefined;
  showConfirm(confirm);
  showStage('confirm');
  holdBriefly(part('start'));
  planned = JSON.stringify(typed);
  // If the engineer was still typing, a keypress must not start this.
  part(draft !== undefined && isAsPlanned() ? 'start' : 'confirm').focus();
}

/** Returns whether nothing in the form has changed since the plan was requested. */
const isAsPlanned = () => JSON.stringify(newSession.read()) === planned;

async function cancel(): Promise<void> {
  showForm();
  const ref = draft;
  draft = undefined;
  if (ref !== undefined) await call(program.cancelDraft(ref)).catch(note);
}

async function decide(allow: boolean): Promise<void> {
  const approval = view.shownApproval();
  if (selected === undefined || approval === undefined) return;
  try {
    await call(program.answerPermission(selected, allow, approval), 'Already answered');
  } finally {
    await loadView();
  }
}

async function remove(): Promise<void> {
  if (!shown || !confirm(deletionWarning(shown.record, shown.running))) return;
  const { ref } = shown.record;
  await call(program.remove(ref), 'Could not delete');
  toast('Deleted.');
  if (selected === ref) leaveGone();
  await loadList();
}

/** Sets up a button that does something with the session on the screen. */
function onSession(id: string, task: (ref: string) => Promise<unknown>): void {
  onClick(id, async () => {
    if (selected !== undefined) await task(selected);
  });
}

onClick('back', () => call(program.back()));
onClick('add-repository', () => call(program.openSettings()));
onClick('another', async () => showForm());
onClick('cancel', cancel);
onClick('start', async () => {
  const ref = draft;
  if (ref === undefined) return;
  // The plan keeps the focus until there is a session to talk to.
  part('confirm').focus();
  part('choice').hidden = true;
  try {
    await call(program.start(ref), 'Could not start');
  } catch (error) {
    part('choice').hidden = false;
    part('start').focus();
    throw error;
  }
  if (isAsPlanned()) newSession.clear();
  await loadList();
  if (draft === ref) select(ref);
});
onSession('stop', (ref) => call(program.stop(ref), 'Could not stop'));
onSession('resume', (ref) => call(program.resume(ref), 'Could not resume'));
onSession('hand-off', async (ref) => {
  await call(program.handOff(ref), 'Could not hand off');
  toast('Handed off — the worktree is yours. Kelvo will not touch it again.');
  await loadView();
});
onSession('pop-out', (ref) => call(program.popOut(ref)));
onSession('delete', remove);
onSession('approve', () => decide(true));
onSession('deny', () => decide(false));
onSession('vscode', (ref) => call(program.openIn(ref, 'vscode'), 'Could not open VS Code'));
onSession('claude', async (ref) => {
  await call(program.openIn(ref, 'claude'), 'Could not copy the command');
  toast('Copied — paste it in your terminal to open Claude Code there.');
});
onSession('finder', (ref) => call(program.openIn(ref, 'finder'), 'Could not open the folder'));

for (const id of ['request', 'words']) sendOnEnter(part(id));
part('new').addEventListener('submit', (event) => {
  event.preventDefault();
  void runTask(part<HTMLButtonElement>('prepare'), prepare);
});
part('say').addEventListener('submit', (event) => {
  event.preventDefault();
  void runTask(part<HTMLButtonElement>('send'), async () => {
    const words = part<HTMLTextAreaElement>('words');
    const { value } = words;
    words.value = '';
    try {
      await say(value);
    } catch (error) {
      words.value ||= value;
      throw error;
    }
  });
});
document.addEventListener('keydown', (event) => {
  if (event.key === 'Escape' && !event.isComposing && part('cancel').checkVisibility())
    void cancel();
  if (event.key !== '/' || (event.target as Element).matches('.field')) return;
  event.preventDefault();
  focusInput();
});

program.onEvent((event) => {
  if (event.type === 'sessions') {
    void loadList();
    void loadView();
  } else if (event.ref === selected) {
    if (shown) timeline.add([event.event]);
    else earlySteps.push(event.event);
  }
});

ignoreMisplacedClicks();
hideNeedlessFrames();
document.body.classList.toggle('pop-out', popOutRef !== undefined);
if (!navigator.userAgent.includes('Mac')) part('finder').textContent = 'Open folder';
void loadList();
void loadView();
