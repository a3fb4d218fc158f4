import type { MeetingSource } from './capture/sources.ts';
import { el, taskButton, toast } from './ui.ts';

export interface SourceWatch {
  /** Hidden as long as everybody is heard. */
  readonly element: HTMLElement;
  /** Follows a meeting's source until the signal. `onOver` is called when a recording is over. */
  watch(source: MeetingSource, signal: AbortSignal, onOver: () => void): void;
}

/** Says who isn't heard any more in the middle of a meeting, and lets the engineer mend it. */
export function createSourceWatch(): SourceWatch {
  const element = el('div', { className: 'banner', hidden: true });
  return {
    element,
    watch(source, signal, onOver) {
      const { shareAgain } = source;
      source.onEnded = () => {
        if (shareAgain) element.hidden = false;
        else onOver();
      };
      source.onMicrophone = (isHeard) =>
        isHeard
          ? toast('Your microphone has changed. Kelvo hears the new one.')
          : toast('Your microphone is gone. Plug one in, and Kelvo hears you again.', 'error');
      element.replaceChildren(
        el('p', {}, el('strong', {}, 'The others are not heard any more. '), 'You still are.'),
        taskButton(
          'Share again',
          async () => {
            await shareAgain?.();
            element.hidden = true;
          },
          'button small',
        ),
      );
      signal.addEventListener('abort', () => (element.hidden = true));
    },
  };
}
