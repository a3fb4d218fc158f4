/*
 * Measures how well a model uses the lookup tools by asking it fixed questions about invented Jira
 * and Confluence data. The real tool definitions are bound to fake connectors, which record calls
 * in a log shared with the main loop. For each question the loop empties the log, asks the model,
 * scores the answer against the logged calls and writes all results so far. Questions run one
 * after another, since a shared log couldn't tell the calls of two questions apart.
 */
import { join } from 'node:path';

import { resolveLocalBaseUrl } from '../../core/providers/local/client.ts';
import { bindTools } from '../../core/run/bindTools.ts';
import { KELVO_TOOLS } from '../../core/tools/registry.ts';
import { shortToolName, TOOL_NAME_PREFIX } from '../../core/tools/toolTypes.ts';
import { askModel } from '../toolcall/askModel.ts';
import {
  createFakeConfluence,
  createFakeJira,
  FIXTURE_CREDS,
  type FixtureCallLog,
  loadWorld,
} from '../toolcall/fakeConnectors.ts';
import { loadProfile, readQuestions } from '../toolcall/fixtureQuestions.ts';
import { renderScore, scoreToolCalls, type ToolCallScore } from '../toolcall/scoreToolCalls.ts';
import { readCount, runCommand } from '../toolkit/commandLine.ts';
import { newReportFile } from '../toolkit/reportFile.ts';

/**
 * Short names, without the prefix that the registry uses. bindFixtureTools adds it.
 */
const BENCH_TOOLS = ['search_jira', 'get_jira_ticket', 'search_confluence', 'get_confluence_page'];
const RESULTS = join(import.meta.dirname, '../toolcall/results');
/**
 * Kept as JSON text because the key store below hands out credentials as a string.
 */
const CREDENTIALS = JSON.stringify(FIXTURE_CREDS);

await runCommand({
  path: import.meta.filename,
  about: `Does a model look things up well? Asks a model server questions about an invented issue tracker and
wiki, with Kelvo's own tools, and counts turns, calls in one turn and invented facts.`,
  flags: {
    base: { value: 'URL', help: 'the server’s address (KELVO_LOCAL_BASE_URL, or port 8080)' },
    model: { value: 'MODEL', help: 'its model (local)' },
    profile: { value: 'NAME', help: 'the model’s profile in modelProfiles.json (shipped)' },
    label: { value: 'TEXT', help: 'name of this run (unlabelled)' },
    maxTurns: { value: 'NUMBER', isNumber: true, help: 'maximum turns per answer (12)' },
    only: { value: 'ID', help: 'only this question' },
    rep: { value: 'TAG', help: 'added to the file’s name, to keep several runs' },
    out: { value: 'FOLDER', help: 'folder for the results (src/devTools/toolcall/results)' },
  },
  failure: '[toolcall] failed:',
  async run({ maxTurns, only, rep, out = RESULTS, ...more }) {
    const { base = resolveLocalBaseUrl(), model = 'local', profile = 'shipped' } = more;
    // The profile is always part of the label, so runs of one model under different profiles stay
    // distinct. Without options it is unlabelled_shipped.
    const label = `${more.label ?? 'unlabelled'}_${profile}`;
    const defaultCap = readCount(maxTurns, '--maxTurns') ?? 12;
    const { overrides, sampler, known } = loadProfile(model, profile);
    console.log(
      `profile=${profile} known=${known} overrides=${JSON.stringify(overrides)} sampler=${JSON.stringify(sampler)}`,
    );
    const log: FixtureCallLog = { calls: [] };
    const tools = bindFixtureTools(log);
    const questions = readQuestions(only);

    // For example, --label a --only q1 --rep 2 gives toolcall_a_shipped_q1_rep2.
    const name = `toolcall_${label}${only ? `_${only}` : ''}${rep ? `_rep${rep}` : ''}`;
    const file = newReportFile(out, name);
    const results: ToolCallScore[] = [];
    let failures = 0;
    for (const question of questions) {
      // Emptied in place, because the fake connectors were given this log object. The scorer
      // receives the same array, so a score must hold its own figures and not the array, which is
      // emptied again in the next round.
      log.calls.length = 0;
      const startedAt = performance.now();
      // A question's own limit wins over --maxTurns, which in turn wins over 12.
      const turnCap = question.maxTurns ?? defaultCap;
      const asked = await askModel({ base, model }, tools, question.question, turnCap);
      // A failed question is counted but still scored and written. Its answer then holds the text
      // that is printed after FAILED.
      if (asked.failed) failures += 1;
      const wallMs = performance.now() - startedAt;
      const score = scoreToolCalls({ question, asked, calls: log.calls, label, turnCap, wallMs });
      results.push(score);
      // Writes the whole list after each question, so an interrupted run keeps what it has.
      // Missing options are stored as null, since JSON would drop an undefined field.
      await file.write({
        label,
        model,
        base,
        profile,
        overrides,
        sampler,
        only: only ?? null,
        rep: rep ?? null,
        results,
      });
      console.log(renderScore(score) + (asked.failed ? `\n    FAILED: ${score.answer}` : ''));
    }
    console.log(`-> ${file.path}`);
    // One answered question is enough for the run to succeed. If the list of questions is empty, 0
    // equals 0 and this throws as well.
    if (failures === questions.length) throw new Error('no question was answered');
  },
});

/**
 * Returns the bench's tools, with made-up data. Throws if one is missing, since that would look like a
 * model that doesn't call it.
 */
function bindFixtureTools(log: FixtureCallLog) {
  const world = loadWorld();
  const tools = bindTools(
    KELVO_TOOLS,
    BENCH_TOOLS.map((name) => TOOL_NAME_PREFIX + name),
    {
      connectors: {
        keyStore: {
          // Only the two services of the bench have credentials. For any other the store answers
          // null, as if it had not been configured.
          get: (service) => (service === 'jira' || service === 'confluence' ? CREDENTIALS : null),
        },
        jira: createFakeJira(world, log),
        confluence: createFakeConfluence(world, log),
      },
    },
  );
  // Comparing the counts is enough to notice a tool that was not bound, and the message lists both
  // sets of names to show which one it was.
  if (tools.length !== BENCH_TOOLS.length) {
    const found = tools.map(({ name }) => shortToolName(name)).join(',');
    throw new Error(`toolbelt mismatch: wanted ${BENCH_TOOLS.join(',')} got ${found}`);
  }
  return tools;
}
