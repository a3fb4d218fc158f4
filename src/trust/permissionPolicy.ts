import type { Session } from 'electron';

import { isTrustedAppUrl } from './appOrigin.ts';

/** What the web app uses. Anything else that a page asks for is denied. */
const APP_PERMISSIONS: readonly string[] = [
  'media',
  'display-capture',
  'clipboard-sanitized-write',
];

/** `externalURL` is the link that would be handed to another program. */
export function decidePermission(
  permission: string,
  requestingUrl: string,
  appOrigin: string,
  details: { readonly externalURL?: string | undefined } = {},
): boolean {
  if (!isTrustedAppUrl(requestingUrl, appOrigin)) return false;
  if (permission === 'openExternal') {
    const link = details.externalURL ?? '';
    return URL.canParse(link) && new URL(link).protocol === 'mailto:';
  }
  return APP_PERMISSIONS.includes(permission);
}

/** Without a policy the shell grants everything, so this comes before the first window. */
export function installPermissionPolicy(
  session: Pick<Session, 'setPermissionRequestHandler' | 'setPermissionCheckHandler'>,
  readAppOrigin: () => string,
): void {
  session.setPermissionRequestHandler((page, permission, answer, details) => {
    const url = details.requestingUrl || page?.getURL() || '';
    const externalURL = 'externalURL' in details ? details.externalURL : undefined;
    const isGranted = decidePermission(permission, url, readAppOrigin(), { externalURL });
    if (!isGranted) console.warn(`[permissions] denied '${permission}'`);
    answer(isGranted);
  });
  session.setPermissionCheckHandler((_page, permission, requestingOrigin, details) =>
    decidePermission(permission, requestingOrigin || details.requestingUrl || '', readAppOrigin()),
  );
}
