/*
 * Checks that single JPEG pictures become a video that Chromium plays to the end, although the
 * callback that stores the pieces sometimes rejects. The module is bundled in memory and run in a
 * test window, where a second script draws, encodes and plays. Only a string with the size and one
 * pixel comes back.
 */
import { build } from 'esbuild';
import { expect, test } from 'vitest';

import { testInPage } from '../src/shell/chromium/testInPage.ts';
import { openTestShell } from '../src/shell/chromium/testShell.ts';

test('a video of the screen plays to its end, even if some pictures may not be stored', async () => {
  // The bundle is evaluated as a plain script, so its exports must land in a variable, here
  // `module`.
  const { outputFiles } = await build({
    entryPoints: ['web/page/capture/screenVideo.ts'],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'module',
  });
  const desk = await openTestShell();
  try {
    const { webContents } = await desk.open('/');
    const { evaluate } = testInPage(webContents);
    await evaluate(
      `${outputFiles[0]?.text}; window.createScreenVideo = module.createScreenVideo; 0`,
    );
    // Pictures 2, 5 and 6 may be stored. The very first is refused, and so are both lime ones, so
    // the pieces have gaps at the start and in the middle.
    const lastColour = await evaluate(`(async () => {
      const pieces = [];
      let isAllowed = false;
      const video = createScreenVideo(async (piece) => {
        if (!isAllowed) throw new Error('not allowed');
        pieces.push(piece);
      });
      const canvas = new OffscreenCanvas(320, 200);
      const pen = canvas.getContext('2d');
      const pictures = [['red', false], ['red', true], ['lime', false], ['lime', false], ['blue', true], ['blue', true]];
      for (const [index, [colour, mayBeStored]] of pictures.entries()) {
        pen.fillStyle = colour;
        pen.fillRect(0, 0, 320, 200);
        const jpeg = await canvas.convertToBlob({ type: 'image/jpeg' });
        const text = String.fromCharCode(...new Uint8Array(await jpeg.arrayBuffer()));
        isAllowed = mayBeStored;
        await video.add(btoa(text), index * 100).catch(() => undefined);
      }
      video.close();
      const player = document.createElement('video');
      player.muted = true;
      player.src = URL.createObjectURL(new Blob(pieces));
      await player.play();
      await new Promise((resolve) => player.addEventListener('ended', resolve));
      pen.drawImage(player, 0, 0);
      return [player.videoWidth, player.videoHeight, ...pen.getImageData(160, 100, 1, 1).data].join();
    })()`);
    expect(lastColour).toMatch(/^320,200,/);
    // After the size come red, green, blue and alpha. JPEG and video coding shift colours
    // slightly, hence limits instead of exactly 0, 0, 255.
    const [red = 0, green = 0, blue = 0] = String(lastColour).split(',').slice(2).map(Number);
    expect([red < 30, green < 30, blue > 225]).toEqual([true, true, true]);
  } finally {
    await desk.close();
  }
});
