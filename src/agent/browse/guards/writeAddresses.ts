import { decodedAddress } from './decodedAddress.ts';
import { namesData, namesView } from './nouns.ts';
import { isAnswer, readWords } from './orders.ts';
import { isWriteControl } from './writeWords.ts';

/** These always change something: they sign the engineer out, or submit a form. */
const ALWAYS_WRITE = /^(?:log[-_]?(?:out|off)|sign[-_]?out|formResponse)(?:\.\w+)?$/i;
/**
 * These act on the record next to them in the path. Without a record, they are what the page is about.
 */
const WRITE_STEPS = new Set(
  'delete remove destroy purge erase approve reject accept decline pay refund restore revert revoke cancel unsubscribe'.split(
    ' ',
  ),
);
/** So do these, but only at the end of the path. Elsewhere they may be lists. */
const LAST_STEPS = new Set(
  'abort ack acknowledge activate archive assign build claim clone close complete confirm convert cordon deactivate deploy disable drain duplicate enable evict execute flush follow hibernate import join kill leave like lock mark me merge migrate mute pause promote provision publish reboot regenerate reindex reinstate reload renew reopen replay reprocess rerun resend reset restart respond resume retry rollback rotate rsvp run scale send silence snooze star start stop submit subscribe suspend sync take terminate toggle trash trigger undo unfollow unlock unpause unpublish unstar unwatch upgrade vote wake watch'.split(
    ' ',
  ),
);
/** There, they also come after a name, as in "/job/shop/build". */
const NAMED =
  /^(?:alert|app|application|cluster|container|database|db|deployment|env|environment|experiment|feature|flag|function|host|incident|instance|job|machine|monitor|node|pipeline|pod|project|queue|repo|server|service|site|stack|task|toggle|topic|vm|workflow)s?$/i;
/** Where people mark what they want to hear of, as in "/star/7" or "/tickets/7/watchers/add". */
const MARKS =
  /^(?:favou?rite|follow(?:er)?|like|star|subscri(?:be|ber|ption)|vote|watch(?:er)?)s?$/i;
/** Values that a record or the engineer has, as in "/tickets/7/priority/high" or "/me?status=away". */
const VALUES =
  /^(?:active|assignee|availability|disabled|enabled|mode|muted|owner|presence|priority|severity|stat(?:e|us))$/i;
/** Whose status the engineer can set. */
const OWN = /^(?:me|session|my|my[-_]?(?:account|profile)|profile|self)$/i;
const PRESENCE =
  /^(?:(?:un)?available|away|busy|dnd|do-?not-?disturb|invisible|o(?:n|ff)line|out(?:-?of-?office)?)$/i;
/** What belongs to these can be filtered by such a value, as in "/projects/7?status=open". */
const WITH_LISTS =
  /^(?:app|board|epic|group|job|label|milestone|org|pipeline|project|queue|release|repo|sprint|team|user|version)s?$/i;
/** "?mute=7" mutes that alert. "?start=7" and "?run=7" only say where to look. */
const QUIETENS = /^(?:ack(?:nowledge)?|claim|mute|silence|snooze)$/i;
/** "?set_status=away" */
const SETS = /^set(?![-_]?id)(?:[-_]\w|[A-Z])/i;
/** These need neither a record nor a name, as in "/restart" or "?restart=1". */
const START_ANYTHING =
  /^(?:do|force|safe)?(?:buildwithparameters|failover|quietdown|reboot|rebuild|redeploy|rerun|restart|resync|retry|rollback|shutdown|undeploy)(?:all|now)?$/;
/** "doDelete" does it, and "doSearch" only searches. */
const DOES = /^do(?=[A-Z][a-z])([A-Za-z]+)$/;
/** These make something new. With what it is made from, they don't even ask for its name. */
const MAKES = /^(?:add|copy|create|new)$/i;
const BLANK = /^(?:blank|empty|as-template)$/i;
/** "?use=87" is what a wiki goes back to, and "?s=1" an answer. Reading has "?full=1". */
const TAKES = /^(?:apply|keep|make|pick|put|take|use)$/i;
const ANSWER = /^(?:[01yn]|yes|no|ok|true|false)$/i;
const DAY = /^\d{4}-\d\d-\d\d$/;
/** In these places, a command is the title of a text. */
const TEXTS =
  /^(?:articles?|blob|blog|browse|cards?|commits?|date|discussions?|docs?|documentation|faq|guides?|help|issues?|kb|learn|manual|merge_requests|news|posts?|pulls?|pull-requests?|questions?|reference|runbooks?|support|threads?|tickets?|tree|tutorials?|wiki)$/i;
