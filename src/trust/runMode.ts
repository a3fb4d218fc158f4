/** "development", "test" or anything else for an ordinary run; ignored by a packaged build. */
export const RUN_MODE_VARIABLE = 'KELVO_RUN_MODE';
