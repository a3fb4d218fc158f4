import { afterAll, expect, test } from 'vitest';

import { createAnthropicClient } from '../../src/core/providers/anthropic/client.ts';
import { createGoogleClient } from '../../src/core/providers/google/client.ts';
import { createOpenAIClient } from '../../src/core/providers/openai/client.ts';
import { SAMPLE_MODEL_KEY, startKeySwitch } from './keySwitch.ts';
import { startModelStandins } from './modelStandins.ts';
import { DROP } from './scriptedServer.ts';

/**
 * The prepared function ignores the question, so every model request gets this text.
 */
const saying = (text: string) => startModelStandins({ prepared: [() => ({ text })] });
const [standins, vendors] = await Promise.all([saying('stand-in'), saying('vendor')]);
afterAll(() => Promise.all([standins.close(), vendors.close()]));

/**
 * The addresses differ because the OpenAI client expects the version in its base address.
 */
const ASK = {
  async google(url: string, apiKey: string) {
    const client = createGoogleClient({ apiKey, baseUrl: url });
    return (await client.models.generateContent({ model: 'm', contents: 'hi' })).text;
  },
  async openai(url: string, apiKey: string) {
    const client = await createOpenAIClient({ apiKey, baseURL: `${url}/v1` });
    return (await client.responses.create({ model: 'm', input: 'hi' })).output_text;
  },
  async anthropic(url: string, apiKey: string) {
    const client = (await createAnthropicClient(apiKey)).withOptions({ baseURL: url });
    const messages = [{ role: 'user' as const, content: 'hi' }];
    const [said] = (await client.messages.create({ model: 'm', max_tokens: 9, messages })).content;
    return said?.type === 'text' ? said.text : undefined;
  },
};

test.each(['google', 'openai', 'anthropic'] as const)(
  'a key for %s is used from the moment when it is set',
  async (provider) => {
    const { url, close } = await startKeySwitch({
      vendor: vendors[provider].url,
      standin: standins[provider].url,
    });
    expect(await ASK[provider](url, SAMPLE_MODEL_KEY)).toBe('stand-in');
    expect(await ASK[provider](url, 'a-real-key')).toBe('vendor');
    // Scripted only after both answers were checked, because from here the vendor fails. The
    // client must then see a broken connection and not an HTTP error reply.
    vendors[provider].script(DROP);
    await expect(ASK[provider](url, 'a-real-key')).rejects.toThrow(/fetch failed|Connection/);
    await close();
  },
);