/** Here, also the last step after a record is a title, as in "/d/x7k2/deploy". */
const TITLES =
  /^(?:articles?|blob|blog|categor(?:y|ies)|d|dashboards?|display|docs?|documentation|documents?|faq|guides?|help|kb|learn|manual|news|pages?|posts?|questions?|reference|runbooks?|tags?|tree|tutorials?|wiki)$/i;
/** Old tools have a script for each thing that they do, such as "row_del.php". */
const SCRIPT = /\.(?:action|aspx?|cfm|cgi|do|jspa?|php\d?|pl)$/i;
/** One for everything, as in "cmd.cgi?typ=25". */
const COMMAND_SCRIPT = /^(?:cmd|command|do|exec|execute)\.\w+$/i;
/** Verbs in such names and in SQL, apart from those above. */
const SCRIPT_STEPS = new Set(
  'add alter copy del drop dup empty insert kill move rename rm save trash truncate update upd wipe'.split(
    ' ',
  ),
);
/** What scripts are asked to show. */
const TEXT_PARAMETERS =
  /^(?:cat\w*|filter|key\w*|name|page|s|search|section|sort\w*|status|tab|tag|term|text|title|topic|type|view)$/i;
/** These are pages, although a button with that word does something. */
const READING_STEPS =
  /^(?:config(?:ure)?|edit|list|log|plan|print|report|schedule|trace|new)(?:\W|$)/i;
/** A number, "SHOP-7", or a mix of letters and digits, but not "v1beta1" or "x86_64". */
const RECORD =
  /^(?:\d+|[\da-fA-F-]{16,}|[A-Z][A-Z\d]*-\d+|(?!v\d|\d{4}-)(?=[\w-]{8,}$)[\w-]*?\d[A-Za-z]+\d[\w-]*)$/;
const RECORD_PARAMETERS = /^(?!utm_)(?:id|key|token|\w+(?:_id|I[dD]))$/;
const YEAR = /^(?:19|20)\d\d$/;
/** As in the addresses of articles: "/2026/08/refund" is about a refund. */
const DATES = /\/(?:19|20)\d\d\/[01]\d(?:\/[0-3]\d)?(?=\/)/g;
/** Sites add a secret to what changes something, so that no other site can link to it. */
const TOKEN_PARAMETERS = /^(?:atl_token|authenticity_token|sesskey|_wpnonce|_?csrf\w*)$/i;
/**
 * Parameters whose values name an action. Other values don't count, since a search term can be any
 * word.
 */
const COMMAND_PARAMETERS = /^_?(?:action|do|op|operation|cmd|command|method|task|act|mode)$/i;
/** Their values say which item, as in "?add-to-cart=7". */
const CART_PARAMETERS = /^(?:add[-_]to[-_]cart|remove[-_]item)$/i;
/** The site leads on to what these say. */
const NEXT_PARAMETERS =
  /^(?:u|ur[il]|r|to|next|goto|target|dest\w*|continue|redirect\w*|return\w*|href|link)$/i;
const MAX_HOPS = 3;
/** An order on a link is no longer than "Schedule a check". */
const MAX_ORDER_WORDS = 3;
/** What a wiki takes back. */
const VERSION = /(?<!\p{L})(?:version|r[eé]vision|fassung|stand)(?!\p{L})|\d$/iu;
/** Scripts and pages with such names look for what their parameters say. */
const SEARCHES = /search|find/i;
/** "cancelOrder", "DeleteUser.php" or "delete-user", but not "deleteUser.ts". */
const COMPOUND =
  /^([A-Za-z][a-z]+)(?:[-_]|(?=[A-Z]))([A-Za-z]+)(?:\.(?:action|aspx?|cgi|do|html?|jspa?|php))?$/;
/** These begin like a command, but are there to be read. */
const READINGS =
  /(?:cancel|pay|refund)[-_.]?(?:date|details|history|info|list|log|methods?|policy|reasons?|report|slips?|status|stubs?|summary|view)$/i;

const wordOf = (step: string): string => step.replace(/[-_]|\.\w+$/g, '').toLowerCase();

