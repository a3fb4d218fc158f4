/**
 * Something needed to transcribe on this machine is missing. The message is logged: it says what to
 * set, and nothing about a meeting.
 */
export class MissingTool extends Error {}
