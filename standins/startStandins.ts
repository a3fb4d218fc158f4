import { providerForKeyService } from '../src/agent/providers/providerIds.ts';
import { type Env, envText } from '../src/shared/env.ts';
import { RUN_MODE_VARIABLE } from '../src/trust/runMode.ts';
import { type ModelStandins, startModelStandins } from './models/modelStandins.ts';
import { enrichmentAnswers } from './sampleMeeting/enrichmentAnswers.ts';
import { readRecording } from './sampleMeeting/recording.ts';
import { sampleMeetingAnswers } from './sampleMeeting/sampleMeetingAnswers.ts';
import { SERVICES_VARIABLE } from './services/sampleKeys.ts';
import { startServiceStandins } from './services/serviceStandins.ts';
import { startWebStandin, type WebStandin } from './web/server.ts';

/** The vendors that stand in as long as they have no key, and how their clients are led to it. */
const VENDORS = [
  {
    name: 'Google',
    server: 'google',
    keys: ['GOOGLE_API_KEY', 'GOOGLE_GENERATIVE_AI_API_KEY'],
    address: 'GOOGLE_GEMINI_BASE_URL',
    path: '',
  },
  {
    name: 'OpenAI',
    server: 'openai',
    keys: ['OPENAI_API_KEY'],
    address: 'OPENAI_BASE_URL',
    path: '/v1',
  },
  {
    name: 'Anthropic',
    server: 'anthropic',
    keys: ['ANTHROPIC_API_KEY'],
    address: 'ANTHROPIC_BASE_URL',
    path: '',
  },
] as const;

export interface Standins {
  readonly web: WebStandin;
  readonly models: ModelStandins;
  /** The vendors whose answers are prepared ones. */
  readonly preparedVendors: readonly string[];
  /** What the program's environment needs in addition, to talk to the stand-ins. */
  readonly env: Env;
  close(): Promise<void>;
}

/** Everything that the program talks to, on this machine. A vendor with a key stays the real one. */
export async function startStandins(options: {
  readonly port: number;
  readonly programEnv: Env;
  /** Slots of the program's key store that hold a key. */
  readonly filledKeySlots?: readonly string[];
  readonly recordsFile?: string;
  /** Told what is written down of the sample meeting, which then plays by itself. */
  readonly onTranscript?: (text: string) => void;
}): Promise<Standins> {
  const { port, programEnv, filledKeySlots = [], recordsFile, onTranscript } = options;
  const providersWithKey = filledKeySlots.map(providerForKeyService);
  const withoutKey = VENDORS.filter(
    ({ keys, server }) =>
      !providersWithKey.includes(server) && !keys.some((name) => envText(programEnv, name)),
  );
  const preparedVendors = withoutKey.map((vendor) => vendor.name);
  const sampleMeeting = await readRecording();
  const prepared = [sampleMeetingAnswers(sampleMeeting), enrichmentAnswers];
  const models = await startModelStandins({ record: false, prepared });
  const web = await startWebStandin({
    port,
    ...(recordsFile ? { recordsFile } : {}),
    ...(onTranscript ? { onTranscript } : {}),
    sampleMeeting,
    preparedVendors: () => preparedVendors,
  });
  // A development run copies these into its key store, where a placeholder would pass for a key.
  const isCopied = (name: string) =>
    programEnv[RUN_MODE_VARIABLE] === 'development' && name !== 'GOOGLE_API_KEY';
  const services = await startServiceStandins({ record: false });
  const env: Record<string, string> = {
    KELVO_WEB_URL: web.url,
    [SERVICES_VARIABLE]: services.url,
  };
  for (const { server, keys, address, path } of withoutKey) {
    env[address] = `${models[server].url}${path}`;
    for (const name of keys) if (!isCopied(name)) env[name] = 'no-key-is-set';
  }
  return {
    web,
    models,
    preparedVendors,
    env,
    async close() {
      await Promise.all([web.close(), models.close(), services.close()]);
    },
  };
}
