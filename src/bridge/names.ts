/** The global names of the exposed objects, which the pages use. */
export const BRIDGE_NAME = 'kelvoDesktop';
export const CODING_PAGE_BRIDGE_NAME = 'codingAgentPage';

/** This member of the bridge is always true. It tells the page that it is running in the program. */
export const DESKTOP_FLAG = 'isDesktop';

/** The path of the local coding page below the program's folder. */
export const CODING_PAGE_PATH = '/agent/codingAgent/page/index.html';
