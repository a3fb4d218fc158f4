/*
 * Gathers the same recorded cases with a baseline and a candidate and shows how they differ. The
 * run turns flags into two setups of model, prompt, identity and thinking budget, while both sides
 * share the connectors, the repository services and the copied archive. runGatherAb does the work
 * and reports after a case, so that the file on disk grows with the run. The comparison is printed
 * before the closing checks, which can still make the command fail.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { findPartition } from '../../data/memory/partitionFolder.ts';
import type { ProjectIdentity } from '../../data/prompts/projectIdentityBlock.ts';
import { asUserId, type UserId } from '../../shared/ids.ts';
import { asRecord, textField } from '../../shared/input.ts';
import { readJsonFile } from '../../shared/jsonFile.ts';
import { defaultUserDataFolder } from '../../shell/userDataFolder.ts';
import {
  DEFAULT_BASELINE_GATHER_MODEL,
  DEFAULT_CANDIDATE_GATHER_MODEL,
  runGatherAb,
} from '../gather/gatherAb.ts';
import { renderGatherAb } from '../gather/gatherAbText.ts';
import { assertVerdict, readCasesToRun } from '../gather/gatherCases.ts';
import {
  createAbConnectors,
  createAbKeyStore,
  createAbRepoServices,
} from '../sources/liveSources.ts';
import { snapshotMemory } from '../sources/memoryCopy.ts';
import { findMemory } from '../sources/memoryTarget.ts';
import { readCount, readNumber, runCommand } from '../toolkit/commandLine.ts';
import { newReportFile } from '../toolkit/reportFile.ts';
import { googleKey } from '../toolkit/toolKeys.ts';

/**
 * Printed when neither a connector nor a repository is available. It is a warning only; the run
 * goes on.
 */
const UNGROUNDED = `
  ⚠️  UNGROUNDED RUN — no connector creds resolved and no --repo-root.
      search_jira/search_confluence/slack_search/grep will no-op,
      so the "candidate dropped a material source" gate is NOT tested (this is
      exactly the first A/B's failure). Supply --creds <file> and/or --repo-root.
`;

/**
 * Shown when an identity file is refused. It would pass readIdentity itself: the origin is
 * override, the text isn't blank and historical is a list.
 */
const IDENTITY_EXAMPLE =
  '{"origin": "override", "overrideText": "I work on orders", "dominant": null, "historical": []}';

