/** The isolated world that the program reads pages in; a page can't patch what is used there. */
export const GUARD_WORLD = 'kelvo-guard';
