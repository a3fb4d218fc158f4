const MAX_WIDTH = 100;

/**
 * Breaks long lines between words. The rest is indented to the start of the text, not to its time or
 * dash. A terminal that doesn't know its width reports 0 columns.
 */
export function wrapLines(text: string, columns: number | undefined): string {
  const width = Math.min(columns || MAX_WIDTH, MAX_WIDTH);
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
