/*
 * Draws one row for each model provider, with a radio button for choosing it and a form for its
 * key, which connectionRow runs. Each draw reads the stored keys and the chosen provider together.
 * A row with a key appears at once, and the result of its check is filled in later. After a key is
 * saved or deleted, forgetKey is called and connectionRow then asks for a refresh, which draws and
 * checks again.
 */
import { el, fill, quiet } from '../../../src/ui/elements.ts';
import { note } from '../../../src/ui/messages.ts';
import { runTask } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import type { PlaceContext } from '../place.ts';
import { forgetKey, knownKeyProblem } from '../problems.ts';
import { group, type Group, state } from '../ui.ts';
import { connectionRow } from './connection.ts';

/** `service` is the key store's slot for the provider's key. */
const PROVIDERS = [
  { id: 'google', name: 'Google Gemini', service: 'google' },
  { id: 'anthropic', name: 'Anthropic', service: 'claude' },
  { id: 'openai', name: 'OpenAI', service: 'openai' },
] as const;
/**
 * The literal types matter: provider calls take the id and key calls take the service, and for
 * Anthropic the two differ.
 */
type Provider = (typeof PROVIDERS)[number];

/** The engineer's own keys with their vendors' answers, and the choice of vendor. */
export function modelKeys(session: PlaceContext): Group {
  const { bridge, recorder } = session;
  // Not awaited: a failure here goes to note, and the choice or the key that was just saved still
  // counts as saved.
  const goOn = (): void => void recorder.writeRest().catch(note);
  const keyState = ({ id }: Provider): HTMLElement => {
    const shown = el(
      'span',
      { role: 'status' },
      el('span', { className: 'quiet busy' }, 'Checking the key'),
    );
    void knownKeyProblem(session, id).then((problem) =>
      fill(shown, problem ? state(false, problem.text) : state(true, 'The key works')),
    );
    return shown;
  };

  const row = (provider: Provider, isChosen: boolean, isConnected: boolean): HTMLElement => {
    const { id, name, service } = provider;
    const input = el('input', { type: 'radio', name: 'provider', checked: isChosen });
    input.addEventListener(
      'change',
      () => void runTask(input, () => call(bridge.provider.set(id)).then(goOn)),
    );
    // Called only after the key store has accepted the change, so a failed save leaves both the
    // earlier check and the phone's code alone.
    const changed = (): void => {
      forgetKey(id);
      // The phone's code contains the old key, and may still be on the screen.
      bridge.mobilePairing.closeQr().catch(note);
    };
    // The name also identifies an open form, so it has to be unique among the rows that
    // connectionRow draws, including those for work tools.
    return connectionRow({
      name,
      title: el('label', {}, input, el('strong', {}, name)),
      isConnected,
      state: isConnected ? keyState(provider) : el('span', { className: 'quiet' }, 'No key'),
      hint: `Paste a key from your ${name} account.`,
      fields: [{ label: `${name} key`, isSecret: true }],
      action: 'Save the key',
      async save([key = '']) {
        await call(bridge.keys.set(service, key));
        changed();
        goOn();
      },
      async remove() {
        await call(bridge.keys.delete(service));
        changed();
      },
      refresh: () => keys.refresh(),
    });
  };

  const keys = group(
    'Models',
    'Kelvo uses the one you choose, with your own key. Keys stay on this computer and are never shown again.',
    async () => {
      const [{ services, secure }, { provider }] = await Promise.all([
        call(bridge.keys.status()),
        call(bridge.provider.get()),
      ]);
      return [
        el(
          'ul',
          { className: 'things' },
          ...PROVIDERS.map((each) =>
            row(each, each.id === (provider ?? 'google'), services.includes(each.service)),
          ),
        ),
        quiet(
          'In meetings, Google can tell who is speaking. With OpenAI, anybody it can’t name is called “Someone”. Anthropic can’t listen, so Google transcribes the meeting, using your Google key.',
        ),
        !secure &&
          quiet(
            'Kelvo can’t use a key ring on this computer, so your keys are kept in a file that only you can read.',
          ),
      ];
    },
  );
  return keys;
}
