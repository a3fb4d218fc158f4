/** Returns whether the model identified a speaker by more than a number. */
export function isNamedLabel(label: string): boolean {
  return label.trim() !== '' && !/^\s*(?:unknown\s*$|speaker\b)/i.test(label);
}

/** Like `isNamedLabel`, but for services that also call an unknown voice "A". */
export function isNamed(label: string): boolean {
  return isNamedLabel(label) && !/^[A-Z]$/.test(label.trim());
}
