import { join } from 'node:path';

import type { MessageRouter } from '../../bridge/router.ts';
import { asRecord } from '../../shared/input.ts';
import { MAX_GLOSSARY_TERMS, normalizeGlossary } from './glossaryTerms.ts';
import { persistInFile, type SettingPersistence } from './setting.ts';

/** The engineer's own vocabulary, which speech recognition uses for spelling. */
export interface GlossarySettings {
  get(): readonly string[];
  /** Returns the list as it was stored. */
  set(terms: readonly unknown[]): Promise<readonly string[]>;
}

const FORM = { member: 'terms', isValid: isList, error: 'terms must be an array of strings' };

export async function createGlossarySettings(
  persistence: SettingPersistence<readonly unknown[]>,
): Promise<GlossarySettings> {
  let terms = normalizeGlossary((await persistence.load()) ?? []);
  return {
    get: () => terms,
    async set(next) {
      const stored = normalizeGlossary(next);
      terms = stored;
      await persistence.save(stored);
      return stored;
    },
  };
}

export async function createDefaultGlossarySettings(folder: string): Promise<GlossarySettings> {
  return await createGlossarySettings(
    persistInFile(join(folder, 'kelvo-glossary.json'), FORM, { indent: 2 }),
  );
}

export function registerGlossaryIpc(router: MessageRouter, settings: GlossarySettings): void {
  router.handle('glossary:get', () => ({ terms: settings.get(), max: MAX_GLOSSARY_TERMS }));
  router.handle('glossary:set', async (_event, input) => {
    const { terms } = asRecord(input);
    if (!isList(terms)) return { ok: false, error: FORM.error };
    return { ok: true, terms: await settings.set(terms) };
  });
}

function isList(value: unknown): value is readonly unknown[] {
  return Array.isArray(value);
}
