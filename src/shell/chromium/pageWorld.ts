import type { CapturePermission, MediaType, PageServices } from './pageMessages.ts';
import type { createWorldLink } from './worldLink.ts';

// These functions run in the page's own world and are sent there as text, so they can't use anything
// outside themselves.

/** Everything that the bridge's world can do here. */
export interface PageWorld {
  /** Publishes an exposed object under a global name. */
  publish(name: string, object: unknown): void;
  install(services: PageServices): void;
}

export function setUpPageWorld(
  linkWorlds: typeof createWorldLink,
  names: { readonly own: string; readonly other: string },
  guard: typeof guardCapture,
  route: typeof routeNewWindows,
): void {
  const freeze = (value: unknown): unknown => {
    if (typeof value === 'object' && value !== null && !ArrayBuffer.isView(value)) {
      Object.values(value).forEach(freeze);
    }
    return ArrayBuffer.isView(value) ? value : Object.freeze(value);
  };
  const world: PageWorld = {
    publish(name, object) {
      Object.defineProperty(globalThis, name, { value: freeze(object), enumerable: true });
    },
    install(services) {
      guard(services);
      route(services);
    },
  };
  linkWorlds(names, (task: keyof PageWorld, ...args: never[]) =>
    (world[task] as (...args: never[]) => void)(...args),
  );
}

/** Has the program decide about each capture, and adds the system's audio if requested. */
export function guardCapture(services: PageServices): void {
  // Pages at an insecure address have no devices.
  if (typeof MediaDevices !== 'function') return;
  const { getUserMedia, getDisplayMedia } = MediaDevices.prototype;

  /** The older way to name a screen or window, still used by pages written for Electron. */
  interface DesktopSource {
    readonly mandatory?: {
      readonly chromeMediaSource?: string;
      readonly maxWidth?: number;
      readonly maxHeight?: number;
      readonly maxFrameRate?: number;
    };
  }
  const desktopLimits = (requested: unknown) => {
    const limits = (requested as DesktopSource | undefined)?.mandatory;
    return limits?.chromeMediaSource === 'desktop' ? limits : undefined;
  };

  async function ask(permission: CapturePermission, mediaTypes: MediaType[]) {
    const answer = await services.askForCapture(permission, mediaTypes);
    if (!answer.isGranted) throw new DOMException('Permission denied', 'NotAllowedError');
    return answer;
  }

  async function captureDisplay(devices: MediaDevices, options: DisplayMediaStreamOptions) {
    const { withSystemAudio, isAttended } = await ask('display-capture', ['audio', 'video']);
    const added = {
      ...(withSystemAudio && { audio: options.audio || true, systemAudio: 'include' }),
      ...(!isAttended && { preferCurrentTab: true }),
    };
    return getDisplayMedia.call(devices, { ...options, ...added });
  }

  MediaDevices.prototype.getDisplayMedia = function (options = {}) {
    return captureDisplay(this, options);
  };
  MediaDevices.prototype.getUserMedia = async function (constraints = {}) {
    const { audio, video } = constraints;
    const limits = desktopLimits(video);
    if (limits || desktopLimits(audio)) {
      const { maxWidth, maxHeight, maxFrameRate } = limits ?? {};
      return captureDisplay(this, {
        audio: Boolean(audio),
        video: {
          ...(maxWidth && { width: { max: maxWidth } }),
          ...(maxHeight && { height: { max: maxHeight } }),
          ...(maxFrameRate && { frameRate: { max: maxFrameRate } }),
        },
      });
    }
    await ask('media', [
      ...(audio ? ['audio' as const] : []),
      ...(video ? ['video' as const] : []),
    ]);
    return getUserMedia.call(this, constraints);
  };
}

/**
 * Has the program decide about links to other sites before the browser opens a window for them, and
 * opens the page's own new windows without tabs and an address bar.
 */
export function routeNewWindows(services: PageServices): void {
  const nativeOpen = globalThis.open.bind(globalThis);
  const isElsewhere = (url: string) => {
    const { origin, protocol } = new URL(url, document.baseURI);
    return origin !== location.origin || protocol === 'blob:';
  };

  globalThis.open = (url = '', target = '_blank', features = '') => {
    const address = String(url) || 'about:blank';
    if (target === '_blank' && isElsewhere(address)) {
      services.openWindow(new URL(address, document.baseURI).href);
      return null;
    }
    return nativeOpen(url, target, features || 'popup');
  };

  const MIDDLE_BUTTON = 1;
  const routeClick = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    const wantsWindow =
      link?.target === '_blank' ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      event.button === MIDDLE_BUTTON;
    if (event.defaultPrevented || event.button > MIDDLE_BUTTON || !link?.href || !wantsWindow)
      return;
    event.preventDefault();
    const hasOpener = link.relList.contains('opener');
    globalThis.open(link.href, '_blank', hasOpener ? 'popup' : 'popup,noopener');
  };
  // The page's own handlers run first, and may already have handled the click.
  addEventListener('click', routeClick);
  addEventListener('auxclick', routeClick);
}
