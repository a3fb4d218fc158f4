/**
 * Decides from a word alone whether it may be the verb that begins an order. The word is tried
 * twice, as it stands and with a beginning such as "re-" cut off, and one hit in either form is
 * enough. A form counts if it is in the plain list, has one of the typical endings, or is in the
 * list of words that are also nouns. Only that last way depends on the page's language: "filter"
 * counts on an English page, but not on another. Lists and patterns are all in lower case, so
 * callers have to pass the word in lower case too.
 */
const setOf = (words: string): ReadonlySet<string> => new Set(words.trim().split(/\s+/));

/** Verbs that tools have buttons for. Those with a common beginning or ending are recognised by that. */
const VERBS = setOf(`
abandon abolish abort accept ack acknowledge act adapt add adjourn adjust administer adopt advance advise affirm agree align
allot allow alter amend analyse analyze announce annul answer apply appoint approach approve archive arrange ask assemble assess
assign assist attach attend attest back-up backfill become begin bill bind blame blend blink boost bootstrap borrow break bridge bring build
bulk bump buy bypass call cancel capture carry catch censor change chase checkout cherry-pick choose clean clear click clone
close collect combine commence compact compare compile complain complete compute condense conduct configure confirm connect
consent consign consult contain continue contribute convey copy cordon correct counter crop cross dead-letter debrief debug
decide declare decline decode decommission decouple decrease decrypt deduct dedupe defend define defragment degrade delete
deliver demolish demote deny depart deploy deposit derive descend destroy detach detect determine develop diagnose disable
disarm disburse discard discuss dismantle dismiss dispense dispute disrupt distribute divide do double downgrade drag drain draw
drop dump earmark edit eject elect embed emit employ empty enable enact encode encourage encrypt endorse enforce engage enhance
enlarge enlist enqueue enrich enrol enroll ensure enter entitle equip erase escort establish evict examine exec execute exempt
exit expand expedite expel expire explain exploit explore export expunge extend extinguish extract fail fast-forward favorite
favourite fetch fill finish fire fix flatten flip flood flush fold follow forbid force forfeit forget forgive forward free
freeze fulfil fulfill gather get give go grab hack halt halve hand handle hang harden harvest hash hide highlight hire hold hook
hotfix ignore implement import impound improve increase indent induct inform ingest inherit input insert inspect install
intercept interrupt invest invite jettison join jump keep kick kill launch launder learn lease lend let leverage levy like lock lower
maintain make manage mandate meet mention merge mirror mock move multiply mute nudge nuke occupy offboard offload offset omit
onboard open opt orphan oust outsource override overrule pad padlock pardon parse partition paste pause pay perform persist pick
ping place pledge pop postpone preheat prepare proceed procure prohibit promote proofread prosecute protect provide prune
publish pull pump purge pursue push put quarantine quash quiesce quiet quit raise read rebase recommend recommission reconcile
recondition recoup recruit recuse recycle redact redeem redirect redo refine refresh reimburse reindex reinforce remand remind
remit render renew repeal repeat rephrase replenish reposition reroute rescind respond restock restrict restructure resurrect
retire retract retrieve reveal reverse revise revive rewind rewire reword ring rsvp run sanction save say scan scramble scrap scrape
scrub seal secure seek select sell send separate sequester serve set settle sever sharpen shelve shorten shortlist show shred
shrink shuffle shut skip slash snap snooze solve spawn spin spray squash stake start stash steer stop stow strip subcontract
subdivide submit subpoena substitute subtract sudo suggest summon sunset supersede supplement supply surrender sustain swap
sweep swipe sync take tap tear tell test tether thank thaw throttle throw tick tidy tighten toggle transcode transform treat triage
trim triple troubleshoot try tune tweak typeset underline underwrite undo unify unite unwind upgrade upsert use vacuum vary vet
veto void vouch waive wake warm warn wash weigh welcome widen wipe withdraw withhold wrap write yank yield zap zero zip zoom
`);
/** Verbs that are nouns just as often, as in "Order value". */
export const ALSO_NOUNS = setOf(`
alarm alert appeal audit award balance ballot ban batch bid block book bookmark boot bounce broadcast build bundle burn cache
cap cast challenge charge chat check claim clip comment commit contact contest contract control count cover credit cut deal
debit demand demo design dial document draft drill drive email end exchange fax feed file filter fit flag flash focus fork
format fund grant guard guide help invoice issue label leave licence license lift limit link list load log loop mail map
mark mask match message monitor mount name notice offer order pack package page pair park pass patch permit phone pin plan play
plug poll post press print process prompt provision purchase query queue quote rate reach record refund register release rent
repair reply report request review reward roll round run scale schedule screen search seed share shield shift ship sign signal
silence snapshot sort spill split sponsor stack stage stamp star start stick store support surcharge switch tag test ticket tie
tip tow track trade train transfer transition transport trap trash trigger trust turn vent volunteer vote wait watch work
`);
/** These are nouns in German or French, too. */
const COGNATES =
  /^(?:alarm|audit|cache|charge|chat|comment|commit|contact|demo|design|document|email|file|filter|format|guide|label|link|log|mail|message|monitor|name|notice|page|plan|post|prompt|provision|quote|rate|service|signal|snapshot|stage|support|tag|ticket|train|transport|vote)$/;
