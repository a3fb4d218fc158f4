import type { ProjectIdentity } from '../../data/prompts/projectIdentityBlock.ts';
import type { UserId } from '../../shared/ids.ts';

/** What prompts start from. An empty string counts as missing. */
export interface WarmedArchitecture {
  /** Included in every gather. */
  readonly head: string;
  /** Like `head`, but with many more notes, for questions from the phone. */
  readonly consultHead: string;
  /** Which folder of the repositories contains what. */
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
 * What the last warm-up prepared for each user. Users are kept apart, because a meeting may be written
 * up, and its user's head renewed, after somebody else has signed in.
 */
export interface WarmedArchitectures {
  /** Returns empty strings for a user without a warm-up, or if there is no user. */
  read(userId: UserId | undefined): WarmedArchitecture;
  /**
   * Starts a warm-up. The function that it returns writes until the user's next warm-up starts, and
   * then does nothing.
   */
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
