import type { Account } from '../../standins/backEnd/accounts.ts';
import type { DesktopBridge } from './bridge.ts';

/** Who is using which program. */
export interface Session {
  readonly bridge: DesktopBridge;
  /** A different account gets a new page. */
  readonly account: Account;
}
