/*
 * Builds the group in which the voices of the last meeting can be played, named, unnamed or
 * forgotten. Its loader first asks the bridge whether the speaker model is missing, then for the
 * voices of the meeting, and turns that one reply into rows. A button or chooser that changes a
 * name sends the change through the bridge, then awaits `onNamed` and leaves the rows as they are,
 * so it is up to the caller to have them drawn again.
 */
import { MODEL_RELEASE } from '../../../src/agent/speaker/modelRelease.ts';
import type { NameCandidate } from '../../../src/agent/speaker/nameCandidates.ts';
import type { HeardVoice, NamedVoice } from '../../../src/agent/speaker/voiceReplies.ts';
import type { ChannelReplies } from '../../../src/bridge/contract.ts';
import type { MeetingId } from '../../../src/shared/ids.ts';
import { type Child, el, quiet } from '../../../src/ui/elements.ts';
import { toast } from '../../../src/ui/messages.ts';
import { runTask, taskButton } from '../../../src/ui/tasks.ts';
import { call, type Fulfilled } from '../bridge.ts';
import type { Session } from '../session.ts';
import { duration } from '../times.ts';
import type { Meeting } from '../transcripts.ts';
import { group, type Group } from '../ui.ts';
import { nameWith } from './nameWith.ts';
import { VERDICTS } from './verdicts.ts';

type VoicesReply = Fulfilled<ChannelReplies['voiceprint:voices']>;

/**
 * The voices of the last meeting, ready to be named. `onNamed` is called when a name is assigned or
 * withdrawn.
 */
