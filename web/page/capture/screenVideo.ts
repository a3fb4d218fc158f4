import { webmHeader, webmPicture } from './webm.ts';

const CODEC = 'vp09.00.50.08';
/** Enough to read names and text. A screen that doesn't change takes far less. */
const BITS_PER_PICTURE = 400_000;

/** Turns single pictures of the screen into a WebM video. */
interface ScreenVideo {
  /**
   * Sends the next piece. If it is refused, the video continues without it. `atMs` is relative to the
   * start of the video. A picture that arrives while the last one is still being sent is left out.
   */
  add(jpegBase64: string, atMs: number): Promise<void>;
  close(): void;
}

export function createScreenVideo(send: (piece: Uint8Array) => Promise<unknown>): ScreenVideo {
  /** Every picture is drawn in the size of the first one. */
  let canvas: OffscreenCanvas | undefined;
  let encoder: VideoEncoder | undefined;
  let encoded: EncodedVideoChunk | undefined;
  let hasHeader = false;
  /** Whether the latest picture has arrived, so that the next one may build on it. */
  let hasArrived = false;
  let isBusy = false;

  const openEncoder = ({ width, height }: OffscreenCanvas): VideoEncoder => {
    const opened = new VideoEncoder({
      output: (chunk) => (encoded = chunk),
      error: () => (encoder = undefined),
    });
    opened.configure({
      codec: CODEC,
      width,
      height,
      framerate: 1,
      bitrate: BITS_PER_PICTURE,
      latencyMode: 'realtime',
    });
    return opened;
  };

  const encode = async (jpegBase64: string, atMs: number): Promise<void> => {
    const jpeg = Uint8Array.from(atob(jpegBase64), (byte) => byte.charCodeAt(0));
    const picture = await createImageBitmap(new Blob([jpeg]));
    canvas ??= new OffscreenCanvas(picture.width, picture.height);
    drawWhole(picture, canvas);
    picture.close();

    encoder ??= openEncoder(canvas);
    encoded = undefined;
    const frame = new VideoFrame(canvas, { timestamp: atMs * 1000 });
    encoder.encode(frame, { keyFrame: !hasArrived });
    frame.close();
    hasArrived = false;
    await encoder.flush();
    if (!encoded) return;
    if (!hasHeader) await send(webmHeader(canvas.width, canvas.height));
    hasHeader = true;
    await send(webmPicture(encoded, atMs));
    hasArrived = true;
  };

  return {
    async add(jpegBase64, atMs) {
      if (isBusy) return;
      isBusy = true;
      await encode(jpegBase64, atMs).finally(() => (isBusy = false));
    },
    close: () => encoder?.close(),
  };
}

/** Fits the picture into the canvas, since another window may be shared later. */
function drawWhole(picture: ImageBitmap, canvas: OffscreenCanvas): void {
  const scale = Math.min(canvas.width / picture.width, canvas.height / picture.height);
  const width = picture.width * scale;
  const height = picture.height * scale;
  const pen = canvas.getContext('2d');
  pen?.clearRect(0, 0, canvas.width, canvas.height);
  pen?.drawImage(picture, (canvas.width - width) / 2, (canvas.height - height) / 2, width, height);
}
