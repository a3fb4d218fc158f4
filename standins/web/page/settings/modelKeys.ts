/*
 * Shows one row for each model provider, with a radio button for who answers and either the
 * controls of a stored key or a field for a new one. Storing or removing a key refreshes the whole
 * card, which reads the state again and so swaps the row's controls. Choosing a provider is stored
 * at once and needs no refresh.
 */
import type {
  ProviderStatuses,
  ProviderStatusRecord,
} from '../../../../src/agent/providers/llmStatus.ts';
import { call } from '../bridge.ts';
import type { PanelContext } from '../panel.ts';
import { type Card, card, el, quiet, runTask, taskButton, toast } from '../ui.ts';

/** `service` is the slot of the key store that holds the provider's key. */
const PROVIDERS = [
  { id: 'google', label: 'Google Gemini', service: 'google' },
  { id: 'anthropic', label: 'Anthropic', service: 'claude' },
  { id: 'openai', label: 'OpenAI', service: 'openai' },
] as const;
type Provider = (typeof PROVIDERS)[number];

const TROUBLE: Readonly<Record<ProviderStatusRecord['errorCode'], string>> = {
  CREDITS: 'The account has run out of credit.',
  AUTH: 'The provider refuses this key.',
};

/** The engineer's own keys, and which of the providers answers. */
export function modelKeysCard({ bridge }: PanelContext): Card {
  // The content function uses helpers that are declared further down. It awaits the bridge before
  // it touches them, so they are set by then even if it is started immediately; without that await
  // they could be read too early.
  const keys = card(
    'Models',
    'Kelvo works with your own key and the provider that you choose. A stored key is never shown again.',
    async () => {
      // Known trouble is an extra: if that call fails, the rows appear without it. If the keys or
      // the provider can't be read, the content fails as a whole.
      const [{ services, secure }, { provider }, trouble] = await Promise.all([
        call(bridge.keys.status()),
        call(bridge.provider.get()),
        call(bridge.llmStatus.get()).catch((): ProviderStatuses => ({})),
      ]);
      return [
        el(
          'fieldset',
          { className: 'providers' },
          el('legend', {}, 'Who answers'),
          ...PROVIDERS.map((each) =>
            el(
              'div',
              { className: 'provider' },
              providerChoice(each, each.id === (provider ?? 'google')),
              ...(services.includes(each.service) ? storedKey(each) : newKey(each)),
              problemOf(trouble[each.id]?.errorCode),
            ),
          ),
        ),
        !secure &&
          quiet(
            'This computer offers no secret store, so the keys lie in a file only you can read.',
          ),
      ];
    },
  );

  const providerChoice = ({ id, label }: Provider, checked: boolean): HTMLElement => {
    const input = el('input', { type: 'radio', name: 'provider', checked });
    input.addEventListener(
      'change',
      () => void runTask(input, () => call(bridge.provider.set(id))),
    );
    return el('label', {}, input, label);
  };

  // Checking takes the provider's `id`, but removing takes the key store's `service`. For
  // Anthropic these differ, 'anthropic' and 'claude', so they must not be swapped.
  const storedKey = ({ id, label, service }: Provider): HTMLElement[] => [
    el('span', { className: 'state' }, 'Key is set'),
    taskButton(
      'Check',
      async () => {
        await call(bridge.keys.validate(id));
        toast(`${label} accepts your key.`);
      },
      'button small',
    ),
    taskButton(
      'Remove',
      async () => {
        await call(bridge.keys.delete(service));
        await keys.refresh();
      },
      'button small plain',
    ),
  ];

  const newKey = ({ label, service }: Provider): HTMLElement[] => {
    const input = el('input', {
      type: 'password',
      autocomplete: 'off',
      placeholder: 'Paste your key',
      ariaLabel: `${label} key`,
    });
    const save = taskButton(
      'Save',
      async () => {
        // A pasted key easily brings a space or line break along, which would otherwise be stored
        // as part of it.
        await call(bridge.keys.set(service, input.value.trim()));
        await keys.refresh();
      },
      'button small',
    );
    // Enter goes through the button, so both ways of saving run the same task.
    input.addEventListener('keydown', (event) => {
      if (event.key === 'Enter') save.click();
    });
    return [input, save];
  };
  return keys;
}

/**
 * Gives false instead of an empty paragraph when no trouble is known for the provider.
 */
function problemOf(code: ProviderStatusRecord['errorCode'] | undefined): HTMLElement | false {
  return code !== undefined && el('p', { className: 'problem' }, TROUBLE[code]);
}
