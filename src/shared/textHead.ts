import { StringDecoder } from 'node:string_decoder';

import { cutText } from './text.ts';

/** Keeps the start of a text of any size, and counts the rest. */
interface TextHead {
  /** Returns a function that takes the bytes of one more source. Several sources may take turns. */
  source(): (bytes: Buffer) => void;
  toString(): string;
}

export function createTextHead(maxChars: number): TextHead {
  let head = '';
  let moreChars = 0;
  const add = (text: string): void => {
    const kept = moreChars > 0 ? '' : cutText(text, maxChars - head.length);
    head += kept;
    moreChars += text.length - kept.length;
  };
  return {
    source() {
      const decoder = new StringDecoder('utf8');
      return (bytes) => add(decoder.write(bytes));
    },
    toString: () => (moreChars > 0 ? `${head}\n… [${moreChars} more chars]` : head),
  };
}
