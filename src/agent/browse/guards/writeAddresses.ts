import { decodedAddress } from './decodedAddress.ts';
import { isWriteControl } from './writeWords.ts';

/** These always change something: they sign the engineer out, or submit a form. */
const ALWAYS_WRITE = /^(?:log[-_]?(?:out|off)|sign[-_]?out|formResponse)(?:\.\w+)?$/i;
/**
 * These act on the record next to them in the path. Without a record, they are what the page is about.
 */
const WRITE_STEPS = new Set(
  'delete remove destroy purge erase approve reject accept decline pay refund revoke cancel unsubscribe'.split(
    ' ',
  ),
);
/** So do these, but only at the end of the path. Elsewhere they may be lists. */
const LAST_STEPS = new Set(
  'activate archive assign clone close complete confirm convert deactivate disable duplicate enable follow import join leave like lock mark merge pause publish reboot regenerate renew reopen resend reset restart restore retry rotate rsvp send star start stop submit suspend terminate unlock unpublish vote'.split(
    ' ',
  ),
);
/** A number, "SHOP-7", or a mix of letters and digits, but not "v1beta1" or "x86_64". */
const RECORD =
  /^(?:\d+|[\da-fA-F-]{16,}|[A-Z][A-Z\d]*-\d+|(?!v\d|\d{4}-)(?=[\w-]{8,}$)[\w-]*?\d[A-Za-z]+\d[\w-]*)$/;
const RECORD_PARAMETERS = /^(?!utm_)(?:id|key|token|\w+(?:_id|I[dD]))$/;
const YEAR = /^(?:19|20)\d\d$/;
/** As in the addresses of articles: "/2026/08/refund" is about a refund. */
const DATES = /\/(?:19|20)\d\d\/[01]\d(?:\/[0-3]\d)?(?=\/)/g;
/**
 * Parameters whose values name an action. Other values don't count, since a search term can be any
 * word.
 */
const COMMAND_PARAMETERS = /^_?(?:action|do|op|operation|cmd|command|method|task|act|mode)$/i;
/** Their values say which item, as in "?add-to-cart=7". */
const CART_PARAMETERS = /^(?:add[-_]to[-_]cart|remove[-_]item)$/i;
/** Its values may also be what a chart is about, such as "cart_remove". */
const EVENT_PARAMETERS = /^_?event$/i;
/** These are commands only as the values of such parameters. Elsewhere, they may be lists. */
const COMMAND_VALUES: ReadonlySet<string> = new Set([
  ...WRITE_STEPS,
  'respond',
  'rsvp',
  'trash',
  'untrash',
]);
/** "cancelOrder", "DeleteUser.php" or "delete-user", but not "deleteUser.ts". */
const COMPOUND =
  /^([A-Za-z][a-z]+)(?:[-_]|(?=[A-Z]))([A-Za-z]+)(?:\.(?:action|aspx?|cgi|do|html?|jspa?|php))?$/;
/** These begin like a command, but are there to be read. */
const READINGS =
  /(?:cancel|pay|refund)[-_.]?(?:date|details|history|info|list|log|methods?|policy|reasons?|report|slips?|status|stubs?|summary|view)$/i;

const wordOf = (step: string): string => step.replace(/[-_]|\.\w+$/g, '').toLowerCase();

/** Returns whether merely opening the address changes something. */
export function isWriteAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, searchParams } = new URL(address);
  if (protocol !== 'https:' && protocol !== 'http:') return false;
  const parameters = [...searchParams].map((parameter) => parameter.map(decodedAddress));
  const hasRecord = parameters.some(([name = '']) => RECORD_PARAMETERS.test(name));
  const hasCommand = parameters.some(([name = '', value = '']) => {
    if (COMMAND_PARAMETERS.test(name)) return isWriteValue(value, hasRecord);
    const command = EVENT_PARAMETERS.test(name) ? value : name;
    return (
      ALWAYS_WRITE.test(command) || CART_PARAMETERS.test(name) || WRITE_STEPS.has(wordOf(command))
    );
  });
  return hasCommand || pathsIn(address).some((steps) => isWritePath(steps, hasRecord));
}

