import { providerForKeyService } from '../src/models/providerIds.ts';
import { type Env, envText } from '../src/shared/env.ts';
import { RUN_MODE_VARIABLE } from '../src/trust/runMode.ts';
import { SAMPLE_ACCOUNTS } from '../standins/backEnd/accounts.ts';
import { browseAnswers } from '../standins/browser/browseAnswers.ts';
import { SAMPLE_MODEL_KEY, startKeySwitch } from '../standins/models/keySwitch.ts';
import { type ModelStandins, startModelStandins } from '../standins/models/modelStandins.ts';
import { briefingAnswers } from '../standins/sampleMeeting/briefingAnswers.ts';
import { cardAnswers } from '../standins/sampleMeeting/cardAnswers.ts';
import { cardChatAnswers } from '../standins/sampleMeeting/cardChatAnswers.ts';
import { chatAnswers } from '../standins/sampleMeeting/chatAnswers.ts';
import { codingAnswers } from '../standins/sampleMeeting/codingAnswers.ts';
import { enrichmentAnswers } from '../standins/sampleMeeting/enrichmentAnswers.ts';
import { sampleLiveMeeting } from '../standins/sampleMeeting/liveAnswers.ts';
import { phoneAnswers } from '../standins/sampleMeeting/phoneAnswers.ts';
import { readRecording } from '../standins/sampleMeeting/recording.ts';
import { replayAnswers } from '../standins/sampleMeeting/replayAnswers.ts';
import { repoDigestAnswers } from '../standins/sampleMeeting/repoDigestAnswers.ts';
import { sampleMeetingAnswers } from '../standins/sampleMeeting/sampleMeetingAnswers.ts';
import { SAMPLE_TOKENS, SERVICES_VARIABLE } from '../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../standins/services/serviceStandins.ts';
import { consultAnswers, releasePlanningAnswers } from '../standins/testWorld/consultAnswers.ts';
import { refinementAnswers } from '../standins/testWorld/refinementAnswers.ts';
import { storefrontAnswers } from '../standins/testWorld/storefrontAnswers.ts';
import { startWebServer, type WebServer } from '../web/server.ts';

/** The vendors that have a stand-in, and how their clients are directed to it. */
const VENDORS = [
  {
    name: 'Google',
    provider: 'google',
    keys: ['GOOGLE_API_KEY', 'GOOGLE_GENERATIVE_AI_API_KEY'],
    address: 'GOOGLE_GEMINI_BASE_URL',
    usualAddress: 'https://generativelanguage.googleapis.com',
    path: '',
  },
  {
    name: 'OpenAI',
    provider: 'openai',
    keys: ['OPENAI_API_KEY'],
    address: 'OPENAI_BASE_URL',
    usualAddress: 'https://api.openai.com/v1',
    path: '/v1',
  },
  {
    name: 'Anthropic',
    provider: 'anthropic',
    keys: ['ANTHROPIC_API_KEY'],
    address: 'ANTHROPIC_BASE_URL',
    usualAddress: 'https://api.anthropic.com',
    path: '',
  },
] as const;

interface Standins {
  readonly web: WebServer;
  readonly models: ModelStandins;
  /** Returns the vendors for which prepared answers are used now. */
  preparedVendors(): string[];
  /** What the program's environment needs in addition to use the stand-ins. */
  readonly env: Env;
  /**
   * What the environment of a developers' tool needs in addition. The tool then costs nothing, whatever
   * keys there are.
   */
  readonly toolEnv: Readonly<Record<string, string>>;
  close(): Promise<void>;
}

/**
 * Starts everything that the program connects to, on this machine. Once a vendor has a key, the real
 * one is used.
 */
