import type { Protocol } from 'devtools-protocol';

type KeyEvent = Protocol.Input.DispatchKeyEventRequest;

/** What the browser needs to know about a key in order to act on it. */
interface KeyDefinition {
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  /** The text that the key inserts, if any. */
  readonly text?: string;
}

const named = (key: string, keyCode: number, code = key): KeyDefinition => ({ key, code, keyCode });
const SPACE: KeyDefinition = { key: ' ', code: 'Space', keyCode: 32, text: ' ' };

const KEYS: Readonly<Record<string, KeyDefinition>> = {
  Enter: { ...named('Enter', 13), text: '\r' },
  Tab: named('Tab', 9),
  Escape: named('Escape', 27),
  Backspace: named('Backspace', 8),
  Delete: named('Delete', 46),
  ArrowLeft: named('ArrowLeft', 37),
  ArrowUp: named('ArrowUp', 38),
  ArrowRight: named('ArrowRight', 39),
  ArrowDown: named('ArrowDown', 40),
  PageUp: named('PageUp', 33),
  PageDown: named('PageDown', 34),
  Home: named('Home', 36),
  End: named('End', 35),
  Space: SPACE,
  ' ': SPACE,
  Meta: named('Meta', 91, 'MetaLeft'),
  Control: named('Control', 17, 'ControlLeft'),
  Shift: named('Shift', 16, 'ShiftLeft'),
  Alt: named('Alt', 18, 'AltLeft'),
};

/** The protocol's bit for each modifier. */
const MOD_BITS: ReadonlyMap<string, number> = new Map([
  ['Alt', 1],
  ['Control', 2],
  ['Meta', 4],
  ['Shift', 8],
]);

/**
 * With Meta, these keys insert nothing, and the event has to name the editing command that they stand
 * for.
 */
const MAC_COMMANDS: Readonly<Record<string, string>> = { a: 'selectAll', c: 'copy' };

function keyDef(name: string): KeyDefinition {
  if (Object.hasOwn(KEYS, name)) return KEYS[name]!;
  // For any other character, the character code is the number of a different key: a full stop would be
  // Delete.
  if (!/^[a-z\d]$/i.test(name)) return { key: name, code: '', keyCode: 0, text: name };
  const upper = name.toUpperCase();
  const code = `${/\d/.test(name) ? 'Digit' : 'Key'}${upper}`;
  return { key: name, code, keyCode: upper.charCodeAt(0), text: name };
}

/** Returns whether the name of a key is the character that it types. */
export const isCharacter = (name: string): boolean => /^.$/su.test(name);

/**
 * Returns the name as the table spells it, or unchanged if it is a single character. Throws for
 * anything else.
 */
function pressableKey(name: string): string {
  if (Object.hasOwn(KEYS, name) || isCharacter(name)) return name;
  const known = Object.keys(KEYS).find((each) => each.toLowerCase() === name.toLowerCase());
  if (known === undefined) throw new Error(`There is no key called ${JSON.stringify(name)}`);
  return known;
}

/** Returns the keys of a chord, with the main one last. That may be "+" itself. */
export function keysOf(chord: string): string[] {
  const main = chord.endsWith('+') ? '+' : chord.slice(chord.lastIndexOf('+') + 1);
  const modifiers = chord
    .slice(0, chord.length - main.length)
    .split('+')
    .filter(Boolean);
  return [...modifiers, main];
}

/**
 * Returns the events for pressing the chord, in order. All keys but the last are held down throughout.
 */
export function keyEventsOf(chord: string): KeyEvent[] {
  const held = keysOf(chord).map(pressableKey);
  const main = keyDef(held.pop()!);
  const notModifier = held.find((name) => !MOD_BITS.has(name));
  if (notModifier !== undefined) throw new Error(`${notModifier} can't be held`);
  const events: KeyEvent[] = [];
  let modifiers = 0;
  const add = (
    type: KeyEvent['type'],
    { key, code, keyCode }: KeyDefinition,
    more: Partial<KeyEvent> = {},
  ): void => {
    events.push({ type, key, code, windowsVirtualKeyCode: keyCode, modifiers, ...more });
  };

  for (const name of held) {
    modifiers |= MOD_BITS.get(name)!;
    add('rawKeyDown', keyDef(name));
  }
  const { text } = main;
  const command = held.includes('Meta') ? MAC_COMMANDS[main.key.toLowerCase()] : undefined;
  if (text === undefined || held.includes('Control') || held.includes('Meta')) {
    add('rawKeyDown', main, command === undefined ? {} : { commands: [command] });
  } else {
    add('keyDown', main, { text, unmodifiedText: text });
  }
  add('keyUp', main);
  for (const name of held.toReversed()) {
    modifiers &= ~MOD_BITS.get(name)!;
    add('keyUp', keyDef(name));
  }
  return events;
}
