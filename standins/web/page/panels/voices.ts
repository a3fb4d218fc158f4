/*
 * Lets the user name the voices of the last meeting and manage those already known. One card lists
 * the voices heard, each with a sample and whatever can be done with it; the other lists the
 * people on file and those awaiting confirmation. A choice goes to the bridge, whose verdict is
 * shown as a message, and then both cards are refreshed. Names given on this page are remembered
 * in a map, which is what offers to undo them.
 */
import type { HeardVoice } from '../../../../src/agent/speaker/channels.ts';
import type { NameCandidate } from '../../../../src/agent/speaker/nameCandidates.ts';
import type { EnrolmentVerdict } from '../../../../src/agent/speaker/voiceprintEnrolment.ts';
import type { ChannelReplies } from '../../../../src/bridge/replies.ts';
import { call, type Fulfilled } from '../bridge.ts';
import type { Panel } from '../panel.ts';
import { openTranscripts } from '../transcripts.ts';
import { card, dayAndTime, el, quiet, runTask, taskButton, toast } from '../ui.ts';

type VoicesReply = Fulfilled<ChannelReplies['voiceprint:voices']>;

/**
 * Typed over all verdicts, so a new one without a text here fails the type check.
 */
const VERDICTS: Readonly<Record<EnrolmentVerdict, string>> = {
  below_bar: 'There is too little speech to learn this voice.',
  declined: 'You declined this name before, so it isn’t learnt.',
  rejected_voice: 'This doesn’t sound like the person of that name. Nothing was changed.',
  enrolled: 'Learnt. Kelvo knows this voice from now on.',
  pending_corroboration: 'Noted. Name the voice in one more meeting, and Kelvo will know it.',
  awaiting_confirm: 'Two meetings agree. Confirm the voice below, and Kelvo will know it.',
};