export async function startStandins(options: {
  readonly port: number;
  readonly programEnv: Env;
  /** Returns the slots of the program's key store that currently hold a key. */
  readonly filledKeySlots?: () => readonly string[];
  readonly recordsFile?: string;
  readonly openBrowser?: () => Promise<void>;
  /** Receives the transcript of the sample meeting, which then plays automatically. */
  readonly onTranscript?: (text: string) => void;
}): Promise<Standins> {
  const {
    port,
    programEnv,
    filledKeySlots = () => [],
    recordsFile,
    onTranscript,
    openBrowser,
  } = options;
  const preparedVendors = (): string[] => {
    const withStoredKey = filledKeySlots().map(providerForKeyService);
    return VENDORS.filter(
      ({ keys, provider }) =>
        !withStoredKey.includes(provider) && !keys.some((name) => envText(programEnv, name)),
    ).map(({ name }) => name);
  };
  const sampleMeeting = await readRecording();
  const prepared = [
    sampleMeetingAnswers(sampleMeeting),
    replayAnswers,
    consultAnswers,
    releasePlanningAnswers,
    enrichmentAnswers,
    repoDigestAnswers,
    refinementAnswers,
    briefingAnswers,
    phoneAnswers,
    browseAnswers,
    cardChatAnswers,
    chatAnswers,
    codingAnswers,
    storefrontAnswers,
    cardAnswers,
  ];
  const models = await startModelStandins({
    record: false,
    prepared,
    live: sampleLiveMeeting(sampleMeeting),
  });
  const web = await startWebServer({
    port,
    ...(recordsFile ? { recordsFile } : {}),
    ...(onTranscript ? { onTranscript } : {}),
    ...(openBrowser ? { openBrowser } : {}),
    sampleMeeting,
    hasWorkTools: true,
    preparedVendors,
  });
  // A development run copies these into its key store, where a placeholder would look like a key.
  const isCopied = (name: string) =>
    programEnv[RUN_MODE_VARIABLE] === 'development' && name !== 'GOOGLE_API_KEY';
  const services = await startServiceStandins({ record: false });
  const env: Record<string, string> = {
    ...withoutProxy(programEnv),
    KELVO_WEB_URL: web.url,
    [SERVICES_VARIABLE]: services.url,
    KELVO_FIREBASE_WEB_API_KEY: SAMPLE_TOKENS.database,
    // If it costs nothing, nobody should have to wait for the evening to see what the phone receives.
    ...(preparedVendors().length === VENDORS.length && { KELVO_MOBILE_PUBLISH_ON_LAUNCH: '1' }),
  };
  const switches = await Promise.all(
    VENDORS.map(async ({ provider, keys, address, usualAddress, path }) => {
      const keySwitch = await startKeySwitch({
        vendor: envText(programEnv, address) ?? usualAddress,
        standin: `${models[provider].url}${path}`,
      });
      env[address] = keySwitch.url;
      for (const name of keys) {
        if (!envText(programEnv, name) && !isCopied(name)) env[name] = SAMPLE_MODEL_KEY;
      }
      return keySwitch;
    }),
  );
  const toolEnv: Record<string, string> = {
    ...withoutProxy(programEnv),
    KELVO_LLAMA_SERVER_URL: models.local.url,
    KELVO_LOCAL_BASE_URL: `${models.local.url}/v1`,
    [SERVICES_VARIABLE]: services.url,
    FIREBASE_WEB_API_KEY: SAMPLE_TOKENS.database,
    PROD_RELAY: web.url,
    F0_RELAY: web.url,
  };
  for (const { provider, keys, address, path } of VENDORS) {
    toolEnv[address] = `${models[provider].url}${path}`;
    for (const name of keys) toolEnv[name] = SAMPLE_MODEL_KEY;
  }
  // Not the first user's phone, because the program, in which she is signed in, would answer before the
  // tool.
  const [, owner] = SAMPLE_ACCOUNTS;
  if (owner) {
    toolEnv['F0_USER_ID'] = owner.id;
    toolEnv['F0_DESKTOP_TOKEN'] = toolEnv['PROD_DESKTOP_TOKEN'] = owner.token;
  }
  return {
    web,
    models,
    preparedVendors,
    env,
    toolEnv,
    async close() {
      const servers = [web, models, services, ...switches];
      await Promise.all(servers.map((server) => server.close()));
    },
  };
}

/**
 * Returns variables with which requests to this machine don't go to a proxy. The database's client knows no
 * exceptions, but of all addresses, only those on this machine are without encryption.
 */
function withoutProxy(programEnv: Env): Record<string, string> {
  const others = envText(programEnv, 'no_proxy') ?? envText(programEnv, 'NO_PROXY');
  const NO_PROXY = [...(others ? [others] : []), '127.0.0.1', 'localhost'].join(',');
  return { NO_PROXY, no_proxy: NO_PROXY, HTTP_PROXY: '', http_proxy: '' };
}
