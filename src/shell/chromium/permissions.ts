import type { Protocol as Devtools } from 'devtools-protocol';
import type { Session, WebContents } from 'electron';

import type { AppPermission } from '../../trust/permissionPolicy.ts';
import type { ShellPage, ShellSession } from '../types.ts';
import type { CapturePermission, MediaType } from './pageMessages.ts';
import type { PausedRequest, ProtocolSession } from './protocol.ts';

type RequestHandler = Parameters<Session['setPermissionRequestHandler']>[0];
type CheckHandler = Parameters<Session['setPermissionCheckHandler']>[0];

/** Uses the program's handlers to decide what the pages of one session may use. */
export interface Permissions extends Pick<
  ShellSession,
  'setPermissionRequestHandler' | 'setPermissionCheckHandler'
> {
  /** Tells the browser what the page at this address may use, before it gets there. */
  prepare(browser: ProtocolSession, url: string): void;
  /** Passes an answer on to the page, with what its document may do and pass on to its frames. */
  passAnswer(browser: ProtocolSession, answer: PausedRequest): void;
  /** Returns whether the page may capture now. */
  askForCapture(
    page: ShellPage,
    frame: { readonly url: string; readonly isMainFrame: boolean },
    permission: CapturePermission,
    mediaTypes: readonly MediaType[],
  ): Promise<boolean>;
}

/**
 * What a handler can grant, by the handler's name for it. The browser has one name for the permission
 * and another for the document feature. Anything not listed here is denied.
 */
const GRANTABLE = {
  media: { permissions: ['audioCapture', 'videoCapture'], features: ['microphone', 'camera'] },
  'display-capture': { permissions: ['displayCapture'], features: ['display-capture'] },
  'clipboard-sanitized-write': {
    permissions: ['clipboardSanitizedWrite'],
    features: ['clipboard-write'],
  },
} as const satisfies Record<
  AppPermission,
  { permissions: Devtools.Browser.PermissionType[]; features: string[] }
>;

/** Features that a page gets without a permission, or that the user is asked about. */
const NEVER_GRANTED = ['fullscreen', 'hid', 'serial', 'storage-access', 'usb'];

export function createPermissions(): Permissions {
  let request: RequestHandler = null;
  let check: CheckHandler = null;

  function grantedTo(url: string) {
    const names = Object.keys(GRANTABLE) as (keyof typeof GRANTABLE)[];
    const details = { isMainFrame: true, requestingUrl: url };
    return names
      .filter((name) => check?.(null, name, originOf(url), details))
      .map((name) => GRANTABLE[name]);
  }

  /** Returns a document's `Permissions-Policy`. */
  function policyFor(url: string): string {
    // Otherwise a page could pass its permissions on to a frame from any other site.
    const own = grantedTo(url).flatMap(({ features }) => features.map((name) => `${name}=(self)`));
    return [...own, ...NEVER_GRANTED.map((name) => `${name}=()`)].join(', ');
  }

  return {
    setPermissionRequestHandler: (handler) => (request = handler),
    setPermissionCheckHandler: (handler) => (check = handler),
    prepare(browser, url) {
      const origin = originOf(url);
      if (!check || origin === 'null') return;
      // This denies the site everything else.
      browser.post('Browser.grantPermissions', {
        origin,
        permissions: grantedTo(url).flatMap(({ permissions }) => permissions),
      });
    },
    passAnswer(browser, { requestId, request: { url }, responseStatusCode, responseHeaders = [] }) {
      if (!check || responseStatusCode === undefined) {
        browser.post('Fetch.continueRequest', { requestId });
        return;
      }
      browser.post('Fetch.continueResponse', {
        requestId,
        responseCode: responseStatusCode,
        responseHeaders: [
          ...responseHeaders,
          { name: 'Permissions-Policy', value: policyFor(url) },
        ],
      });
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

function originOf(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : 'null';
}
