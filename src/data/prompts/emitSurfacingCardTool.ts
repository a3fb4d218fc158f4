/** Short name of the tool through which a gather delivers its card. */
export const EMIT_SURFACING_CARD_TOOL = 'emit_surfacing_card';
