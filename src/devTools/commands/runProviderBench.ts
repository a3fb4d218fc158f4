/*
 * Replays recorded windows through the models of a chosen provider and reports cost and findings
 * next to the live model's. The run checks flags and keys first, then reads the corpus and turns
 * the models and efforts into a list of engines. It describes each stage to runStages, leaving
 * undefined the ones that weren't asked for. The report and its summary are saved before the
 * command fails over a stage without answers.
 */
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';

import { createOpenAITranscribe } from '../../agent/asr/services/openaiTranscription.ts';
import { kelvoCorpusRoot } from '../../data/recording/corpusRoot.ts';
import type { ReasoningEffort } from '../../models/modelTable.ts';
import { envText } from '../../shared/env.ts';
import { replaceFile } from '../../shared/settingsFile.ts';
import { renderBenchSummary } from '../providerBench/benchSummary.ts';
import { readBenchCorpus } from '../providerBench/benchWindows.ts';
import { runStages } from '../providerBench/runStages.ts';
import { createAbRepoServices } from '../sources/liveSources.ts';
import { readCount, readList, readNumber, runCommand } from '../toolkit/commandLine.ts';
import { newReportFile } from '../toolkit/reportFile.ts';
import { anthropicKey, googleKey } from '../toolkit/toolKeys.ts';

/**
 * Two of these stand for several stages: brain runs detect and gather, and all adds asr to them.
 */
const STAGES = ['detect', 'gather', 'brain', 'asr', 'all'] as const;
const BRAIN_PROVIDERS = ['openai', 'anthropic', 'google'] as const;
/**
 * The word "default" isn't in this list, because parseEffort turns it into undefined.
 */
const EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh'] as const;
/**
 * Kept as one text with commas, so that it can be shown in the help and is split by namesIn just
 * like a typed value.
 */
const OPENAI_MODELS = 'gpt-5.4-nano,gpt-5.4-mini,gpt-5.4';

