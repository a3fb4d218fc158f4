/** A navigation or redirect that can still be cancelled. */
export interface PendingNavigation {
  readonly url?: string;
  readonly isMainFrame?: boolean;
  preventDefault(): void;
}

/** The page contents on which the guard is installed. */
interface NavigatingPage {
  on(
    event: 'will-navigate' | 'will-redirect',
    listener: (navigation: PendingNavigation) => void,
  ): unknown;
}

export interface NavigationGuardOptions {
  isAllowed(url: string): boolean;
  /** Opens the link in the user's own browser or mail program. */
  openExternal(url: string): Promise<void>;
}

type NavigationDecision = 'allow' | 'external' | 'deny';

const EXTERNAL_SCHEMES = ['http:', 'https:', 'mailto:'];

export function decideNavigation(
  url: string,
  isAllowed: (url: string) => boolean,
): NavigationDecision {
  if (isAllowed(url)) return 'allow';
  return EXTERNAL_SCHEMES.includes(schemeOf(url)) ? 'external' : 'deny';
}

/** Keeps the window on the pages that it is meant for. Other links open in the user's browser. */
export function installNavigationGuard(
  page: NavigatingPage,
  { isAllowed, openExternal }: NavigationGuardOptions,
): void {
  function guard(kind: 'navigation' | 'redirect', navigation: PendingNavigation): void {
    const url = navigation.url ?? '';
    const decision = decideNavigation(url, isAllowed);
    if (decision === 'allow') return;
    navigation.preventDefault();
    if (decision === 'external') openExternal(url).catch(() => undefined);
    else console.warn(`[nav-guard] blocked ${kind} to a ${schemeOf(url)} URL`);
  }
  page.on('will-navigate', (navigation) => guard('navigation', navigation));
  page.on('will-redirect', (navigation) => {
    // A subframe never gets the bridge, so it doesn't matter where it navigates.
    if (navigation.isMainFrame !== false) guard('redirect', navigation);
  });
}

function schemeOf(url: string): string {
  return URL.canParse(url) ? new URL(url).protocol : 'unparseable';
}
