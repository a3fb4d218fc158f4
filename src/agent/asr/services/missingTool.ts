/**
 * What transcribes on this machine isn't there. The log gives the message, which says what to set and
 * nothing of a meeting.
 */
export class MissingTool extends Error {}