await runCommand({
  path: import.meta.filename,
  about: `Does a cheaper model lose cards? Gathers each recorded case with two models, and shows what they
cost and which cards only one of them made. It can also compare two prompts, identities or thinking
budgets. Needs a Google key in GOOGLE_API_KEY.`,
  flags: {
    cases: { value: 'FILE', help: 'the recorded cases; required' },
    baseline: { value: 'MODEL', help: `the current model (${DEFAULT_BASELINE_GATHER_MODEL})` },
    candidate: {
      value: 'MODEL',
      help: `the model to compare with it (${DEFAULT_CANDIDATE_GATHER_MODEL})`,
    },
    maxTurns: { value: 'NUMBER', isNumber: true, help: 'maximum turns per run' },
    out: { value: 'FOLDER', help: 'folder for the report (bakeoff-runs/gather-ab)' },
    creds: { value: 'FILE', help: 'credentials of the work tools (KELVO_AB_CREDS_FILE)' },
    'repo-root': { value: 'FOLDER', help: 'a git working tree for the repository tools' },
    'baseline-prompt': { value: 'FILE', help: 'the baseline’s system prompt (the built-in one)' },
    'candidate-prompt': { value: 'FILE', help: 'the candidate’s system prompt (the built-in one)' },
    identity: { value: 'FILE', help: 'a project identity that only the candidate gets' },
    'baseline-thinking': { value: 'TOKENS', help: 'the baseline’s thinking budget, or "default"' },
    'candidate-thinking': {
      value: 'TOKENS',
      help: 'the candidate’s thinking budget, or "default"',
    },
    'meetings-user': {
      value: 'ID',
      help: 'whose memory to search for earlier meetings; a copy is used',
    },
    'meetings-root': { value: 'FOLDER', help: 'the folder with all memories (Kelvo’s own)' },
  },
  failure: '[gather-ab] failed:',
  async run({ cases: casesFile, out, identity: identityFile, creds, ...more }) {
    if (!casesFile) throw new Error('missing --cases <gatherCases.json>');
    const googleApiKey = googleKey();
    if (!googleApiKey) throw new Error('GOOGLE_API_KEY required (both gather models are Gemini)');
    const cases = await readCasesToRun(casesFile);
    const maxTurns = readCount(more.maxTurns, '--maxTurns');
    // Read before anything is opened, so a bad budget stops the command early.
    const thinking = {
      baseline: readThinking(more['baseline-thinking']),
      candidate: readThinking(more['candidate-thinking']),
    };
    // An empty text falls back to the default model too, which ?? would not do.
    const baselineModel = more.baseline || DEFAULT_BASELINE_GATHER_MODEL;
    const candidateModel = more.candidate || DEFAULT_CANDIDATE_GATHER_MODEL;
    console.log(`[gather-ab] ${cases.length} cases · ${baselineModel} vs ${candidateModel}`);

    const keyStore = createAbKeyStore(creds);
    const repoRoot = more['repo-root'];
    const repoServices = repoRoot ? await createAbRepoServices(repoRoot) : undefined;
    const services = keyStore.configured();
    // One of the two sources is enough to avoid the warning. With just a repository, the line
    // below shows "none" for the connectors, followed by the codebase.
    if (services.length === 0 && !repoServices) console.error(UNGROUNDED);
    else {
      console.log(
        `  grounding: connectors [${services.join(', ') || 'none'}]${repoRoot ? ` + codebase(${repoRoot})` : ''}`,
      );
    }
    const prompts = { baseline: more['baseline-prompt'], candidate: more['candidate-prompt'] };
    // Says nothing when both sides use the built-in prompt. If only one file was given, the other
    // side is shown as built-in.
    if (prompts.baseline || prompts.candidate) {
      console.log(
        `  prompt A/B: baseline=${prompts.baseline ?? '(built-in)'} · candidate=${prompts.candidate ?? '(built-in)'}`,
      );
    }
    const identity = identityFile ? await readIdentity(identityFile) : undefined;
    if (identity) {
      // An identity test should change one thing. If the models differ as well, a difference in
      // cards can't be put down to the identity, so the printed line says so.
      const differing =
        baselineModel === candidateModel
          ? ''
          : '  ⚠️ models DIFFER — identity is not the only variable';
      // An identity whose dominant is null has no prefix to show and appears as free text.
      console.log(
        `  identity A/B: baseline=OFF · candidate=${identity.dominant?.prefix ?? '(free text)'}${differing}`,
      );
    }
    // Undefined without --meetings-user, and the gathering then runs without an archive.
    const archive = await openArchive(asUserId(more['meetings-user']), more['meetings-root']);

    // Both model names go into the file name, so reports on different pairs can be told apart in
    // one folder.
    const file = newReportFile(
      out ?? join('bakeoff-runs', 'gather-ab'),
      `report-${baselineModel}-vs-${candidateModel}`,
    );
    // With --identity, the candidate gets the identity and the baseline gets null, which was
    // printed above as OFF. Without it, both get undefined and neither side differs in this
    // respect. The sources, the archive and the turn limit are given once, for both sides.
    const report = await runGatherAb(cases, {
      googleApiKey,
      baseline: {
        model: baselineModel,
        gatherSystemPrompt: readPrompt(prompts.baseline),
        projectIdentity: identity && null,
        thinkingBudget: thinking.baseline,
      },
      candidate: {
        model: candidateModel,
        gatherSystemPrompt: readPrompt(prompts.candidate),
        projectIdentity: identity,
        thinkingBudget: thinking.candidate,
      },
      sources: { connectors: createAbConnectors(keyStore), repoServices },
      archive,
      maxTurns,
      // `known` holds the cases finished so far, the newest one last. Writing it each time keeps
      // earlier cases if the run stops. After the third of ten cases, the line starts with 3/10.
      async onCase(known) {
        await file.write(known);
        console.log(`  ${known.cases.length}/${cases.length} ${known.cases.at(-1)?.caseId}`);
      },
    });
    // True only if the thinking budget is the single difference, such as 0 against "default" with
    // the same model and prompts and no identity. The prompts are compared by path, not by
    // content.
    const isOnlyThinking =
      thinking.baseline !== thinking.candidate &&
      baselineModel === candidateModel &&
      prompts.baseline === prompts.candidate &&
      !identity;
    console.log(renderGatherAb(report, isOnlyThinking));
    console.log(`\n  artifact (both cards + full diff): ${file.path}`);
    // Fewer cases than were asked for means an early stop. The partial comparison has been printed
    // and saved by now, so it isn't lost with the error.
    if (report.cases.length < cases.length) {
      throw new Error(
        'stopped early: one of the models can’t be used, and running only the other would waste money',
      );
    }
    assertVerdict(cases, report.totals.compared);
  },
});

