/** The address of a route of the back end, which answers on the web app's own origin. */
export function backEndUrl(webAppUrl: string, route: `/api/${string}`): string {
  return `${webAppUrl.replace(/\/$/, '')}${route}`;
}
