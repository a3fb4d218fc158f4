import type { AsrWindowInput, GeneratePart } from './types.ts';

/**
 * Returns a window as the model gets it: the audio, the screen frame if there is one, then the blocks
 * of text.
 */
export function windowParts(
  window: Pick<AsrWindowInput, 'audioWavBase64' | 'frameJpegBase64'>,
  blocks: readonly (string | null)[],
): GeneratePart[] {
  const { audioWavBase64, frameJpegBase64 } = window;
  return [
    { inlineData: { mimeType: 'audio/wav', data: audioWavBase64 } },
    ...(frameJpegBase64 ? [{ inlineData: { mimeType: 'image/jpeg', data: frameJpegBase64 } }] : []),
    { text: blocks.filter((block) => block !== null).join('\n\n') },
  ];
}
