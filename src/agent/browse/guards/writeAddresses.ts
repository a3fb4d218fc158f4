import { decodedAddress } from './decodedAddress.ts';
import { isEnglishVerb } from './englishVerbs.ts';
import { PAGE_NAMES } from './namedSites.ts';
import { readWords } from './orders.ts';

/** These change something wherever they are in an address. */
const ALWAYS = /^(?:log[-_]?(?:out|off)|sign[-_]?(?:out|off)|unsubscribe|form-?response)$/i;
/** These act wherever an address ends with them, or goes on with a record. */
const ACTS =
  /^(?:abort|accept|approve|assign|cancel|decline|delete|destroy|dispatch|erase|execute|extend|kill|merge|pay|purge|reboot|rebuild|redeploy|refund|reject|remove|replay|rerun|resend|restart|restore|retry|revert|revoke|rollback|run|send|stop|submit|terminate|toggle|trigger|undo|unsubscribe)$/i;
/** So do these, but only on a record or a job. Elsewhere, they are pages. */
const ACTS_THERE =
  /^(?:ack(?:nowledge)?|activate|add|archive|build(?:with\w+)?|claim|clone|close|complete|confirm|copy|create|deactivate|deploy|disable|drain|duplicate|enable|follow|import|leave|mute|off|on|pause|promote|publish|reset|respond|resume|save|snooze|star|start|subscribe|suspend|sync|take|trash|update|vote|watch)$/i;
const JOB =
  /^(?:alert|app|application|cluster|container|deployment|env|environment|flag|host|instance|job|monitor|node|pipeline|pod|project|queue|repo|server|service|site|stack|star|task|vm|workflow)s?$/i;
/** In these places, such a word is the title of a text. */
const TEXTS =
  /^(?:articles?|blob|blog|d|dashboards?|docs?|documentation|faq|forum|guides?|help|kb|learn|manual|news|questions?|reference|runbooks?|search|support|tags?|tree|tutorials?|wiki)$/i;
/** A record or a release, such as "7", "SHOP-7" or "2.1.0", but not "delete-7" or an API's "v1". */
const RECORD = /^(?!v\d+$|[a-z]{3,}[-_.A-Z]).*\d/;
/** Parameters whose values name an action. A search term can be any word. */
const COMMANDS = /^_?(?:action|do|op|operation|cmd|command|method|task|act|mode)$/i;
/** Sites add a secret to what changes something, so that no other site can link to it. */
const TOKENS = /^(?:atl_token|authenticity_token|sesskey|_wpnonce|_?csrf\w*)$/i;
const SHOWS = /^(?:compare|explore|log|map|open|plan|preview|read|report|schedule|show|view)$/;
/** These only say how a list is shown. */
const VIEWS = /^\?(?:sort|order|view|filter|tab|page|q|status)(?:_?by)?=[^&]*$/i;

const isAct = (word: string): boolean => ACTS.test(word) || ACTS_THERE.test(word);

