import type { UserId } from '../../src/shared/ids.ts';
import { MIRA, TOMAS } from '../services/people.ts';

/** An engineer who can sign in to the stand-in web app. */
export interface Account {
  readonly id: UserId;
  readonly name: string;
  readonly email: string;
  /** The page passes this to the program, which sends it as a bearer token. */
  readonly token: string;
  readonly userRole: string | null;
  readonly tosAcceptedVersion: string | null;
}

/** There are two, so that switching accounts can be tried. */
export const SAMPLE_ACCOUNTS: readonly Account[] = [
  {
    id: 'mira-solberg',
    name: MIRA.name,
    email: 'mira@kelvo.example',
    token: 'sample-token-mira-solberg',
    userRole: 'engineer',
    tosAcceptedVersion: '2026-07-23',
  },
  {
    id: 'tomas-okoro',
    name: TOMAS.name,
    email: 'tomas@kelvo.example',
    token: 'sample-token-tomas-okoro',
    userRole: 'em',
    tosAcceptedVersion: '2026-07-23',
  },
];
