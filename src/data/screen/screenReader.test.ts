import { expect, test } from 'vitest';

import type { ShellCaptureSource, ShellScreen } from '../../shell/types.ts';
import { NO_SCREEN } from './noScreen.ts';
import { createScreenReader } from './screenReader.ts';

const source = (id: string, width = 800, height = 600): ShellCaptureSource => {
  const thumbnail = {
    isEmpty: () => width === 0,
    getSize: () => ({ width, height }),
    resize: () => thumbnail,
    toJPEG: () => Buffer.from(id),
    toDataURL: () => `data:image/png;${id}`,
  };
  return { id, name: `name of ${id}`, thumbnail: thumbnail as never };
};

function readerOver(sources: ShellCaptureSource[]) {
  const asked: string[] = [];
  const reads = { now: 0, most: 0 };
  const screen: ShellScreen = {
    async getSources({ types, thumbnailSize }) {
      asked.push(`${types.join('+')} ${thumbnailSize.width}`);
      reads.most = Math.max(reads.most, ++reads.now);
      await new Promise((resolve) => setImmediate(resolve));
      reads.now -= 1;
      return sources.filter(({ id }) => types.some((type) => id.startsWith(type)));
    },
    getAllDisplays: () => [
      { size: { width: 1512, height: 982 }, scaleFactor: 2, workArea: {} as never },
    ],
    getPrimaryDisplay: () => screen.getAllDisplays()[0]!,
  };
  const reader = createScreenReader(screen);
  const frameOf = async (id?: string) => {
    const frame = await reader.captureFrame(id);
    return frame && Buffer.from(frame.base64, 'base64').toString();
  };
  return { reader, frameOf, asked, reads };
}

const TWO_SCREENS = [
  source('window:1'),
  source('window:2'),
  source('screen:1'),
  source('screen:2'),
];

test.each<[string, ShellCaptureSource[], string | undefined, string | null, string[]]>([
  ['the chosen window', TWO_SCREENS, 'window:2', 'window:2', ['window']],
  ['the first screen without a choice', TWO_SCREENS, undefined, 'screen:1', ['screen']],
  ['nothing when the chosen window has gone', TWO_SCREENS, 'window:9', null, ['window']],
  [
    'nothing when the chosen window is minimised',
    [source('window:1', 800, 20), source('screen:1')],
    'window:1',
    null,
    ['window'],
  ],
  ['nothing of a meeting in a room', TWO_SCREENS, NO_SCREEN, null, []],
  [
    'a window where no screen is listed',
    [source('window:1')],
    undefined,
    'window:1',
    ['screen', 'window'],
  ],
  ['nothing if every source is too small', [source('screen:1', 0, 0)], undefined, null, ['screen']],
  ['nothing if there are no sources', [], undefined, null, ['screen', 'window']],
])(
  'a frame shows %s, and only the necessary sources are drawn',
  async (_name, sources, id, seen, kinds) => {
    const { frameOf, asked } = readerOver(sources);
    expect(await frameOf(id)).toBe(seen);
    expect(asked).toEqual(kinds.map((kind) => `${kind} 3024`));
  },
);

test('lists previews, and returns what the page requests, or null', async () => {
  const { reader, asked } = readerOver(TWO_SCREENS);
  expect((await reader.listSources())[0]).toEqual({
    id: 'window:1',
    name: 'name of window:1',
    thumbnail: 'data:image/png;window:1',
  });
  expect(asked).toEqual(['screen+window 150']);
  const jpeg = (id: string) => `data:image/jpeg;base64,${Buffer.from(id).toString('base64')}`;
  expect(await reader.captureScreenshot('window:2')).toBe(jpeg('window:2'));
  expect(await reader.captureScreenshot('window:9')).toBeNull();
  expect(await reader.captureCurrentScreen()).toBe(jpeg('screen:1'));
});

test('runs reads one after the other, even after one has failed', async () => {
  const { reader, frameOf, reads } = readerOver([source('screen:1')]);
  await Promise.all([frameOf(), reader.captureCurrentScreen(), frameOf('screen:1')]);
  expect(reads.most).toBe(1);

  let failures = 1;
  const screen = {
    getSources: async () => {
      if (failures-- > 0) throw new Error('denied');
      return [source('screen:1')];
    },
    getAllDisplays: () => [],
  };
  const failing = createScreenReader(screen as never);
  await expect(failing.captureFrame(undefined)).rejects.toThrow('denied');
  expect(await failing.captureFrame(undefined)).not.toBeNull();
});