/**
 * Cutting this off lets the lists do without derived verbs: "redeploy" becomes "deploy", and
 * "re-run" becomes "run". Words that start like those in the first group stay whole, because their
 * rest would wrongly count: "output" would leave "put", and "unread" would leave "read". At least
 * three letters must remain, so "redo" isn't cut and needs its own entry in the list. Only one
 * beginning is removed. The check for cognates still sees the whole word, so "redesign" counts on
 * a German page through "design", while "design" itself doesn't.
 */
const BEGINNINGS =
  /^(?!design|discount|forecast|outline|output|overview|prefix|release|unread)(?:auto|counter|de|dis|down|fore|inter|mis|out|over|pre|re|un|under|up)-?(?=[a-z]{3})/;
/**
 * Each pattern has to match the whole word, and one match is enough. The minimum of three letters
 * before an ending keeps out short nouns: "update" has "upd" before "ate" and passes, while "date"
 * and "size" fail. The exceptions only stop the pattern they stand in, so "checkout" still counts
 * because the list of verbs has it. In the last pattern, the letter before the stem tells verbs
 * from nouns and adjectives: "reject" and "inject" pass, but not "project" or "subject"; "convert"
 * passes, but not "covert"; "compose" passes, but not "purpose". A new ending needs the same test
 * against common nouns, or harmless labels would be taken for orders.
 */
const ENDINGS: readonly RegExp[] = [
  // "Activate", but not "Private" or the German "Zertifikate"
  /^(?!(?:accur|adequ|altern|candid|certific|clim|corpor|(?:inter|im)medi|mand|priv|templ|ultim)ate)[a-z]{3,}(?<!ik|rm|rr|[nx]d|mon|riv|ult|gg|par)ate$/,
  /^(?!enterprise|exercise|expertise|franchise|otherwise|premise|\w*weise)[a-z]{3,}(?:ify|i[sz]e)$/,
  /^(?!call|check|fall|feed|lay|play|time)[a-z]{3,}(?:back|over|out)$|^(?:log|sign)-?(?:in|out|off)$|^(?:allow|black|block|deny|white)list$/,
  /^[a-z]+(?:duce|ceive|scribe|[dns]mit|voke|[^o]vert|struct|clude|sume|solve|[^r]pose|quire|[^x]press|pend|claim|[eb]tain|[ents]fer|[enr]ject)$/,
];

/** Returns whether an order may begin with the word, on a page in English or another language. */
export const isEnglishVerb = (word: string, isEnglish = true): boolean =>
  [word, word.replace(BEGINNINGS, '')].some(
    (each) =>
      VERBS.has(each) ||
      ENDINGS.some((ending) => ending.test(each)) ||
      (ALSO_NOUNS.has(each) && (isEnglish || !COGNATES.test(word))),
  );
