/** The global names under which the objects are lent, as the pages look for them. */
export const BRIDGE_NAME = 'kelvoDesktop';
export const CODING_PAGE_BRIDGE_NAME = 'codingAgentPage';

/** The bridge's member that is always true and tells the page where it runs. */
export const DESKTOP_FLAG = 'isDesktop';

/** Where the local coding page lies below the program's folder. */
export const CODING_PAGE_PATH = '/agent/codingAgent/page/index.html';