export const voicesPanel: Panel = {
  id: 'voices',
  label: 'Voices',
  icon: 'voices',
  mount(root, { bridge, account }) {
    const transcripts = openTranscripts(account.id);
    /** The names given since the page was opened, so that each can be taken back. */
    const given = new Map<string, string>();

    const heard = card(
      'Who was that?',
      'Name the voices of your last meeting, and Kelvo will tell them apart in the next ones.',
      async () => {
        const [meeting] = transcripts.list();
        if (!meeting) return [quiet('After your first meeting, its voices are here.')];
        const reply = await call(bridge.voiceprints.voices(account.id, meeting.id));
        // Can happen although the meeting has a transcript, because the voices are kept for a
        // shorter time.
        if (reply.voices.length === 0) {
          return [
            quiet(
              'No voices to name. They are kept until the next meeting starts or Kelvo closes, and need the speaker model (KELVO_TITANET_MODEL in the README).',
            ),
          ];
        }
        return [
          quiet(`Meeting of ${dayAndTime(meeting.startedAt)}`),
          el(
            'ul',
            { className: 'voices' },
            ...reply.voices.map((voice) => row(meeting.id, voice, reply)),
          ),
          taskButton(
            'Forget the names of this meeting',
            async () => {
              const { forgotten } = await call(
                bridge.voiceprints.forgetMeeting(account.id, meeting.id),
              );
              // Otherwise the lines would go on showing the forgotten names with their “Undo”.
              given.clear();
              toast(
                forgotten.length === 0 ? 'None was given.' : `Forgotten: ${forgotten.join(', ')}`,
              );
              await refresh();
            },
            'button small plain',
          ),
        ];
      },
    );

    // Builds the line of one voice. The first case that fits decides: recognised already, named on
    // this page, learnable but without names to offer, learnable with a choice of names, or too
    // short.
    const row = (meetingId: string, voice: HeardVoice, reply: VoicesReply): HTMLElement => {
      // Holds the meeting as well, so a name doesn't turn up on a voice with the same id in
      // another meeting.
      const key = `${meetingId} ${voice.id}`;
      const name = given.get(key);
      // A voice with 12.6 seconds in one turn gives “13 s in 1 turn”.
      const facts = `${Math.round(voice.seconds)} s in ${voice.turns} ${voice.turns === 1 ? 'turn' : 'turns'}`;
      const item = el('li', {});
      const play = taskButton(
        'Listen',
        async () => {
          const { wavBase64 } = await call(
            bridge.voiceprints.sample(account.id, meetingId, voice.id),
          );
          // This wait ends when the sound begins to play, not when it is over, so the task doesn't
          // last as long as the sample.
          await new Audio(`data:audio/wav;base64,${wavBase64}`).play();
        },
        'button small',
      );
      // Without excerpts there is nothing to play.
      play.disabled = voice.excerpts === 0;
      item.append(play);
      if (voice.recognisedAs !== undefined) {
        item.append(el('strong', {}, voice.recognisedAs), el('span', {}, `${facts} · known`));
      } else if (name !== undefined) {
        item.append(
          el('strong', {}, name),
          el('span', {}, facts),
          taskButton(
            'Undo',
            async () => {
              // The bridge comes first: if it fails, the name stays in the map and the undo
              // remains on offer.
              await call(bridge.voiceprints.unname(account.id, meetingId, voice.id, name));
              given.delete(key);
              await refresh();
            },
            'button small plain',
          ),
        );
      } else if (voice.enrollable && Object.values(reply.candidates).flat().length === 0) {
        // Counts the names of all groups together, since a chooser without any would be of no use.
        item.append(el('span', {}, `${facts} · no names were heard to choose from`));
      } else if (voice.enrollable) {
        item.append(nameChooser(meetingId, voice, reply, key), el('span', {}, facts));
      } else {
        // Without a stated minimum, no hint is given. It is rounded up, so 4.2 becomes “5 s are
        // needed” and the figure shown is always enough.
        const least = reply.minSeconds ?? 0;
        item.append(
          el('span', {}, `${facts} · too short to learn`),
          el('small', {}, least > 0 ? `${Math.ceil(least)} s are needed` : ''),
        );
      }
      return item;
    };

    const nameChooser = (
      meetingId: string,
      voice: HeardVoice,
      { candidates }: VoicesReply,
      key: string,
    ): HTMLElement => {
      // Gives false for an empty group, so that no heading appears without names below it.
      const group = (label: string, names: readonly NameCandidate[]): HTMLElement | false =>
        names.length > 0 &&
        el(
          'optgroup',
          { label },
          ...names.map((name) => el('option', { value: name.value }, name.label)),
        );
      const chooser = el(
        'select',
        { ariaLabel: 'Name of this voice' },
        el('option', { value: '' }, 'Who is this?'),
        group('Invited', candidates.attendees),
        group('Heard in the meeting', candidates.heard),
        group('Known from before', candidates.known),
      );
      chooser.addEventListener('change', () => {
        const name = chooser.value;
        // The opening question has an empty value, and going back to it names nobody.
        if (name === '') return;
        void runTask(chooser, async () => {
          const { verdict } = await call(
            bridge.voiceprints.name(account.id, meetingId, voice.id, name),
          );
          // Only these verdicts mean that the name was taken up. After the others there is nothing
          // to undo, so the voice keeps its chooser.
          if (['enrolled', 'pending_corroboration', 'awaiting_confirm'].includes(verdict)) {
            given.set(key, name);
          }
          toast(VERDICTS[verdict]);
          await refresh();
        });
      });
      return chooser;
    };

    // One button for a decision about a person on file. The verdict's own text is shown if there
    // is one, and otherwise the text given for when it is done.
    const resolve = (label: string, name: string, decision: string, done: string): HTMLElement =>
      taskButton(
        label,
        async () => {
          const reply = await call(bridge.voiceprints.resolve(account.id, name, decision));
          toast(reply.verdict === undefined ? done : VERDICTS[reply.verdict]);
          await refresh();
        },
        decision === 'confirm' ? 'button small' : 'button small plain',
      );

    // People awaiting confirmation come before those already known, as they need an answer.
    const onFile = card('Known voices', 'They stay on this computer.', async () => {
      const { people, pending } = await call(bridge.voiceprints.list(account.id));
      if (people.length + pending.length === 0) return [quiet('None yet.')];
      return [
        el(
          'ul',
          { className: 'voices' },
          ...pending.map((person) =>
            el(
              'li',
              {},
              el('strong', {}, person.name),
              el('span', {}, `heard alike in ${person.meetings} meetings`),
              resolve('Yes, learn it', person.name, 'confirm', ''),
              resolve('No', person.name, 'decline', `${person.name} won’t be learnt.`),
            ),
          ),
          ...people.map((person) =>
            el(
              'li',
              {},
              el('strong', {}, person.name),
              el('span', {}, `${person.seconds} s from ${person.meetings} meetings`),
              resolve('Forget', person.name, 'forget', `${person.name} is forgotten.`),
            ),
          ),
        ),
      ];
    });

    // Both cards, because a name given in one can change what the other lists.
    const refresh = async (): Promise<void> => {
      await Promise.all([heard.refresh(), onFile.refresh()]);
    };
    root.append(heard.element, onFile.element);
    return () => void refresh();
  },
};
