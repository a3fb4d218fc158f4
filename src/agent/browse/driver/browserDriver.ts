/**
 * Controls one page of the engineer's browser. Points are in CSS pixels from the viewport's top left
 * corner. Every method rejects if it fails.
 */
export interface BrowserDriver {
  /**
   * Runs the function in the page's document and returns its result. Only the function's source text is
   * sent, so it can use nothing but its argument, which arrives as JSON.
   */
  evaluate<Argument, Result>(
    inPage: (argument: Argument) => Result | Promise<Result>,
    argument: Argument,
  ): Promise<Result>;
  /** Clicks once, twice or three times in a row. */
  click(x: number, y: number, count: number): Promise<void>;
  move(x: number, y: number): Promise<void>;
  /** A positive `deltaY` scrolls down, a positive `deltaX` to the right. */
  wheel(x: number, y: number, deltaX: number, deltaY: number): Promise<void>;
  /** Types into the focused element. */
  type(text: string): Promise<void>;
  /** Presses one key, or several joined by "+" with the main one last. */
  press(chord: string): Promise<void>;
  /** Resolves once the new document can be read. */
  goto(url: string): Promise<void>;
  /** Does nothing if there is no earlier page. */
  back(): Promise<void>;
  forward(): Promise<void>;
  screenshot(type: ImageType): Promise<Buffer>;
  url(): Promise<string>;
  wait(ms: number): Promise<void>;
}

export type ImageType = 'png' | 'jpeg';
