import type { Account } from '../accounts.ts';
import type { DesktopBridge } from './bridge.ts';

/** Who works with which program. */
export interface Session {
  readonly bridge: DesktopBridge;
  /** Another account means a fresh page. */
  readonly account: Account;
}
