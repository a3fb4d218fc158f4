/** The isolated world in which the program reads pages. A page can't tamper with what is used there. */
export const GUARD_WORLD = 'kelvo-guard';
