import type { Account } from '../accounts.ts';
import type { DesktopBridge } from './bridge.ts';
import type { IconName } from './ui.ts';

/** What every panel is handed. */
export interface PanelContext {
  readonly bridge: DesktopBridge;
  /** Who is signed in; another account means a fresh page. */
  readonly account: Account;
  /** There is no display: the sample meeting plays by itself. */
  readonly isUnattended: boolean;
}

/** One place of the dashboard. */
export interface Panel {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  /** Fills the panel once; gives what to do each time it comes into view. */
  mount(root: HTMLElement, context: PanelContext): (() => void) | void;
}
