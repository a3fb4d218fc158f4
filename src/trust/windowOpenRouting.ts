import { originOf } from './appOrigin.ts';

type WindowOpenRoute = 'in-app' | 'external' | 'deny';

/** Decides where a new window requested by the page opens: in the app, in the browser or nowhere. */
export function routeWindowOpen(url: string, appOrigin: string): WindowOpenRoute {
  if (!URL.canParse(url)) return 'deny';
  const { protocol, origin } = new URL(url);
  if (protocol === 'mailto:') return 'external';
  if (protocol !== 'http:' && protocol !== 'https:') return 'deny';
  return origin === originOf(appOrigin) ? 'in-app' : 'external';
}
