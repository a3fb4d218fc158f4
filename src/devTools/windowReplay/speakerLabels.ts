/** A speaker whom the model could tell from the others by more than a number. */
export function isNamedLabel(label: string): boolean {
  return label.trim() !== '' && !/^\s*(?:unknown\s*$|speaker\b)/i.test(label);
}

/** The same, where a service also calls a voice "A" that it can't name. */
export function isNamed(label: string): boolean {
  return isNamedLabel(label) && !/^[A-Z]$/.test(label.trim());
}
