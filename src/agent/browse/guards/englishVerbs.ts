/**
 * What tools have buttons for. Missing are words that are nouns or adjectives far more often, such as "table",
 * and verbs that only add a beginning like "re-" or an ending like "-ify".
 */
export const ENGLISH_VERBS: ReadonlySet<string> = new Set(
  `
abandon abolish abort accelerate accept accredit accuse acknowledge acquire acquit act activate
adapt add address adjourn adjudicate adjust administer admit adopt advance advise affiliate affirm
agree alarm alert align allocate allot allow alter amend amputate analyse analyze anchor annex
annotate announce annul answer append apply appoint apportion appreciate approach approve arbitrate
archive arrange arrest ask assemble assess assign assist associate attach attend attest auction
audit augment authenticate automate backdate balance ban batch begin bid bind blacklist blame blast
blend bless boost bootstrap borrow bounce boycott break bridge bring broadcast browse build bulk
bump burn bury bust buy bypass cache calculate calibrate call cancel capture carry cascade cast
catch celebrate censor challenge change charge chase chat check choose circulate cite claim clean
cleanse clear click clip clone close collate collect combine commence comment commit communicate
compact compare compel compensate compile complain complete compose compress compute concatenate
conceal concede conclude condense conduct confer configure confine confirm confiscate congratulate
connect consent consign consolidate construct consult consume contain contest continue contract
contribute control convene convert convey convince coordinate copy correct correlate cosign count
counter cover create credit cross cull cut deal debit debrief debug decide declare decline decode
decommission decouple decrease decrypt dedicate deduct defend defer define defragment degrade
delegate delete deliver demand demo demolish demote deny depart deplete deploy deport deprecate
depreciate deregister derive descend describe designate destroy detach detain detect determine
develop diagnose dial dictate dig disable disarm disband disburse discard discuss dismantle dismiss
dispatch dispense disperse dispose dispute disrupt disseminate dissociate distil distribute divert
divide do document donate double downgrade draft drag drain draw drill drive drop dump duplicate
earmark earn edit eject elect elevate eliminate email embed emit employ empty emulate enable enact
encapsulate encode encourage encrypt end endorse endow enforce engage enhance enlarge enlist enqueue
enquire enrich enrol enroll ensure enter entitle entrust enumerate equip eradicate erase escalate
escort establish estimate evacuate evaluate evict examine exchange exclude execute exempt exhaust
exit exonerate expand expedite expel expend expire explain exploit explore export expose expunge extend
extinguish extract extradite fabricate facilitate fail fast-forward fax federate feed fetch file
fill filter finance find finish fire fit fix flash flatten flip flood flush focus fold follow forbid
force forfeit forget forgive format formulate forward free freeze fulfil fulfill furlough furnish
fuse garnish gather generate get give go grab grant greet grow guarantee guard guide hack halt halve
handle hang harden harness harvest hash haul heal help hibernate hide highlight hijack hire hoist
hold hook hurry hydrate ignore impersonate implement import impose impound improve incinerate
include incorporate increase indent indicate induct infect infer infiltrate inflate inform ingest
inherit initiate inject insert inspect install instantiate institute instruct insure integrate
intercept interpolate interpret interrupt introduce invalidate invent invert invest investigate
invite invoice invoke isolate issue iterate jettison join jump jumpstart junk keep kick kill knock
label launch launder lay learn lease leave lend let leverage levy liberate licence license lift like
limit link liquidate list listen load locate lock lodge log look loop lose love lower mail maintain
make manage mandate manipulate manufacture map mark marry mask match measure mediate meet mend
mention mentor merge message migrate mirror mitigate mix mock moderate monitor motivate mount move
multiply mutate mute name narrow navigate negotiate nest nominate notice nudge nuke obfuscate
observe obstruct obtain occupy offboard offer offload offset omit onboard open operate oppose opt
orchestrate order orphan oust outsource override overrule pack package pad padlock paginate paint
pardon park parse participate partition pass paste pause pay perform permit permute persist phone
photocopy pick ping pinpoint place plan play pledge poke poll pop populate post postpone predict
preempt prefer preheat prepare prescribe present press print probe proceed proclaim procure produce
prohibit prolong promote prompt proofread propagate propose prosecute protect provide prune publish
pull pump punish purchase purge pursue push put quarantine quash query queue quiet quit quote raid
raise reach read rebase reboot receive recommend recommission reconcile recondition record recoup
recruit recycle redact redeem redo reduce refer refine reflect refresh refund register regroup
regulate rehearse reimburse reindex reinforce reinstate reject relegate relieve relinquish remand
remedy remember remind remit remodel render renew rent repair repeal repeat rephrase replenish
replicate reply report reposition represent reprieve reprimand reprocess request require requisition reroute
rescind rescue reside respond restock restrict restructure resume resurrect retain retire retool
retract retrieve retrofit reveal reverse revert revise revive revoke rewind rewire reword rinse roll
rotate round run rush sack sacrifice safeguard salvage sanction satisfy save scan scatter schedule
scramble scrap scrape screen scrub seal search secure see seek select sell send separate sequester
serve set settle sever share sharpen shelve shield shift shorten shortlist show shred shrink shuffle
shut sideline sign signal simulate skip slash slice snap snatch snooze solicit solve sort spawn
speak spell spill spin splice split sponsor spray spread squash squeeze stab stack stamp staple
start stash state steal steer step stick stimulate stop store streamline stress stretch strike strip
study subcontract subdivide sublet submit subpoena subscribe substantiate substitute subtitle
subtract sue suggest summon sunset superimpose supersede supplement supply support suppress
surcharge surrender suspend sustain swap sweep switch sync tabulate tackle tag tailor take tamper
tap teach tear telephone tell terminate test tether thank thaw throttle throw tick tidy tie tighten
tip titrate toggle topple toss touch tow track train transact transcode transcribe transfer
transform translate transliterate transmit transmute transplant transport transpose trap trash treat
trigger trim triple troubleshoot truncate trust try tune turn tweak tweet typeset unblock undelete
undeploy underline undertake underwrite undo unify unite unpin untangle unwind upcycle update
upgrade upsert urge use vacate vaccinate vacuum validate vary vault vend vent ventilate vet veto
view visit void volunteer vote vouch wait waive wake warm warn wash waste watch weigh welcome weld
whitelist widen wipe withdraw withhold work wrap write yank yield zap zero zip zoom
`
    .trim()
    .split(/\s+/),
);
