/*
 * Lays out a ticket page as SVG text and has sharp turn it into a JPEG. SVG doesn't wrap text by
 * itself, so the description is first broken into lines by wrap, and the image grows with their
 * number.
 */
import type { ScreenFrame } from '../../data/screen/screenFrame.ts';
import { escapeHtml } from '../../shared/html.ts';
import { AC_AFTER, AC_BEFORE, TICKET, ticketDescription } from './refinementTicket.ts';

const WIDTH = 1100;
const LINE_CHARS = 84;

/** Draws the shared screen with the ticket, before or after its edit. */
export async function drawTicket(state: 'before' | 'after'): Promise<ScreenFrame> {
  const { default: sharp } = await import('sharp');
  // Bullets are set before wrapping, so the rest of a long item continues without one.
  const lines = ticketDescription(state === 'before' ? AC_BEFORE : AC_AFTER)
    .split('\n')
    .flatMap((line) => wrap(line.replace(/^- /, '• ')));
  const texts = [
    textAt(36, 18, `Storefront / ${TICKET.key} · Up for refinement`),
    textAt(100, 30, 'Quick view of a product with its rating'),
    ...lines.map((line, index) => textAt(160 + index * 34, 21, line)),
  ];
  // Leaves 74 pixels below the last line: ten lines end at 466 in a height of 540.
  const height = 200 + lines.length * 34;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${height}" font-family="sans-serif"><rect width="100%" height="100%" fill="#fff"/>${texts.join('')}</svg>`;
  const jpeg = await sharp(Buffer.from(svg)).jpeg().toBuffer();
  return { base64: jpeg.toString('base64'), mediaType: 'image/jpeg' };
}

function textAt(y: number, size: number, text: string): string {
  return `<text x="48" y="${y}" font-size="${size}" fill="#172b4d">${escapeHtml(text)}</text>`;
}

/**
 * An empty text yields one empty line, which keeps the gaps between paragraphs.
 */
function wrap(text: string): string[] {
  const lines = [''];
  for (const word of text.split(' ')) {
    const longer = `${lines.at(-1)} ${word}`.trim();
    if (longer.length > LINE_CHARS) lines.push(word);
    else lines[lines.length - 1] = longer;
  }
  return lines;
}
