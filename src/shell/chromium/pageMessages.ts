/** What a page sends to the program. */
export type PageMessage =
  | readonly ['invoke', id: number, channel: string, args: unknown[]]
  | readonly ['send', channel: string, args: unknown[]]
  | readonly ['capture', id: number, permission: CapturePermission, mediaTypes: MediaType[]]
  | readonly ['open', url: string]
  /** The window has come to the front. */
  | readonly ['focus'];

/** What the program sends to a page. */
export type ProgramMessage =
  | readonly ['reply', id: number, value: unknown]
  | readonly ['failure', id: number, error: string]
  | readonly ['push', channel: string, args: unknown[]]
  /** Whether the page should object to being reloaded, left or closed. */
  | readonly ['hold', isHeld: boolean];

export type CapturePermission = 'media' | 'display-capture';
export type MediaType = 'audio' | 'video';

export interface CaptureAnswer {
  readonly isGranted: boolean;
  /** Whether a capture of a screen or tab should include its audio. */
  readonly withSystemAudio: boolean;
  /** Whether anybody can choose what is captured. If not, the page gets itself. */
  readonly isAttended: boolean;
}

/** What the bridge's world does for the page's own world, hidden from the page's scripts. */
export interface PageServices {
  askForCapture(permission: CapturePermission, mediaTypes: MediaType[]): Promise<CaptureAnswer>;
  /** Opens a new window if the program allows it. */
  openWindow(url: string): void;
}
