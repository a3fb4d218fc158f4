/** A speaker whom the model could tell from the others by more than a number. */
export function isNamedLabel(label: string): boolean {
  return label.trim() !== '' && !/^\s*(?:unknown\s*$|speaker\b)/i.test(label);
}
