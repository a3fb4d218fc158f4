import { NO_SCREEN } from '../../../src/data/screen/noScreen.ts';
import { TOMAS } from '../../../standins/services/people.ts';
import { call, type DesktopBridge, NotAvailable } from '../bridge.ts';
import { FAR_END, MICROPHONE } from './format.ts';
import { drawSampleGallery } from './sampleGallery.ts';
import { toBase64 } from './wav.ts';
import { withinMoment } from './withinMoment.ts';

/** Where a meeting's audio and pictures come from. */
export interface MeetingSource {
  /** The engineer's microphone picks up everybody, and there is no far end. */
  readonly isRoom?: boolean;
  /** Connects the far end to the mixer's first input, and the engineer's microphone to its second. */
  connect(context: AudioContext, mixer: ChannelMergerNode): void;
  /** The only part of the screen that the program may see itself. Undefined for all of it. */
  readonly screenId: string | undefined;
  /** Returns what the engineer shows Kelvo of the meeting as a JPEG in base64, or undefined. */
  frame(): Promise<string | undefined>;
  /** Called when the meeting's audio has ended without a stop. */
  onEnded?: () => void;
  /** Lets the engineer share the meeting again after that. */
  shareAgain?(): Promise<void>;
  /** Called when there is no microphone or it is lost, and when another one replaces it. */
  onMicrophone?: (isHeard: boolean) => void;
  stop(): void;
}

/** The longest side of a frame that is sent. */
const MAX_FRAME_EDGE = 2048;

/**
 * Uses the microphone, and the audio of the tab or screen that the engineer chooses to share. Only the
 * given window can be seen, or without one everything that is shared.
 */
export function openSharedMeeting(
  bridge: DesktopBridge,
  windowId: string | undefined,
): Promise<MeetingSource> {
  return openLive(windowId, {
    open: () => shareWithAudio(bridge),
    frameOf: windowId === undefined ? frameOf : () => () => frameOfWindow(bridge, windowId),
  });
}

/** Uses only the microphone, for a meeting in a room. */
export function openRoom(): Promise<MeetingSource> {
  return openLive(NO_SCREEN);
}

type ReadFrame = MeetingSource['frame'];

interface Share {
  open(): Promise<MediaStream>;
  frameOf(shared: MediaStream): ReadFrame;
}

/** Listens to the microphone and to what is shared. Both can end before the meeting does. */
async function openLive(screenId: string | undefined, share?: Share): Promise<MeetingSource> {
  const streams: MediaStream[] = [];
  let readFrame: ReadFrame = () => Promise.resolve(undefined);
  let isStopped = false;
  /** Nothing is heard before the source is connected. */
  let hear = (_input: number): void => undefined;
  const release = (stream: MediaStream | undefined): void =>
    stream?.getTracks().forEach((track) => track.stop());
  const replace = (input: number, stream: MediaStream): void => {
    release(streams[input]);
    streams[input] = stream;
    if (isStopped) release(stream);
    else hear(input);
  };

  const replaceMicrophone = async (): Promise<void> => {
    if (isStopped) return;
    const isHeard = await openMicrophone().then(
      (stream) => {
        replace(MICROPHONE, stream);
        return true;
      },
      () => false,
    );
    if (!isHeard) awaitMicrophone();
    source.onMicrophone?.(isHeard);
  };
  const awaitMicrophone = (): void =>
    navigator.mediaDevices.addEventListener('devicechange', () => void replaceMicrophone(), {
      once: true,
    });

  const source: MeetingSource = {
    isRoom: !share,
    screenId,
    connect(context, mixer) {
      hear = (input) => {
        const [track] = streams[input]?.getAudioTracks() ?? [];
        if (!track) return;
        context.createMediaStreamSource(new MediaStream([track])).connect(mixer, 0, input);
        track.addEventListener('ended', () => {
          if (input === FAR_END) source.onEnded?.();
          else void replaceMicrophone();
        });
      };
      hear(FAR_END);
      hear(MICROPHONE);
      if (!streams[MICROPHONE]) source.onMicrophone?.(false);
    },
    frame: () => readFrame(),
    stop() {
      isStopped = true;
      streams.forEach(release);
    },
  };

  try {
    replace(MICROPHONE, await openMicrophone());
  } catch (error) {
    const { cause } = error as Error;
    const isMissing = cause instanceof DOMException && cause.name === 'NotFoundError';
    // Without a microphone, the engineer can still listen to the others.
    if (!share || !isMissing) throw error;
    awaitMicrophone();
  }
  if (!share) return source;
  source.shareAgain = async () => {
    const shared = await share.open();
    replace(FAR_END, shared);
    readFrame = share.frameOf(shared);
  };
  try {
    await source.shareAgain();
  } catch (error) {
    source.stop();
    throw error;
  }
  return source;
}

