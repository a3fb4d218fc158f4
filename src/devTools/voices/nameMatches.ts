import { isHedgeableName } from '../../agent/asr/perception/nameHedge.ts';
import { namesMatch } from '../../agent/asr/roster/namesMatch.ts';
import { namesMatchOnRoster } from '../../agent/asr/roster/rosterNames.ts';

/** The model's name for a speaker, compared with each known person. */
interface NameMatches {
  readonly claim: string;
  /** How many lines have this name. */
  readonly lines: number;
  readonly people: readonly {
    readonly person: string;
    /** Whether both count as the same person. */
    readonly before: boolean;
    /** Whether both count as the same person with the help of the meeting's names. */
    readonly after: boolean;
  }[];
}

/** Returns each name that a known voice may contradict. */
export function matchNames(
  people: readonly string[],
  lines: readonly { readonly claim: string }[],
  engineer: string,
  roster: readonly string[],
): NameMatches[] {
  const claims = [...new Set(lines.map(({ claim }) => claim))]
    .filter((claim) => isHedgeableName(claim, engineer))
    .toSorted();
  return claims.map((claim) => ({
    claim,
    lines: lines.filter((line) => line.claim === claim).length,
    people: people.map((person) => ({
      person,
      before: namesMatch(person, claim),
      after: namesMatchOnRoster(person, claim, roster),
    })),
  }));
}
