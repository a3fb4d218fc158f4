import { peopleWith, SCRIPT, speakerOf } from '../../../standins/sampleMeeting/script.ts';

const WIDTH = 1280;
const HEIGHT = 480;
const MARGIN = 24;

/**
 * Draws what the sample meeting's video call would show after this many seconds: a tile with each
 * person's name, and a frame around the one who is speaking.
 */
export function drawSampleGallery(seconds: number, engineerName: string): OffscreenCanvas {
  const canvas = new OffscreenCanvas(WIDTH, HEIGHT);
  const pen = canvas.getContext('2d');
  if (!pen) return canvas;
  pen.fillStyle = '#111827';
  pen.fillRect(0, 0, WIDTH, HEIGHT);
  pen.textAlign = 'center';

  const line = SCRIPT.findLast(({ from }) => from <= seconds);
  const active = line && speakerOf(line, engineerName);
  const people = peopleWith(engineerName);
  const width = (WIDTH - MARGIN) / people.length - MARGIN;
  for (const [index, person] of people.entries()) {
    const left = MARGIN + index * (width + MARGIN);
    const middle = left + width / 2;
    pen.fillStyle = '#374151';
    pen.fillRect(left, MARGIN, width, HEIGHT - 2 * MARGIN);
    if (person === active) {
      pen.strokeStyle = '#facc15';
      pen.lineWidth = 10;
      pen.strokeRect(left, MARGIN, width, HEIGHT - 2 * MARGIN);
    }
    pen.fillStyle = '#9ca3af';
    pen.beginPath();
    pen.arc(middle, HEIGHT / 2 - 30, 80, 0, 2 * Math.PI);
    pen.fill();
    pen.fillStyle = '#ffffff';
    pen.font = '30px sans-serif';
    pen.fillText(person, middle, HEIGHT - 2 * MARGIN - 20);
  }
  return canvas;
}
