/** The model answered without an answer: it refused, or a filter took its words away. */
export class NoAnswer extends Error {}