/**
 * A missing flag gives undefined, which is kept apart from the word "default", in any case of
 * letters. Zero is a valid budget, a fraction is rounded down (1024.7 becomes 1024), and a
 * negative number throws.
 */
function readThinking(text: string | undefined): number | 'default' | undefined {
  if (text === undefined) return undefined;
  if (text.trim().toLowerCase() === 'default') return 'default';
  const budget = readNumber(text);
  if (budget !== undefined && budget >= 0) return Math.floor(budget);
  throw new Error(`--*-thinking must be "default" or a non-negative number, got "${text}"`);
}

/**
 * Returns undefined without a path, which leaves the built-in prompt in place. A file with nothing
 * but white space throws, because the run would otherwise go ahead without instructions. The text
 * is returned untrimmed.
 */
function readPrompt(path: string | undefined): string | undefined {
  const text = path && readFileSync(path, 'utf8');
  if (path && !text?.trim()) throw new Error(`${path} is empty`);
  return text;
}

async function readIdentity(path: string): Promise<ProjectIdentity> {
  const content = await readJsonFile(path);
  const { origin, dominant, historical, overrideText } = asRecord(content);
  // An override speaks through its free text, other identities through the prefix of their
  // dominant project. Only the one that applies is checked.
  const says = origin === 'override' ? overrideText : textField(dominant, 'prefix');
  // An identity that says nothing would leave both sides the same.
  if (typeof says !== 'string' || !says.trim() || !Array.isArray(historical)) {
    throw new Error(`${path} isn't a project identity, such as ${IDENTITY_EXAMPLE}`);
  }
  // The cast is needed because the content is plain JSON. The checks above cover the text and
  // `historical`; other fields pass through as they are.
  return content as unknown as ProjectIdentity;
}

/**
 * Opens a copy of one user's memory. Without a user there is no archive, and a root given alone is
 * refused instead of being silently ignored.
 */
async function openArchive(userId: UserId | undefined, givenRoot: string | undefined) {
  if (!userId) {
    if (givenRoot) throw new Error('--meetings-root needs --meetings-user');
    return undefined;
  }
  const root = givenRoot ?? join(defaultUserDataFolder(process.env), 'memory');
  // If no partition is found for the user, the folder named after the id is tried.
  const folder = findPartition(root, userId) ?? join(root, userId);
  // The gathering works on a snapshot, not on the user's own store.
  const archive = await snapshotMemory(findMemory(join(folder, 'store.db'), userId));
  // Only the first eight characters of the id reach the console.
  console.log(
    `  archive: on-device store for ${userId.slice(0, 8)} (list_recent_meetings enabled)`,
  );
  return archive;
}
