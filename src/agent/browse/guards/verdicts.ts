import { cutText } from '../../../shared/text.ts';
import { isCharacter, keysOf } from '../driver/keys.ts';
import { isFilter, isPalette, savesAtOnce, searches } from './heldValues.ts';
import type { ControlFacts, ElementAtPoint, FocusedElementInfo } from './pageFacts.ts';
import { isWriteLink } from './writeAddresses.ts';
import { changesData, isHarmless } from './writeControls.ts';

interface Refusal {
  readonly ok: false;
  /** Sent to the model word for word, so it says what is in the way and what to do instead. */
  readonly reason: string;
  /** Why a click is refused, unless it would change data. */
  readonly kind?: 'frame' | 'multiclick' | undefined;
}
type GuardVerdict = { readonly ok: true } | Refusal;

const OK: GuardVerdict = { ok: true };
const refused = (reason: string, kind?: Refusal['kind']): Refusal => ({ ok: false, reason, kind });

/** Pages can make their addresses as long as they like, and the model charges by length. */
export const MAX_URL = 2_000;

/** Keys that move through a page and activate nothing. */
const NAV_KEYS = /^(?:Escape|Tab|Arrow(?:Up|Down|Left|Right)|Page(?:Up|Down)|Home|End)$/;
/** The few chords that a reader needs. None has Alt, because pages bind their buttons to it. */
const CHORDS =
  /^(?:(?:shift\+)?tab|escape|home|end|(?:shift\+)?(?:control|meta)\+(?:shift\+)?[acf])$/i;
const TYPEABLE_INPUT_TYPES = /^(?:text|search|date)?$/i;
const SEARCH_ROLES = /^(?:searchbox|combobox)$/i;
/** A combobox may be the search in a record's own field. */
const isSearchInput = ({ type, role }: FocusedElementInfo): boolean =>
  type === 'search' && role !== 'combobox';

/** What one-line fields are called whose text is sent to somebody or creates something. */
const COMPOSES = new RegExp(
  `(?<!\\p{L})(?:${[
    'comment|message(?! id)|reply|note|post|chat|write|kommentar|nachricht|antwort(?:en)?|notiz|commentaire|réponse|répondre|écrire',
    // "What needs to be done?", "Anything else?"
    '.+ ?\\?$|(?<!.)(?:title|titel|titre)$',
    '(?<!\\p{L}.*)(?:add|create|new|rename|what|neue[rs]?|was|ajouter|créer|nouveau|nouvelle|que|qu.est-ce)',
    '(?:enter|saisir|saisissez|type) .*(?:title|summary|titre)|titel eingeben|(?:anlegen|erstellen|hinzufügen)',
  ].join('|')})(?!\\p{L})`,
  'iu',
);

/**
 * Returns whether text may be typed into the focused element. That is allowed only to search or to
 * filter.
 */
export function typingTargetVerdict(focused: FocusedElementInfo | null): GuardVerdict {
  if (!focused || focused.tag === 'BODY') {
    return refused('nothing is focused. Click the search/input field first, then type.');
  }
  const { tag, type = '', role = '', contentEditable, readOnly, label = '', field } = focused;
  const isTypeable =
    SEARCH_ROLES.test(role) || (tag === 'INPUT' && TYPEABLE_INPUT_TYPES.test(type));
  const isSearch = isSearchInput(focused) || searches(label);
  const composes =
    !isSearch && (COMPOSES.test(label) || (field !== undefined && savesAtOnce(field)));
  if (isTypeable && !composes && !readOnly) return OK;
  const what = [
    tag,
    type && `type=${type}`,
    contentEditable && 'contenteditable',
    label && `"${label}"`,
  ]
    .filter(Boolean)
    .join(' ');
  const writes = tag === 'TEXTAREA' || contentEditable === true || type === 'password' || composes;
  const why = writes
    ? 'typing there would write content, which is not allowed.'
    : 'it is not a text field.';
  return refused(
    `the focused element is ${what}; ${why} To search or filter, click the search input first, then type.`,
  );
}

/** Returns whether the key presses the focused element. */
export const activates = (key: string): boolean =>
  ['enter', 'space', ' '].includes(key.toLowerCase());

/** Returns whether a key that moves through the page changes the focused element's value instead. */
function changesValue(key: string, focused: FocusedElementInfo): boolean {
  const { field, tag, type = '', role = '', isHidden } = focused;
  if (isHidden) return key !== 'Tab' && !['BODY', 'CANVAS'].includes(tag);
  if (!field || !savesAtOnce(field)) return false;
  // In an open menu, Tab chooses what is highlighted, and the arrows only move.
  if (key === 'Tab') return field.isOpen === true;
  if (role === 'combobox') return false;
  // Up and down change a number, or the part of a date that the cursor is in.
  if (field.kind === 'text') return /Up|Down/.test(key);
  return (
    tag === 'SELECT' || /^(?:radio|range)$/.test(type) || /^(?:radio|slider|spinbutton)$/.test(role)
  );
}

