import type { LiveCards } from './cards/liveCards.ts';
import type { IconName } from './icons.ts';
import type { MeetingRecorder } from './live/meetingRecorder.ts';
import type { Session } from './session.ts';
import type { Summaries } from './summaries.ts';
import type { Day } from './today/day.ts';
import type { Transcripts } from './transcripts.ts';

/** What every place is handed. */
export interface PlaceContext extends Session {
  readonly recorder: MeetingRecorder;
  readonly cards: LiveCards;
  readonly day: Day;
  readonly summaries: Summaries;
  readonly transcripts: Transcripts;
  /** There is no display: the sample meeting plays by itself. */
  readonly isUnattended: boolean;
  /** Ends the session; asks first while a meeting is recorded. */
  signOut(): Promise<void>;
}

/** The parts of a place that the window has ready for it. */
export interface PlaceParts {
  /** The title, then what state the place is in, then at most two buttons. */
  readonly bar: HTMLElement;
  /** What happens in time, or a list to choose from. Hidden, it leaves its room to the stage. */
  readonly log: HTMLElement;
  /** The one thing to read. */
  readonly stage: HTMLElement;
  /** Below the stage, always in view. */
  readonly foot: HTMLElement;
}

/** One place of the window: a file in `places/`, and a line in `places/index.ts`. */
export interface Place {
  /** Its address is `#id`. */
  readonly id: string;
  readonly name: string;
  readonly icon: IconName;
  /**
   * Fills the parts once; gives what to do each time the place comes into view. It is told what
   * follows the place in the address: one text in `#meetings/17`, none in `#meetings`.
   */
  open(parts: PlaceParts, context: PlaceContext): (path: readonly string[]) => void;
}
