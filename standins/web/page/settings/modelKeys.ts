import { call } from '../bridge.ts';
import type { PanelContext } from '../panel.ts';
import { type Card, card, choices, el, quiet, taskButton, toast } from '../ui.ts';

/** A provider's id, and the slot of the key store that holds its key. */
const PROVIDERS = [
  { value: 'google', label: 'Google Gemini', service: 'google' },
  { value: 'anthropic', label: 'Anthropic', service: 'claude' },
  { value: 'openai', label: 'OpenAI', service: 'openai' },
] as const;

const TROUBLE: Readonly<Record<string, string>> = {
  CREDITS: 'has run out of credit',
  AUTH: 'refuses your key',
};

/** The engineer's own keys, and which of the providers answers. */
export function modelKeysCard({ bridge }: PanelContext): Card {
  const keys = card(
    'Models',
    'Kelvo works with your own key. It is kept on this computer and never shown again.',
    async () => {
      const [{ services, secure }, { provider }, trouble] = await Promise.all([
        call<{ services: string[]; secure: boolean }>(bridge.keys.status()),
        call<{ provider: string | null }>(bridge.provider.get()),
        call<Record<string, { errorCode: string }>>(bridge.llmStatus.get()).catch(() => ({})),
      ]);
      return [
        ...PROVIDERS.flatMap(({ value, label }) => {
          const code = (trouble as Record<string, { errorCode: string }>)[value]?.errorCode;
          return code === undefined
            ? []
            : [el('p', { className: 'problem' }, `${label} ${TROUBLE[code] ?? code}.`)];
        }),
        choices(
          'Who answers',
          PROVIDERS,
          PROVIDERS.find(({ value }) => value === (provider ?? 'google'))?.value,
          async (value) => {
            await call(bridge.provider.set(value));
          },
        ),
        ...PROVIDERS.map((each) => keyRow(each, services.includes(each.service))),
        !secure && quiet('This computer’s own secret store is not available to Kelvo.'),
      ];
    },
  );

  const keyRow = (provider: (typeof PROVIDERS)[number], isSet: boolean): HTMLElement => {
    const { label, service, value } = provider;
    if (isSet) {
      return el(
        'div',
        { className: 'key-row' },
        el('span', { className: 'name' }, label),
        el('span', { className: 'state good' }, 'Key is set'),
        taskButton(
          'Check',
          async () => {
            await call(bridge.keys.validate(value));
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
      );
    }
    const input = el('input', {
      type: 'password',
      autocomplete: 'off',
      spellcheck: false,
      placeholder: 'Paste your key',
      ariaLabel: `${label} key`,
    });
    const save = taskButton(
      'Save',
      async () => {
        await call(bridge.keys.set(service, input.value.trim()));
        input.value = '';
        await keys.refresh();
      },
      'button small',
    );
    input.addEventListener('keydown', (event) => {
      if (event.key === 'Enter') save.click();
    });
    return el(
      'div',
      { className: 'key-row' },
      el('span', { className: 'name' }, label),
      input,
      save,
    );
  };
  return keys;
}
