/**
 * Acts on one page of the engineer's browser. Points are CSS pixels from the viewport's top left
 * corner. Whatever fails rejects.
 */
export interface BrowserDriver {
  /**
   * Runs the function in the page's document and gives its result. Only its source text travels: it
   * can use nothing but its argument, which arrives as JSON.
   */
  evaluate<Argument, Result>(
    inPage: (argument: Argument) => Result | Promise<Result>,
    argument: Argument,
  ): Promise<Result>;
  /** Once, twice or three times in a row. */
  click(x: number, y: number, count: number): Promise<void>;
  move(x: number, y: number): Promise<void>;
  /** A positive `deltaY` scrolls down, a positive `deltaX` to the right. */
  wheel(x: number, y: number, deltaX: number, deltaY: number): Promise<void>;
  /** Types into whatever has the focus. */
  type(text: string): Promise<void>;
  /** One key, or several joined by "+" with the main one last. */
  press(chord: string): Promise<void>;
  /** Settles once the new document can be read. */
  goto(url: string): Promise<void>;
  /** Does nothing without an earlier page. */
  back(): Promise<void>;
  forward(): Promise<void>;
  screenshot(type: ImageType): Promise<Buffer>;
  url(): Promise<string>;
  wait(ms: number): Promise<void>;
}

export type ImageType = 'png' | 'jpeg';