/** Returns whether merely opening the address changes something. */
export function isWriteAddress(address: string, hops = 0): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, searchParams } = new URL(address);
  if (protocol !== 'https:' && protocol !== 'http:') return false;
  const parameters = [...searchParams].map((parameter) => parameter.map(decodedAddress));
  const hasRecord = parameters.some(([name = '']) => RECORD_PARAMETERS.test(name));
  const [last = '', kind = ''] = pathsIn(address)[0]!.toReversed();
  // "/wiki/watch?page=start", "/shift/take?day=4"
  if (BLANK.test(last)) return true;
  if (MAKES.test(last) && parameters.some(([name = '']) => !TEXT_PARAMETERS.test(name)))
    return true;
  const marks = MARKS.test(last) && !last.endsWith('s');
  if ((marks || /^(?:claim|take)$/i.test(last)) && searchParams.size > 0) return true;
  const hasCommand = parameters.some(([name = '', value = '']) => {
    if (MARKS.test(name) && /^(?:1|true|yes|on|add)$/i.test(value)) return true;
    if (TAKES.test(name) && RECORD.test(value)) return true;
    if (SETS.test(name) || (name === 'presence' && PRESENCE.test(value))) return true;
    if (VALUES.test(name) && hasOneValue(last, kind)) return true;
    if (QUIETENS.test(name) && RECORD.test(value)) return true;
    if (NEXT_PARAMETERS.test(name) && /^(?:https?:|\/)/i.test(value) && hops < MAX_HOPS) {
      return URL.canParse(value, address) && isWriteAddress(new URL(value, address).href, hops + 1);
    }
    if (COMMAND_PARAMETERS.test(name)) return isWriteValue(value);
    return (
      ALWAYS_WRITE.test(name) ||
      CART_PARAMETERS.test(name) ||
      TOKEN_PARAMETERS.test(name) ||
      WRITE_STEPS.has(wordOf(name)) ||
      START_ANYTHING.test(wordOf(name))
    );
  });
  return (
    hasCommand ||
    isWriteScript(address) ||
    pathsIn(address).some((steps) => isWritePath(steps, hasRecord))
  );
}

/** Returns whether the script's name or any of its parameters says that it changes something. */
function isWriteScript(address: string): boolean {
  const { searchParams } = new URL(address);
  const steps = pathsIn(address)[0] ?? [];
  const script = steps.at(-1) ?? '';
  const isRead = steps.some((step) => TEXTS.test(step)) || SEARCHES.test(script);
  if (!SCRIPT.test(script) || searchParams.size === 0 || isRead) return false;
  if (COMMAND_SCRIPT.test(script)) return true;
  const changes = (word: string): boolean => SCRIPT_STEPS.has(word) || WRITE_STEPS.has(word);
  const values = [...searchParams].filter(([name]) => !TEXT_PARAMETERS.test(name));
  return (
    (!READINGS.test(wordOf(script)) && wordsIn(script.replace(SCRIPT, '')).some(changes)) ||
    // It may also be a whole statement in SQL.
    values.some(([, value]) => changes(wordsIn(decodedAddress(value))[0] ?? ''))
  );
}

/** Returns the words of a name in code, such as "deleteUser", "user_delete" or "deleteuser". */
const wordsIn = (name: string): string[] =>
  name
    .split(
      /[^\p{L}\d]+|(?<=[a-z])(?=[A-Z])|(?<=[a-z]{3})(?=(?:comment|issue|page|user|version|watch)s?(?![a-z]))/u,
    )
    .map((word) => word.toLowerCase());

/** Returns whether the value is a command, such as "trash", "deleteUser" or "user.delete". */
function isWriteValue(value: string): boolean {
  // "op=like" compares.
  if (value !== 'like' && (MARKS.test(value) || LAST_STEPS.has(wordOf(value)))) return true;
  if (START_ANYTHING.test(wordOf(value))) return true;
  const words = READINGS.test(value) ? [] : value.split(/[-_.]|(?<=[a-z])(?=[A-Z])/);
  return [value, ...words].some((word) => ALWAYS_WRITE.test(word) || WRITE_STEPS.has(wordOf(word)));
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
  if (setsValue(steps)) return true;
  return steps.some((step, at) => {
    if (ALWAYS_WRITE.test(step)) return true;
    if (at === steps.length - 1 && doesOrder(steps)) return true;
    // "/shifts/7/swap-with/44"
    if (
      /^[a-z]+-(?:to|with)$/.test(step) &&
      readWords(step.replace('-', ' '), ['en']) === 'order'
    ) {
      return true;
    }
    const next = steps[at + 1] ?? '';
    if (
      MARKS.test(step) &&
      steps.length === at + 2 &&
      /^(?:add|remove|toggle|up|down|\d+)$/.test(next)
    ) {
      return !step.endsWith('s') || !RECORD.test(next);
    }
    const word = verbAt(steps, at) ?? wordOf(step);
    const [before = '', after = ''] = [steps[at - 1], steps[at + 1]];
    const stepsAfter = steps.length - 1 - at;
    const isAfterRecord = RECORD.test(before) && !YEAR.test(before);
    if (
      stepsAfter === 0 &&
      !WRITE_STEPS.has(word) &&
      (LAST_STEPS.has(word) || START_ANYTHING.test(word))
    ) {
      const isAfterName = before !== '' && NAMED.test(steps[at - 2] ?? '');
      const isText =
        steps.some((each) => TITLES.test(each)) ||
        (steps.some((each) => TEXTS.test(each)) && !isAfterRecord);
      return (
        !isText &&
        (isAfterRecord ||
          isAfterName ||
          START_ANYTHING.test(word) ||
          (hasRecord && steps.length === 1))
      );
    }
    if (!WRITE_STEPS.has(word)) return false;
    return (
      steps.length === 1 ||
      RECORD.test(before) ||
      (stepsAfter === 1 && RECORD.test(after)) ||
      (stepsAfter === 0 && hasRecord)
    );
  });
}

