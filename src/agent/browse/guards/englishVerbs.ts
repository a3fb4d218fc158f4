const setOf = (words: string): ReadonlySet<string> => new Set(words.trim().split(/\s+/));

/** Verbs that tools have buttons for. Those with a common beginning or ending are recognised by that. */
const VERBS = setOf(`
abandon abolish abort accept ack acknowledge act adapt add adjourn adjust administer admit adopt advance agree align
allot allow alter amend analyse analyze announce annul answer apply appoint approach approve archive arrange ask
assemble assess assign assist attach attend attest backfill batch begin bind blacklist blame blend boost bootstrap
borrow break bridge bring build bulk bump buy bypass call cancel capture carry catch censor change chase cherry-pick
choose clean clear click clone close collect combine commence compact compare compile complain complete compute
conduct configure confirm connect consent consign consult contain continue contribute convey copy cordon correct
counter cross dead-letter debrief debug decide declare decline decode decommission decouple decrease decrypt deduct
defend define defragment degrade delete deliver demolish demote deny depart deploy deregister derive descend destroy
detach detect determine develop diagnose disable disarm disburse discard discuss dismantle dismiss dispense dispute
distribute divert divide do double downgrade drag drain draw drop dump earmark edit eject elect embed emit employ
empty enable enact encode encourage encrypt endorse enforce engage enhance enlarge enqueue enrich enrol enroll ensure
enter erase establish evict examine exec execute exempt exit expand expedite expire explain exploit explore export
expose extend extract fail fast-forward favorite favourite fetch fill finish fire fix flatten flip flush fold follow
force forfeit forget forgive forward free freeze fulfil fulfill gather get give go grab hack halt handle hang harden
hash hide highlight hire hold hook hotfix ignore implement import impose improve increase indent inform ingest inherit
insert inspect install intercept interrupt invert invest invite join jump keep kick kill launch learn let leverage
like lower maintain make manage mandate mention merge move multiply mute nuke occupy offboard offload offset onboard
open opt orphan outsource override overrule pack pad padlock parse partition paste pause pay perform pick ping place
pledge pop postpone prepare proceed procure promote proofread protect provide prune publish pull pump purge pursue
push put quarantine quiet quit read rebase recommend recommission reconcile recondition recoup recruit recycle redact
redeem redo refine refresh reimburse reindex remind remit render renew repeal repeat rephrase replenish reposition
reprocess reroute rescind respond restock restrict restructure retain retire retract retrieve reveal reverse revert
revive rewind rewire reword rsvp run sanction save scan scramble scrap scrape scrub secure seek select sell send serve
set settle sharpen shelve shortlist show shred shrink shuffle shut skip slash snap snooze solve spawn squash start
stash stop strip subcontract submit subpoena substitute subtract sudo sunset supplement swap sweep sync take tap tell
test thaw throttle throw tick tidy tighten toggle transcode transform triage trim triple troubleshoot try tweak
typeset undelete undeploy underline underwrite undo unwind upgrade upsert vacuum vary vet void vouch waive wake warn
welcome whitelist widen wipe withdraw withhold wrap write yank zap zero zip zoom
`);
/** Verbs that are nouns just as often, as in "Order value". In other languages, they only are nouns. */
const ALSO_NOUNS = setOf(`
alarm alert appeal audit award balance ballot ban bid block book bookmark boot bounce broadcast build bundle burn
cache cap cast challenge charge chat check claim clip comment commit contact contest contract control count cover
credit cut deal debit demand demo design dial document draft drill drive email end exchange fax feed file filter fit
flag flash focus fork format grant guard guide help invoice issue label leave licence license lift limit link list
load lock log loop mail map mark mask match message monitor mount name notice offer order package page pair park pass
patch permit phone pin plan play plug poll post press print prompt provision purchase query queue quote rate reach
record refund register release rent repair reply report request review reward roll round run scale schedule screen
search seed share shield shift ship sign signal silence snapshot sort spill split sponsor stack stage stamp star start
stick store support surcharge switch tag test ticket tie tip tow track trade train transfer transport trap trash
trigger trust turn use vault vent volunteer vote wait watch work
`);
const BEGINNINGS =
  /^(?!design|forecast|outline|output|overview|prefix|release|unread)(?:(?:auto|counter|de|dis|down|fore|inter|mis|out|over|pre|re|un|under|up)-?(?=[a-z]{3}))+/;
const ENDINGS: readonly RegExp[] = [
  // "Activate", but not "Private" or the German "Zertifikate"
  /^(?!(?:accur|adequ|altern|candid|certific|clim|corpor|(?:inter|im)medi|mand|priv|templ|ultim)ate)[a-z]{3,}(?<!ik|rm|rr|mon|riv|ult|gg|par)ate$/,
  /^(?!call|check|fall|feed|lay|play|time)[a-z]{3,}(?:back|over|out)$|^(?:log|sign)-?(?:in|out|off)$|^(?:allow|black|block|deny|white)list$/,
  /^[a-z]+(?:duce|ceive|scribe|[dns]mit|voke|[^o]vert|struct|clude|sume|solve|[^r]pose|quire|[^x]press|pend|claim|[eb]tain|[ents]fer|[er]ject)$/,
];
/** Other languages have nouns like these. */
const ENGLISH_ENDINGS =
  /^(?!enterpr|exerc|expert|franch|merchand|otherw|prem|prom)[a-z]{3,}(?:ify|i[sz]e)$/;

export const isAlsoNoun = (word: string): boolean => ALSO_NOUNS.has(word);

/** Returns whether an order may begin with the word, on a page in English or another language. */
export function isEnglishVerb(word: string, isEnglish = true): boolean {
  const rest = word.replace(BEGINNINGS, '');
  if (isEnglish && (ALSO_NOUNS.has(word) || ENGLISH_ENDINGS.test(word))) return true;
  if (rest !== word && ALSO_NOUNS.has(rest)) return true;
  return [word, rest].some((each) => VERBS.has(each) || ENDINGS.some((end) => end.test(each)));
}