await runCommand({
  path: import.meta.filename,
  about: `What would these meetings have cost with another provider, and what would it have found? Runs
recorded windows through other providers' models, and compares the results with the live model's.
Uses the keys in OPENAI_API_KEY, GOOGLE_API_KEY and ANTHROPIC_API_KEY.`,
  flags: {
    stage: { value: 'STAGE', help: `${STAGES.join(', ')} (all)` },
    brainProvider: { value: 'NAME', help: `${BRAIN_PROVIDERS.join(', ')} (openai)` },
    dumps: {
      value: 'FOLDER',
      help: 'recorded windows, such as ~/Kelvo/live-captures (~/Kelvo/provider-eval-corpus)',
    },
    models: { value: 'A,B', help: `the models to compare (${OPENAI_MODELS})` },
    efforts: { value: 'A,B', help: `default, ${EFFORTS.join(', ')}; OpenAI only (default)` },
    geminiGather: { value: 'MODEL', help: 'the model for the reference cards (gemini-3.5-flash)' },
    asrModel: { value: 'MODEL', help: 'the transcription model (gpt-4o-transcribe-diarize)' },
    asrPerMin: { value: 'USD', isNumber: true, help: 'its price per minute of audio (0.006)' },
    asrSample: { value: 'NUMBER', isNumber: true, help: 'number of windows to transcribe (40)' },
    repoRoot: { value: 'FOLDER', help: 'a git working tree for the repository tools' },
    detectLimit: {
      value: 'NUMBER',
      isNumber: true,
      help: 'number of windows to search for topics (all)',
    },
    gatherLimit: { value: 'NUMBER', isNumber: true, help: 'number of cards to make (all)' },
    maxTurns: { value: 'NUMBER', isNumber: true, help: 'maximum turns per card' },
    detectPrompt: { value: 'FILE', help: 'another system prompt for finding topics' },
    firedOnly: { help: 'only search windows where the live model found a topic' },
    out: { value: 'FOLDER', help: 'folder for the report (~/Kelvo/provider-bench/…)' },
  },
  failure: '[bench] failed:',
  async run({ dumps, models, detectPrompt, firedOnly, repoRoot, ...more }) {
    const stage = oneOf(STAGES, more.stage ?? 'all', '--stage');
    const provider = oneOf(BRAIN_PROVIDERS, more.brainProvider ?? 'openai', '--brainProvider');
    // Without the flag this is a list with one undefined entry, not an empty list. An empty one
    // would leave no engines below.
    const efforts = namesIn(more.efforts ?? 'default', '--efforts').map(parseEffort);
    // "default" has become undefined by now, so it is allowed with each provider. Only a named
    // effort is refused.
    if (provider !== 'openai' && efforts.some((effort) => effort !== undefined)) {
      throw new Error(`--efforts only works with OpenAI's models, not with ${provider}`);
    }
    // The default list names OpenAI's models, which another provider couldn't run. The asr stage
    // doesn't use these engines, so it needs no names.
    if (provider !== 'openai' && !models && stage !== 'asr') {
      throw new Error(`--models must name models of ${provider}`);
    }
    const modelIds = namesIn(models ?? OPENAI_MODELS, '--models');
    const detectLimit = readCount(more.detectLimit, '--detectLimit', 0);
    const gatherLimit = readCount(more.gatherLimit, '--gatherLimit', 0);
    const maxTurns = readCount(more.maxTurns, '--maxTurns');
    const asrSample = readCount(more.asrSample, '--asrSample') ?? 40;
    // A price of 0 is kept, as only a missing value gets the default. Ten minutes of audio at the
    // default cost 10 × 0.006 = 0.06 dollars.
    const usdPerMinute = readNumber(more.asrPerMin) ?? 0.006;
    if (usdPerMinute < 0) throw new Error(`--asrPerMin must be a price, not "${more.asrPerMin}"`);
    const openaiKey = envText(process.env, 'OPENAI_API_KEY');
    const geminiKey = googleKey();
    // Picks the key that belongs to the chosen provider. The engines below all carry this one key.
    const brainKey = { openai: openaiKey, google: geminiKey, anthropic: anthropicKey() }[provider];
    if (!brainKey) throw new Error(`no key for brainProvider=${provider}`);
    const runsAsr = stage === 'asr' || stage === 'all';
    // Speech always goes to OpenAI, whichever provider does the other stages, so its key is asked
    // for separately.
    if (runsAsr && !openaiKey) throw new Error('OPENAI_API_KEY required for the ASR stage');
    const systemPrompt = detectPrompt && readFileSync(detectPrompt, 'utf8');
    const repoServices = repoRoot ? await createAbRepoServices(repoRoot) : undefined;

    const root = kelvoCorpusRoot();
    const corpus = readBenchCorpus(dumps ?? join(root, 'provider-eval-corpus'));
    const { windows } = corpus;
    // A window with a `ref` is one in which the live model found a topic.
    const fired = windows.filter(({ ref }) => ref).length;
    // The time in milliseconds gives each run a folder of its own unless --out names one.
    const out = more.out ?? join(root, 'provider-bench', String(Date.now()));
    console.log(
      `[bench] ${corpus.dumps} dumps · ${windows.length} windows · ${fired} fired → ${out}`,
    );
    // Comes after the line with the counts, so the user can see how many dumps were read and where
    // the run looked for nothing to do.
    if (windows.length === 0) throw new Error('there are no recorded windows');
    const file = newReportFile(out, 'report');
    if (systemPrompt) {
      console.log(`[bench] detect prompt override: ${detectPrompt} (${systemPrompt.length} chars)`);
    }

    // One engine for each pair of model and effort. The three default models with "low,high" give
    // 3 × 2 = 6 engines; with the default effort they give 3.
    const engines = modelIds.flatMap((model) =>
      efforts.map((reasoningEffort) => ({ provider, model, apiKey: brainKey, reasoningEffort })),
    );
    // Tells whether a brain stage is wanted, by itself or through one of the two collective names.
    // With "detect", gather is left out; with "asr", both are.
    const runs = (one: 'detect' | 'gather') => [one, 'brain', 'all'].includes(stage);
    // The reference cards come from a Google model, so a run whose engines are Google's gets no
    // separate reference. If the key is missing, only the reference is skipped and the other
    // engines still gather.
    const needsReference = runs('gather') && provider !== 'google';
    if (needsReference && !geminiKey) {
      console.log('[bench] no GOOGLE key — skipping the Gemini reference gather leg');
    }
    const asrModel = more.asrModel ?? 'gpt-4o-transcribe-diarize';
    // The keys are tested again in the reference and speech parts because the compiler can't carry
    // over the checks made above. The file is passed in as well, so the stages can save the report
    // themselves.
    const { report, unanswered } = await runStages(
      corpus,
      {
        detect: runs('detect')
          ? { engines, limit: detectLimit, firedOnly, systemPrompt }
          : undefined,
        gather: runs('gather')
          ? {
              engines,
              reference:
                needsReference && geminiKey
                  ? {
                      provider: 'google',
                      model: more.geminiGather ?? 'gemini-3.5-flash',
                      apiKey: geminiKey,
                    }
                  : undefined,
              limit: gatherLimit,
              maxTurns,
              repoServices,
            }
          : undefined,
        speech:
          runsAsr && openaiKey
            ? {
                model: asrModel,
                transcribe: createOpenAITranscribe(openaiKey, asrModel),
                usdPerMinute,
                limit: asrSample,
              }
            : undefined,
      },
      file,
    );
    // If the report's name has a number, the summary gets the same one.
    const summary = join(out, basename(file.path, '.json').replace('report', 'SUMMARY') + '.md');
    // Next to a report called report-2.json, this would be SUMMARY-2.md.
    await replaceFile(summary, renderBenchSummary(report, provider));
    console.log(`[bench] done → ${summary}`);
    // Thrown last, so the summary of the stages that did answer is already on disk.
    if (unanswered.length > 0) throw new Error(`nothing was answered in ${unanswered.join(', ')}`);
  },
});

/**
 * Returns the entry from the list and not the typed text, which gives the caller the narrow type
 * without a cast. Upper and lower case must match.
 */
function oneOf<Name extends string>(names: readonly Name[], text: string, flag: string): Name {
  const found = names.find((name) => name === text);
  if (!found) throw new Error(`${flag} must be one of ${names.join(', ')}, not "${text}"`);
  return found;
}

/**
 * An empty list has to be refused: without models or efforts there would be no engines, and the
 * run would compare nothing.
 */
function namesIn(text: string, flag: string): string[] {
  const names = readList(text);
  if (names.length === 0) throw new Error(`${flag} is empty`);
  return names;
}

/** Returns undefined for "default", which leaves it to the model. Throws for an unknown value. */
function parseEffort(token: string): ReasoningEffort | undefined {
  // Compared in lower case, while the error below quotes the value as it was typed.
  const text = token.toLowerCase();
  if (text === 'default') return undefined;
  const effort = EFFORTS.find((one) => one === text);
  if (effort) return effort;
  throw new Error(`--efforts: unknown value "${token}" (want default|${EFFORTS.join('|')})`);
}
