/**
 * The id of the source if a meeting shows nothing on the screen, as in a room. No source has this id,
 * so there is nothing to see.
 */
export const NO_SCREEN = 'none';
