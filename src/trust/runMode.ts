/** "development", "test", or anything else for a normal run. A packaged build ignores it. */
export const RUN_MODE_VARIABLE = 'KELVO_RUN_MODE';
