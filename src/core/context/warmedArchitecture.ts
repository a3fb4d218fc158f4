import type { ProjectIdentity } from '../../data/prompts/projectIdentityBlock.ts';
import type { UserId } from '../../shared/ids.ts';

/** What prompts start from. An empty text counts as absent. */
export interface WarmedArchitecture {
  /** Rides every gather. */
  readonly head: string;
  /** The same with far more notes, for a question from the phone. */
  readonly consultHead: string;
  /** Which folder of the repositories holds what. */
  readonly repoMap: string;
  readonly identity: ProjectIdentity | null;
}

const NOTHING_WARMED: WarmedArchitecture = {
  head: '',
  consultHead: '',
  repoMap: '',
  identity: null,
};

/**
 * What the last warm-up made for each user. It is kept apart by user: a meeting may be written up, and
 * its user's head made anew, after somebody else has signed in.
 */
export interface WarmedArchitectures {
  /** Empty for a user without a warm-up, and for none. */
  read(userId: UserId | undefined): WarmedArchitecture;
  /** Begins a warm-up. What it gives writes until the user's next warm-up begins, and then does nothing. */
  begin(userId: UserId): (warmed: WarmedArchitecture) => void;
}

export function createWarmedArchitectures(): WarmedArchitectures {
  const warmed = new Map<UserId, WarmedArchitecture>();
  const newest = new Map<UserId, symbol>();
  return {
    read: (userId = '') => warmed.get(userId) ?? NOTHING_WARMED,
    begin(userId) {
      const warmUp = Symbol(userId);
      newest.set(userId, warmUp);
      return (next) => {
        if (newest.get(userId) === warmUp) warmed.set(userId, next);
      };
    },
  };
}
