import type { Session, WebContents } from 'electron';

import type { ShellPage, ShellSession } from '../types.ts';
import type { CapturePermission, MediaType } from './pageMessages.ts';
import type { ProtocolSession } from './protocol.ts';

type RequestHandler = Parameters<Session['setPermissionRequestHandler']>[0];
type CheckHandler = Parameters<Session['setPermissionCheckHandler']>[0];

/** Decides by the program's handlers what the pages of one session may use. */
export interface Permissions extends Pick<
  ShellSession,
  'setPermissionRequestHandler' | 'setPermissionCheckHandler'
> {
  /** Tells the browser what the page on that address may use, before it gets there. */
  prepare(browser: ProtocolSession, url: string): void;
  /** Whether the page may capture now. */
  askForCapture(
    page: ShellPage,
    frame: { readonly url: string; readonly isMainFrame: boolean },
    permission: CapturePermission,
    mediaTypes: readonly MediaType[],
  ): Promise<boolean>;
}

/** What the browser would ask the user for, under the names that the handlers know. */
const BROWSER_NAMES = {
  media: ['microphone', 'camera'],
  'display-capture': ['display-capture'],
  'clipboard-read': ['clipboard-read'],
  geolocation: ['geolocation'],
  'idle-detection': ['idle-detection'],
  midi: ['midi'],
  notifications: ['notifications'],
  'window-management': ['window-management'],
} as const;

export function createPermissions(): Permissions {
  let request: RequestHandler = null;
  let check: CheckHandler = null;

  return {
    setPermissionRequestHandler: (handler) => (request = handler),
    setPermissionCheckHandler: (handler) => (check = handler),
    prepare(browser, url) {
      const origin = URL.canParse(url) ? new URL(url).origin : 'null';
      if (!check || origin === 'null') return;
      for (const [permission, names] of Object.entries(BROWSER_NAMES)) {
        const isGranted = check(null, permission as keyof typeof BROWSER_NAMES, origin, {
          isMainFrame: true,
          requestingUrl: url,
        });
        for (const name of names) {
          browser.post('Browser.setPermission', {
            permission: { name },
            setting: isGranted ? 'granted' : 'denied',
            origin,
          });
        }
      }
    },
    askForCapture(page, { url, isMainFrame }, permission, mediaTypes) {
      return new Promise((resolve) => {
        if (!request) resolve(true);
        else {
          request(page as unknown as WebContents, permission, resolve, {
            isMainFrame,
            requestingUrl: url,
            mediaTypes: [...mediaTypes],
          });
        }
      });
    },
  };
}
