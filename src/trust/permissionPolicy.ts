import type { Session } from 'electron';

import { isTrustedAppUrl } from './appOrigin.ts';

type Permission = Parameters<NonNullable<Parameters<Session['setPermissionRequestHandler']>[0]>>[1];

/** What the web app uses. Any other permission that a page requests is denied. */
const APP_PERMISSIONS = [
  'media',
  'display-capture',
  'clipboard-sanitized-write',
] as const satisfies readonly Permission[];

export type AppPermission = (typeof APP_PERMISSIONS)[number];

/** `externalURL` is the link that would be passed to another program. */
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
  return APP_PERMISSIONS.some((each) => each === permission);
}

/** Call this before the first window opens, because without a policy the shell grants everything. */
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