async function openMicrophone(): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia({
      audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: false },
    });
  } catch (error) {
    throw new Error(whyUnheard(error), { cause: error });
  }
}

function whyUnheard(error: unknown): string {
  switch (error instanceof DOMException ? error.name : '') {
    case 'NotFoundError':
      return 'Kelvo can’t find a microphone. Plug one in and try again.';
    case 'NotAllowedError':
      return 'Kelvo isn’t allowed to use your microphone. Allow it in your system settings and try again.';
    default:
      return 'Kelvo can’t use your microphone. Another program may be using it. Close that one and try again.';
  }
}

/** The program adds the system's audio to what is shared, if the system allows that. */
async function shareWithAudio(bridge: DesktopBridge): Promise<MediaStream> {
  const ignoreAbsent = (error: unknown): void => {
    if (!(error instanceof NotAvailable)) throw error;
  };
  await call(bridge.enableLoopbackAudio()).catch(ignoreAbsent);
  let shared: MediaStream;
  try {
    // An occasional frame is enough for a long meeting. Only a whole screen has audio on every system.
    shared = await navigator.mediaDevices.getDisplayMedia({
      video: { displaySurface: 'monitor', frameRate: { max: 2 } },
      audio: true,
    });
  } catch (error) {
    throw new Error(
      'Nothing was shared, so Kelvo couldn’t hear the others. Start again and choose what to share.',
      {
        cause: error,
      },
    );
  } finally {
    await call(bridge.disableLoopbackAudio()).catch(ignoreAbsent);
  }
  if (shared.getAudioTracks().length > 0) return shared;
  shared.getTracks().forEach((track) => track.stop());
  throw new Error('The sound wasn’t shared. Start again and turn it on.');
}

function frameOf(shared: MediaStream): ReadFrame {
  const [track] = shared.getVideoTracks();
  if (!track) return () => Promise.resolve(undefined);
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = new MediaStream([track]);
  const playing = withinMoment(video.play());
  return async () => {
    await playing;
    if (track.readyState !== 'live' || video.videoWidth === 0) return undefined;
    const scale = Math.min(1, MAX_FRAME_EDGE / Math.max(video.videoWidth, video.videoHeight));
    const canvas = new OffscreenCanvas(
      Math.round(video.videoWidth * scale),
      Math.round(video.videoHeight * scale),
    );
    canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
    return jpegOf(canvas);
  };
}

/** Returns undefined if the window is closed. */
async function frameOfWindow(bridge: DesktopBridge, id: string): Promise<string | undefined> {
  const dataUrl = await call(bridge.captureScreenshot(id));
  return dataUrl?.split(',')[1] || undefined;
}

async function jpegOf(canvas: OffscreenCanvas): Promise<string> {
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 });
  return toBase64(new Uint8Array(await jpeg.arrayBuffer()));
}

/** A recorded two-channel meeting, heard as it plays. */
export async function openSampleMeeting(url: string, engineerName: string): Promise<MeetingSource> {
  const reply = await fetch(url);
  if (!reply.ok) throw new Error('The sample meeting is missing.');
  const file = await reply.arrayBuffer();
  let player: AudioBufferSourceNode | undefined;
  let secondsPlayed = (): number => 0;
  const source: MeetingSource = {
    screenId: NO_SCREEN,
    connect(context, mixer) {
      void context.decodeAudioData(file).then((recording) => {
        const splitter = context.createChannelSplitter(2);
        player = new AudioBufferSourceNode(context, { buffer: recording });
        player.connect(splitter);
        splitter.connect(mixer, 0, FAR_END);
        splitter.connect(mixer, 1, engineerName === TOMAS.name ? FAR_END : MICROPHONE);
        player.connect(context.destination);
        player.addEventListener('ended', () => source.onEnded?.());
        player.start();
        const startedAt = context.currentTime;
        secondsPlayed = () => context.currentTime - startedAt;
      });
    },
    frame: () => jpegOf(drawSampleGallery(secondsPlayed(), engineerName)),
    stop: () => player?.stop(),
  };
  return source;
}
