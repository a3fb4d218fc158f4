/*
 * Holds a sample design file as plain data: pages with frames, drawings of some frames, and
 * comments, both open and resolved. The drawings are put together from two small SVG helpers and
 * contain no outer `svg` element, so whoever renders them has to add it. `framesOf` drops the
 * division into pages for callers that need just the frames.
 */
import { CALLUM, daysAgo, HENRIK } from './people.ts';

/**
 * The sample covers both gaps: `1:30` has children but no image, and `2:5` has an image but no
 * children.
 */
interface Frame {
  readonly id: string;
  readonly name: string;
  readonly children?: readonly { readonly id: string; readonly name: string }[];
  /** The inside of the image as SVG, 640 by 400. Without it, the frame can't be rendered. */
  readonly image?: string;
}

/**
 * `y` is the line on which the letters stand, not their top. The words go into the markup as they
 * are, so they can't contain `<` or `&`.
 */
const text = (x: number, y: number, size: number, words: string, color = '#1d2733') =>
  `<text x="${x}" y="${y}" font-family="sans-serif" font-size="${size}" fill="${color}">${words}</text>`;
/**
 * Here `y` is the top edge. The box at 76 with a height of 64 ends at 140, so the texts at 104 and
 * 126 lie within it. With x = 32 and a width of 576, it leaves 32 free on the right of the 640.
 */
const box = (x: number, y: number, width: number, height: number, color: string) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="8" fill="${color}"/>`;

/** The only design file: what the people at the order desk see. */
export const SAMPLE_DESIGN_FILE = {
  key: 'kelvoSampleOrderDesk',
  name: 'Order desk',
  pages: [
    {
      id: '0:1',
      name: 'Orders',
      frames: [
        {
          id: '1:14',
          name: 'Order details, sent twice',
          children: [
            { id: '1:15', name: 'Warning banner' },
            { id: '1:16', name: 'Attempts table' },
          ],
          image: [
            text(32, 52, 22, 'Order 20418'),
            box(32, 76, 576, 64, '#fff1d6'),
            text(52, 104, 15, 'This order reached the warehouse twice.'),
            text(52, 126, 13, 'The second attempt was ignored. Nothing to do.', '#6b5a33'),
            text(32, 184, 15, 'Attempts'),
            box(32, 200, 576, 40, '#eef2f6'),
            text(52, 225, 13, '1   22:41:07   no answer after 30 s'),
            box(32, 248, 576, 40, '#eef2f6'),
            text(52, 273, 13, '2   22:41:37   ignored: same request'),
            box(32, 328, 172, 40, '#2f6fed'),
            text(56, 353, 14, 'Show the request', '#ffffff'),
          ].join(''),
        },
        { id: '1:30', name: 'Order list', children: [{ id: '1:31', name: 'Filter: sent twice' }] },
      ],
    },
    {
      id: '0:2',
      name: 'Settings',
      frames: [
        {
          id: '2:5',
          name: 'Retry settings',
          image: [
            text(32, 52, 22, 'Retries'),
            text(32, 104, 14, 'Wait before the next attempt'),
            box(32, 116, 120, 40, '#eef2f6'),
            text(52, 141, 14, '30 seconds'),
            text(32, 196, 14, 'Most attempts'),
            box(32, 208, 120, 40, '#eef2f6'),
            text(52, 233, 14, '5'),
          ].join(''),
        },
      ],
    },
  ] satisfies { id: string; name: string; frames: Frame[] }[],
  comments: [
    {
      author: HENRIK.name,
      created: daysAgo(9, 13, 20),
      resolved: null,
      message: 'Does the order desk need to see the second attempt at all?',
    },
    {
      author: CALLUM.name,
      created: daysAgo(8, 9, 45),
      resolved: null,
      message: 'Yes, the warehouse phones them about it. But as a note, not as an error.',
    },
    {
      author: HENRIK.name,
      created: daysAgo(40, 16),
      resolved: daysAgo(38, 10),
      message: 'The delay should be in seconds, not in milliseconds.',
    },
  ],
};

/**
 * Keeps the order of the pages: `1:14`, `1:30`, `2:5`. The callback names its return type because
 * `satisfies` leaves each frame with the exact shape it was written in, and callers want one type
 * with optional fields.
 */
export function framesOf(file: typeof SAMPLE_DESIGN_FILE): readonly Frame[] {
  return file.pages.flatMap((page): readonly Frame[] => page.frames);
}
