/**
 * Breaks long lines between words. The rest is indented to the start of the text, not to its time or
 * dash.
 */
export function wrapLines(text: string, width: number): string {
  return text
    .split('\n')
    .flatMap((line) => {
      const start = /^ *(?:[\d:]+ +|- )?/.exec(line)?.[0] ?? '';
      const rows: string[] = [];
      for (const word of line.slice(start.length).split(' ')) {
        const longer = `${rows.at(-1)} ${word}`;
        const fits = rows.length > 0 && start.length + longer.length <= width;
        if (fits) rows.splice(-1, 1, longer);
        else rows.push(word);
      }
      return rows.map((row, index) => (index === 0 ? start : ' '.repeat(start.length)) + row);
    })
    .join('\n');
}