/** Returns whether the path ends with an order in one word, as in "/job/shop/doWipeOutWorkspace". */
function doesOrder(steps: readonly string[]): boolean {
  const order = DOES.exec(steps.at(-1)?.replace(SCRIPT, '') ?? '')?.[1];
  return (
    order !== undefined &&
    !steps.some((step) => TITLES.test(step) || TEXTS.test(step)) &&
    readWords(wordsIn(order).join(' '), ['en']) !== 'shows'
  );
}

/** Returns whether that is a single record or the engineer, and not a list or what has one. */
const hasOneValue = (owner: string, kind: string): boolean =>
  OWN.test(owner) || (RECORD.test(owner) && !WITH_LISTS.test(kind));

/** Returns whether the path ends with a value, after what has it: "/tickets/7/priority/high". */
function setsValue(steps: readonly string[]): boolean {
  const [value = '', name = '', owner = '', kind = ''] = steps.toReversed();
  if (steps.length < 2 || RECORD.test(value) || namesView(value, ['en'])) return false;
  return (
    /^(?:on|off)$/.test(value) ||
    (name === 'set' && owner !== '') ||
    (PRESENCE.test(value) && (name === 'presence' || OWN.test(name))) ||
    (VALUES.test(name) && hasOneValue(owner, kind))
  );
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
 * Returns whether the path begins with an order and goes on with what it is for, as in
 * "/deploy/shop/production". "/job/deploy/production" is a job's page.
 */
function startsWhatFollows(steps: readonly string[], words: readonly string[]): boolean {
  const at = steps.findIndex((step) => LAST_STEPS.has(wordOf(step)));
  if (at < 0 || NAMED.test(steps[at - 1] ?? '')) return false;
  const following = steps.slice(at + 1);
  const isNamed = following.some((step) =>
    words.some((word) => word.length > 3 && step.toLowerCase().startsWith(word.slice(0, 4))),
  );
  return isNamed || following.length > 1;
}

/**
 * Returns whether the address acts on the page that links to it, as those in a wiki's history do:
 * "/wiki/shop?version=3" and "/wiki/shop/versions/3/use". Another text has an address of its own.
 */
function actsOnPage(address: string, linkingPage: string): boolean {
  if (!URL.canParse(linkingPage)) return false;
  const [to, from] = [new URL(address), new URL(linkingPage)];
  const isOneForAll = from.pathname === '/' || SCRIPT.test(from.pathname);
  if (to.origin !== from.origin || isOneForAll) return false;
  if (to.pathname === from.pathname) return to.search !== '' && to.search !== from.search;
  const [step = '', record = ''] = pathsIn(address)[0]!.toReversed();
  const isBelow = to.pathname.startsWith(`${from.pathname.replace(/\/$/, '')}/`);
  return isBelow && RECORD.test(record) && /^[a-z]+$/i.test(step);
}

/**
 * Returns whether a link with an order on it carries it out. Its address says so at the end, as in
 * "/builds/7/replay" or "?assign=me", or doesn't say what it does, as in "host?id=3&a=2". It may also
 * lead to a text with that title, or to a list of what is "Open".
 */
function carriesOutOrder(address: string, words: string, linkingPage: string): boolean {
  const { search, searchParams } = new URL(address);
  const paths = pathsIn(address);
  const [page = '', record = ''] = paths[0]!.toReversed();
  // "/pages/watch?id=7" acts on a page.
  const actsOnText =
    /^[a-z]+(?:\.\w+)?$/i.test(page) &&
    [...searchParams.keys()].some((name) => RECORD_PARAMETERS.test(name));
  const all = wordsIn(words).filter((word) => word !== '');
  const isShort = all.length <= MAX_ORDER_WORDS;
  const isHere = (isShort || VERSION.test(words)) && actsOnPage(address, linkingPage);
  const isText = !isHere && paths.some((steps) => steps.some((step) => TITLES.test(step)));
  const lastSteps = paths.flatMap((steps) => (steps.length > 1 ? steps.slice(-1) : []));
  const saysOrder = [...lastSteps, ...searchParams.keys()].some(
    (step) =>
      !READING_STEPS.test(step) &&
      !RECORD.test(step) &&
      readWords(
        step
          .replace(SCRIPT, '')
          .replace(/^(?:add|toggle)/, '')
          .replace(/[-_+]|(?<=[a-z])(?=[A-Z])/g, ' '),
        ['en'],
      ) === 'order',
  );
  if (saysOrder && (!isText || actsOnText)) return true;
  if (!isText && paths.some((steps) => startsWhatFollows(steps, all))) return true;
  if ((!isShort && !isHere) || SEARCHES.test(page)) return false;
  // A list of what belongs to a record has a plural.
  const actsOnRecord = RECORD.test(record) && !READING_STEPS.test(page) && !page.endsWith('s');
  return (actsOnRecord && !isText) || search !== '';
}

/**
 * Returns whether the address has something done to a record, to a day or to the engineer, rather than
 * being a page about it: "/day/2027-01-04/home", "/request/9?s=1". Only a link that says what it shows is
 * worth following there.
 */
export function mayChangeRecord(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const parameters = [...new URL(address).searchParams];
  const steps = pathsIn(address).findLast((path) => path.length > 0) ?? [];
  const [last = '', owner = ''] = steps.toReversed();
  const isRecord = (step: string): boolean =>
    (RECORD.test(step) && !YEAR.test(step)) || DAY.test(step);
  const isPage = (step: string): boolean =>
    READING_STEPS.test(step) || namesData(step, ['en']) || readWords(step, ['en']) === 'shows';
  const answers = parameters.some(([name, value]) => ANSWER.test(value) && !isPage(name));
  const hasRecord = parameters.some(([name]) => RECORD_PARAMETERS.test(name));
  if (answers && (hasRecord || steps.some(isRecord))) return true;
  // "/shifts/7?who=me" takes it, and "/tickets?who=me" is a list.
  if (isRecord(last) && parameters.some(([, value]) => OWN.test(value))) return true;
  const hasValues =
    [owner, ...parameters.map(([, value]) => value)].some((each) => DAY.test(each)) ||
    OWN.test(owner);
  return (
    /^[a-z]+$/i.test(last) &&
    ((hasValues && !isPage(last)) || (isRecord(owner) && isAnswer(last, ['en'])))
  );
}

/** These tell others that the engineer is there, and may turn on the camera. */
const JOINS =
  /^(?:re)?join(?! (?:\w{3,}s|date|requests \(?\d+\)?)$)(?!\p{L})|(?<!\p{L})(?:teilnehmen|beitreten)$|^(?:rejoindre|rejoignez|participer)(?!\p{L})/iu;
/** A wiki's history has such a link for each change. Others end the engineer's session. */
const UNDOES =
  /^\(?(?:undo|rückgängig(?: machen)?|annuler|défaire|(?:log|sign) ?(?:off|out)|abmelden|ausloggen|(?:se )?déconne(?:cter|xion))\)?$/iu;

/**
 * Returns whether a link with these words acts although its address doesn't say so: that of a call is only
 * its name. It may also lead to a text with that title.
 */
export function actsAnywhere(address: string, words: string): boolean {
  if (UNDOES.test(words.trim())) return true;
  if (!JOINS.test(words.trim())) return false;
  return !(
    URL.canParse(address) &&
    pathsIn(address).some((steps) => steps.some((step) => TITLES.test(step) || TEXTS.test(step)))
  );
}

/**
 * Returns whether merely following a link with these words changes something or leaves the browser.
 * "Show more" that leads to "/weeks/delete" hides what it does, whereas "How to delete weeks" leads to
 * a page about it.
 */
export function isWriteLink(
  address: string,
  words: string,
  { isOrder = false, linkingPage = '' } = {},
): boolean {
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
  if (hidesWrite || isWriteAddress(address)) return true;
  return isOrder && carriesOutOrder(address, words, linkingPage);
}