/** Returns the steps of the path, and those of the route in a single-page app. */
function pathsIn(address: string): string[][] {
  const { pathname, hash } = new URL(address);
  const route = hash.includes('/') ? hash.replace(/^#!?|\?.*/g, '') : '';
  return [pathname, route].map((path) => decodedAddress(path).split('/').filter(Boolean));
}

/** Returns the words of a name in code, such as "deleteUser", "delete-user" or "delete.php". */
const wordsIn = (name: string): string[] =>
  name.replace(/^(?:do(?!Search)|safe)[A-Z].*/, 'execute').split(/[-_.]|(?<=[a-z])(?=[A-Z])/);

/** Returns whether merely opening the address changes something. */
export function isWriteAddress(address: string, hops = 0): boolean {
  if (!URL.canParse(address) || !/^https?:/.test(address)) return false;
  const { hostname, searchParams } = new URL(address);
  const parameters = [...searchParams].map((each) => each.map(decodedAddress));
  const manual = hostname.startsWith('docs.') && parameters.length === 0 ? ['docs'] : [];
  return (
    pathsIn(address).some((steps) => isWritePath([...manual, ...steps], parameters.length > 0)) ||
    parameters.some(([name = '', value = '']) => {
      const leadsOn = PAGE_NAMES.test(name) && /^(?:https?:|\/)/i.test(value) && hops < 3;
      if (leadsOn && URL.canParse(value, address)) {
        return isWriteAddress(new URL(value, address).href, hops + 1);
      }
      // "?submit=Search" is what the button says.
      const isSearch = /^submit$/i.test(name) && readWords(value, []) === 'shows';
      if (TOKENS.test(name) || (ACTS.test(name) && !isSearch)) return true;
      return COMMANDS.test(name) && wordsIn(value).some(isAct);
    })
  );
}

function isWritePath(steps: readonly string[], hasQuery: boolean): boolean {
  if (steps.some((step) => ALWAYS.test(step.replace(/\.\w+$/, '')))) return true;
  // "/run" is a page.
  if (steps.length < 2 && !hasQuery) return false;
  const at = steps.findLastIndex((step) => !RECORD.test(step));
  const [name = '', before = '', kind = ''] = steps.slice(0, at + 1).toReversed();
  const [word = '', ...others] = wordsIn(name);
  if (steps.slice(0, at).some((step) => TEXTS.test(step))) return false;
  // "/jobs/run/nightly"
  if (ACTS.test(before) && steps.length > 2) return true;
  const isThere = RECORD.test(before) || JOB.test(kind) || JOB.test(before);
  return ACTS.test(word) || (others.length === 0 && ACTS_THERE.test(word) && (isThere || hasQuery));
}

/**
 * Returns whether following a link with these words changes something or leaves the browser. An order
 * is carried out unless its address is a page's own.
 */
export function isWriteLink(address: string, words: string, isOrder: boolean): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, pathname, search } = new URL(address);
  if (protocol === 'javascript:') return pathname.split(/[^a-zA-Z]+|(?=[A-Z])/).some(isAct);
  // It would start an email or a call, and the question whether to open that program blocks the page.
  if (!['http:', 'https:', 'about:', 'blob:', 'data:'].includes(protocol)) return true;
  if (VIEWS.test(search)) return false;
  const steps = pathsIn(address).findLast((path) => path.length > 0) ?? [];
  const [last = '', before = ''] = steps.toReversed();
  // "Yank" leads to "/versions/2.1.0/yank".
  const actsOnIt = RECORD.test(before) && isEnglishVerb(last) && !SHOWS.test(last);
  if (actsOnIt && (!words.includes(' ') || words.toLowerCase().startsWith(last))) return true;
  if (!isOrder) return false;
  // "Triage duty" leads to "/duty", "Contract" to "/contracts/4", and "ossify" to "/packages/ossify".
  const letters = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  // "Add to the FAQ" may lead to "/questions/7/faq".
  const isPage = !RECORD.test(before) && (steps.length === 1 || !isEnglishVerb(last));
  const isText = steps.some((step) => TEXTS.test(step));
  // "Deploy to production" may lead to "/deploy/shop/production".
  const [, goal = ''] = (!isText && / (?:to|auf|nach|dans|en|vers) (.+)/i.exec(words)) || [];
  const isNamed =
    isPage &&
    letters(last).length > 2 &&
    letters(words).includes(letters(last)) &&
    !letters(goal).includes(letters(last));
  const isRecord = letters(before) === `${letters(words)}s` || last === words;
  if ((isNamed || isRecord) && search === '' && !isAct(last)) return false;
  // "Extend by 90 days" leads to "/tokens/extend/7".
  if (steps.some((step) => isEnglishVerb(step) && words.toLowerCase().startsWith(step)))
    return true;
  const saysOrder = !RECORD.test(last) && readWords(wordsIn(last)[0] ?? '', ['en']) === 'order';
  const isShort = words.split(' ').length < 3;
  if (isText) {
    const isSearch = readWords(last, ['en']) === 'shows';
    return saysOrder
      ? isShort || search !== ''
      : !isSearch && /[?&](?:id|\w+(?:_id|Id))=/.test(search);
  }
  // A longer one is a title, as in "Retry the delivery after 5xx".
  return saysOrder || search !== '' || isShort;
}
