/** Returns the address of a back-end route. The back end has the same origin as the web app. */
export function backEndUrl(webAppUrl: string, route: `/api/${string}`): string {
  return `${webAppUrl.replace(/\/$/, '')}${route}`;
}