export function heardVoices(
  { bridge, account }: Session,
  lastMeeting: () => Meeting | undefined,
  onNamed: () => Promise<void>,
): Group {
  // Serves both the voices that can still be played and those of which only the name is left, so
  // it takes nothing but what the reply says about a name.
  const undo = (meetingId: MeetingId, { id, name }: NamedVoice): HTMLElement =>
    taskButton(
      'Undo',
      async () => {
        await call(bridge.voiceprints.unname(account.id, meetingId, id, name));
        await onNamed();
      },
      { className: 'plain', ariaLabel: `Remove the name ${name}` },
    );

  const row = (meeting: Meeting, voice: HeardVoice, reply: VoicesReply): HTMLElement => {
    // The names come in a list of their own, matched by id. The list may be absent altogether.
    const named = reply.named?.find(({ id }) => id === voice.id);
    // A name assigned in this meeting goes before a recognised one, so the row shows what the
    // engineer chose.
    const known = named?.name ?? voice.recognisedAs;
    // Ids count from 0: the voice with id 0 is shown as “Voice 1”, while the bridge still gets 0.
    const called = known ?? `Voice ${voice.id + 1}`;
    const listen = taskButton(
      'Listen',
      async () => {
        // The excerpt is fetched on the click and played from a data URL, so no object URL has to
        // be released. `play` resolves when the sound begins, so the task doesn't last as long as
        // the excerpt.
        const { wavBase64 } = await call(
          bridge.voiceprints.sample(account.id, meeting.id, voice.id),
        );
        await new Audio(`data:audio/wav;base64,${wavBase64}`).play();
      },
      { ariaLabel: `Listen to ${called}` },
    );
    listen.disabled = voice.excerpts === 0;
    // Open means that a name can still be chosen: the voice is neither named nor recognised, and
    // it is enrollable.
    const isOpen = known === undefined && voice.enrollable;
    // The three lists count together. If all are empty, a chooser would hold nothing but its
    // placeholder, so the row gives a reason instead.
    const hasNames = Object.values(reply.candidates).flat().length > 0;
    const spoke = `${Math.round(voice.seconds)} s in ${voice.turns} ${voice.turns === 1 ? 'turn' : 'turns'}`;
    // The transcript next to it shows what was said then, and so who it may be.
    const longest = voice.sample
      ? `, the longest at ${duration(voice.sample.startMs - meeting.startedAt)}`
      : '';
    // `whyNot` is reached with a true `isOpen` only if there are no candidates, which is why it
    // can take that value as `isNameless`.
    return el(
      'li',
      {},
      nameWith(called, spoke, isOpen && hasNames ? longest : whyNot(voice, reply, isOpen)),
      el(
        'span',
        { className: 'row' },
        isOpen && hasNames && nameChooser(meeting.id, voice, reply),
        named && undo(meeting.id, named),
        listen,
      ),
    );
  };

  const nameChooser = (
    meetingId: MeetingId,
    voice: HeardVoice,
    { candidates }: VoicesReply,
  ): HTMLElement => {
    // An empty list gives false, so no heading stands without options. The inner `label` belongs
    // to the candidate: the value “Ana” with the label “guest” reads “Ana (guest)”.
    const names = (label: string, of: readonly NameCandidate[]): HTMLElement | false =>
      of.length > 0 &&
      el(
        'optgroup',
        { label },
        ...of.map(({ value, label }) =>
          el('option', { value }, label === value ? value : `${value} (${label})`),
        ),
      );
    const chooser = el(
      'select',
      { className: 'field', ariaLabel: `Name of voice ${voice.id + 1}` },
      el('option', { value: '' }, 'Who is this?'),
      names('Invited', candidates.attendees),
      names('Heard in the meeting', candidates.heard),
      names('Known from before', candidates.known),
    );
    chooser.addEventListener('change', () => {
      const name = chooser.value;
      // Going back to the placeholder is a change too, but it names nobody.
      if (name === '') return;
      void runTask(chooser, async () => {
        const { verdict } = await call(
          bridge.voiceprints.name(account.id, meetingId, voice.id, name),
        );
        // A refusal arrives as a verdict, not as an error: `rejected_voice` is shown in the same
        // way as `enrolled`, and `onNamed` runs after both.
        toast(VERDICTS[verdict]);
        await onNamed();
      });
    });
    return chooser;
  };

  const forget = (meetingId: MeetingId): HTMLElement =>
    taskButton(
      'Forget the names from this meeting',
      async () => {
        const { forgotten } = await call(bridge.voiceprints.forgetMeeting(account.id, meetingId));
        toast(
          forgotten.length === 0 ? 'There were no names.' : `Forgotten: ${forgotten.join(', ')}`,
        );
        await onNamed();
      },
      { className: 'plain' },
    );

  /** The model may have arrived while the engineer was looking at the terminal. */
  const checkAgain = (): void => void voicesToName.refresh();
  // `checkAgain` refers to this constant before it is assigned. That works because it runs on a
  // later focus event.
  const voicesToName = group(
    'Who was that?',
    'Name the voices from your last meeting, and Kelvo will recognise them in the next ones.',
    async (): Promise<Child[]> => {
      // Read once, before the first `await`, so that the whole load is about the same meeting.
      const meeting = lastMeeting();
      const { lacksModel } = await call(bridge.voiceprints.list(account.id));
      // `once` removes the listener when it fires, and the refresh adds it again while the model
      // is still missing. As it is the same function each time, two loads before a focus leave one
      // listener.
      if (lacksModel) window.addEventListener('focus', checkAgain, { once: true });
      if (!meeting) {
        return [
          lacksModel ? noModel() : quiet('After your first meeting, its voices will appear here.'),
        ];
      }
      const reply = await call(bridge.voiceprints.voices(account.id, meeting.id));
      const { voices, named = [] } = reply;
      // Named before the program was restarted. They can't be played any more, but the names can be
      // withdrawn.
      const gone = named.filter(({ id }) => !voices.some((voice) => voice.id === id));
      if (voices.length + gone.length === 0) {
        return [
          lacksModel
            ? noModel()
            : quiet(
                'No voices to name. They are kept until the next meeting starts or Kelvo closes.',
              ),
        ];
      }
      // Here the note about the model stands above the list and doesn't replace it, so names can
      // be withdrawn without the model.
      return [
        lacksModel && noModel(),
        el(
          'ul',
          { className: 'things' },
          ...voices.map((voice) => row(meeting, voice, reply)),
          ...gone.map((voice) =>
            el(
              'li',
              {},
              nameWith(voice.name, `${Math.round(voice.seconds)} s`),
              undo(meeting.id, voice),
            ),
          ),
        ),
        named.length > 0 && forget(meeting.id),
      ];
    },
  );
  return voicesToName;
}

function noModel(): HTMLElement {
  const file = { href: MODEL_RELEASE.url, target: '_blank', rel: 'noreferrer' };
  return el(
    'div',
    {},
    el('p', {}, 'Kelvo can’t tell voices apart yet, because the speaker model is missing.'),
    quiet(
      el('code', {}, 'npm start'),
      ' downloads it while Kelvo is running, and shows its progress on the terminal. If that fails, ',
      el('a', file, 'download the file yourself'),
      ' (TitaNet-Large by NVIDIA, CC-BY-4.0), set the variable ',
      el('code', {}, 'KELVO_TITANET_MODEL'),
      ' to its path, and start Kelvo again.',
    ),
  );
}

/** Returns why a voice can't be named, or an empty string. */
function whyNot(voice: HeardVoice, { minSeconds = 0 }: VoicesReply, isNameless: boolean): string {
  // The order matters. A recognised voice may be enrollable as well, and a nameless one is by
  // definition, so both would get the empty string if `enrollable` were tested first.
  if (voice.recognisedAs !== undefined) return ', known';
  if (isNameless) return ', and no names were heard to choose from';
  if (voice.enrollable) return '';
  // Rounded up, so that the number shown is enough: 7.2 becomes “8 s are needed”.
  return minSeconds > 0
    ? `, too short to learn: ${Math.ceil(minSeconds)} s are needed`
    : ', too short to learn';
}