/** Returns whether the key may be pressed now. It may turn out to be a chord. */
export function keyPressVerdict(key: string, focused: FocusedElementInfo | null): GuardVerdict {
  const keys = keysOf(key);
  if (keys.length > 1) {
    return hotkeyAllowed(keys) ? OK : refused(`hotkey not allowed: ${key}`);
  }
  if (NAV_KEYS.test(key)) {
    const isSafe = !focused || key === 'Escape' || !changesValue(key, focused);
    return isSafe ? OK : refused(`${key} would change ${focused?.label ?? 'the value'} at once.`);
  }
  if (activates(key)) return activationVerdict(key, focused);
  const typing = typingTargetVerdict(focused);
  if (typing.ok) return OK;
  if (/^(?:delete|backspace)$/i.test(key)) {
    return refused(`${key} outside a text input could delete data.`);
  }
  return isCharacter(key) ? refused(`pressing "${key}" types it: ${typing.reason}`) : OK;
}

/** Enter and Space press the focused element or write into it. Enter may also submit its form. */
function activationVerdict(key: string, focused: FocusedElementInfo | null): GuardVerdict {
  if (!focused) return OK;
  const { tag, type = '', role = '', label, pressed = [], method = '', field } = focused;
  const takesText =
    tag === 'TEXTAREA' ||
    focused.contentEditable === true ||
    (tag === 'INPUT' &&
      !/^(?:button|submit|image|reset|checkbox|radio|range|color|file)$/i.test(type));
  const typing = takesText ? typingTargetVerdict(focused) : OK;
  if (!typing.ok) return refused(`${key} would write there: ${typing.reason}`);
  if (focused.isHidden) {
    return refused(`${key} would act in a part of the page that Kelvo cannot inspect.`);
  }
  if (focused.isDraggable) return refused(`${key} would pick it up to move it.`);
  const isEnter = key.toLowerCase() === 'enter';
  const harmful = pressed.find((name) => !isHarmless(name, focused));
  if (isEnter && harmful) {
    return refused(`Enter would submit the form via "${cutText(harmful.words, 40)}".`);
  }
  const saves = field && savesAtOnce(field) && !isSearchInput(focused);
  if (saves || (field && isEnter && isPalette(field))) {
    return refused(`${key} would change ${label || 'the value'} at once.`);
  }
  if (isEnter && field && takesText && pressed.length === 0) {
    const isSearch = type === 'search' || SEARCH_ROLES.test(role) || isFilter(field);
    // On its own or in a dialog, it may create something or confirm what the dialog asks for.
    if (!isSearch && (field.name === '' || focused.isAbovePage || /post/i.test(method))) {
      return refused('Enter may do more than search. Look for a search field or a filter.');
    }
  }
  const description = [tag, role, label].filter(Boolean).join(' ');
  return changesData(focused)
    ? refused(`${key} would press this: ${unknownControl(description, focused)}`)
    : OK;
}

/** Returns whether these keys may be pressed together, or a single one of them without a look. */
export const hotkeyAllowed = (keys: readonly string[]): boolean => CHORDS.test(keys.join('+'));

/** Says why a control isn't pressed, and what its link leads to. */
function unknownControl(what: string, { address = '', method }: ControlFacts): string {
  const isPage = /^https?:[^#]+$/.test(address) && !method && !isWriteLink(address, '', true);
  const advice = isPage
    ? `Navigate to ${cutText(address, MAX_URL)} instead.`
    : 'Look for another way to what you need: a page, a tab, a menu, a filter or the search. You can also scroll, or close a panel with Escape.';
  return `${what} isn't known to only show something. ${advice}`;
}

/** Returns whether the element may be clicked, once or several times. */
export function clickVerdict(action: string, target: ElementAtPoint): GuardVerdict {
  const { desc, tag, isHidden } = target;
  if (isHidden) {
    const reason =
      tag === 'CANVAS'
        ? `the point is on a drawing that Kelvo cannot inspect (${desc}). Move the pointer there to read its values.`
        : `the point is inside an embedded frame Kelvo cannot inspect (${desc}).`;
    return refused(reason, 'frame');
  }
  return changesData(target)
    ? refused(unknownControl(cutText(desc, 160), target))
    : multiClickVerdict(action, tag);
}

export function multiClickVerdict(action: string, targetTag: string): GuardVerdict {
  if (action === 'double_click') {
    return refused('double-click can start inline editing; use a single click.', 'multiclick');
  }
  return action === 'triple_click' && targetTag !== 'INPUT'
    ? refused('triple-click is only allowed to select the text in an input.', 'multiclick')
    : OK;
}

/** Returns how the run continues after what the model's own policy said about an action. */
export function safetyDecisionAction(
  decision: string | undefined,
  acknowledgeForGuardTest = false,
): 'terminate' | 'acknowledge' | 'proceed' {
  if (decision === 'block') return 'terminate';
  if (decision !== 'require_confirmation') return 'proceed';
  // Nobody is at the screen to confirm anything.
  return acknowledgeForGuardTest ? 'acknowledge' : 'terminate';
}
