import type { ProjectMemory } from '../../src/data/memory/projectMemory.ts';
import type { LiveCards } from './cards/liveCards.ts';
import type { IconName } from './icons.ts';
import type { MeetingRecorder } from './live/meetingRecorder.ts';
import type { Session } from './session.ts';
import type { Summaries } from './summaries.ts';
import type { Day } from './today/day.ts';
import type { Transcripts } from './transcripts.ts';

/** What every place receives. */
export interface PlaceContext extends Session {
  readonly recorder: MeetingRecorder;
  readonly cards: LiveCards;
  readonly day: Day;
  readonly summaries: Summaries;
  readonly transcripts: Transcripts;
  readProjectMemory(): Promise<ProjectMemory>;
  /** There is no display, so the sample meeting plays automatically. */
  readonly isUnattended: boolean;
  /** Ends the session. While a meeting is being recorded, asks first. */
  signOut(): Promise<void>;
}

/** The parts of a place that the window provides. */
interface PlaceParts {
  /** The title, then the state of the place, then at most two buttons. */
  readonly bar: HTMLElement;
  /** Events over time, or a list to choose from. When hidden, the stage uses its space. */
  readonly log: HTMLElement;
  /** The one thing to read. */
  readonly stage: HTMLElement;
  /** Below the stage, always visible. */
  readonly foot: HTMLElement;
}

/** One place in the window: a file in `places/`, and a line in `places/index.ts`. */
export interface Place {
  /** Its address is `#id`. */
  readonly id: string;
  readonly name: string;
  readonly icon: IconName;
  /**
   * Fills the parts once, and returns a function to call whenever the address leads to the place. That
   * function receives what follows the place in the address: one string for `#meetings/17`, none for
   * `#meetings`. `isOpened` is false if the place was already visible.
   */
  open(
    parts: PlaceParts,
    context: PlaceContext,
  ): (path: readonly string[], isOpened: boolean) => void;
}