/** Returns whether the value is a command, such as "trash", "deleteUser" or "user.delete". */
function isWriteValue(value: string, hasRecord: boolean): boolean {
  // "op=like" compares.
  if (hasRecord && value !== 'like' && LAST_STEPS.has(wordOf(value))) return true;
  const words = READINGS.test(value) ? [] : value.split(/[-_.]|(?<=[a-z])(?=[A-Z])/);
  return [value, ...words].some(
    (word) => ALWAYS_WRITE.test(word) || COMMAND_VALUES.has(wordOf(word)),
  );
}

/** Returns the steps of the path, and those of the route in a single-page app. */
function pathsIn(address: string): string[][] {
  const { pathname, hash } = new URL(address);
  const route = hash.includes('/') ? hash.replace(/^#!?|\?.*/g, '') : '';
  return [pathname, route].map((path) =>
    decodedAddress(path).replace(DATES, '/date').split('/').filter(Boolean),
  );
}

function isWritePath(steps: readonly string[], hasRecord: boolean): boolean {
  return steps.some((step, at) => {
    if (ALWAYS_WRITE.test(step)) return true;
    const word = verbAt(steps, at) ?? wordOf(step);
    const [before = '', after = ''] = [steps[at - 1], steps[at + 1]];
    const stepsAfter = steps.length - 1 - at;
    if (LAST_STEPS.has(word)) return stepsAfter === 0 && RECORD.test(before) && !YEAR.test(before);
    if (!WRITE_STEPS.has(word)) return false;
    return (
      steps.length === 1 ||
      RECORD.test(before) ||
      (stepsAfter === 1 && RECORD.test(after)) ||
      (stepsAfter === 0 && hasRecord)
    );
  });
}

/**
 * Returns "cancel" for "cancelOrder" or "cancel-order" if the path is about orders. Elsewhere, only the
 * first is an order: the second may be the title of an article.
 */
function verbAt(steps: readonly string[], at: number): string | undefined {
  const [step = '', verb = '', noun = ''] = COMPOUND.exec(steps[at] ?? '') ?? [];
  if (step === '') return undefined;
  const isAboutIt = steps
    .slice(Math.max(at - 2, 0), at)
    .some((each) => each.toLowerCase().startsWith(noun.toLowerCase()));
  // "job/deleteUser/12" may be a run of that job.
  const isCode = /[a-z][A-Z]/.test(step) && [0, steps.length - 1].includes(at);
  const word = verb.toLowerCase();
  const isVerb = WRITE_STEPS.has(word) || LAST_STEPS.has(word);
  return isAboutIt || (isCode && isVerb && !READINGS.test(step)) ? word : undefined;
}

/**
 * Returns whether merely following a link with these words changes something or leaves the browser.
 * "Show more" that leads to "/weeks/delete" hides what it does, whereas "How to delete weeks" leads to
 * a page about it.
 */
export function isWriteLink(address: string, words: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, pathname } = new URL(address);
  if (protocol === 'javascript:') {
    return isWriteControl(pathname.replace(/([a-z])(?=[A-Z])|[^a-zA-Z]+/g, '$1 '));
  }
  // It would write an email or start a call, and the question whether to open that program blocks the
  // page.
  if (!['http:', 'https:', 'about:', 'blob:', 'data:'].includes(protocol)) return true;
  const hidesWrite = pathsIn(address).some((steps) => {
    const word = wordOf(steps.at(-1) ?? '');
    // "Deleting" counts as well.
    return WRITE_STEPS.has(word) && !words.toLowerCase().includes(word.replace(/e$/, ''));
  });
  return hidesWrite || isWriteAddress(address);
}
