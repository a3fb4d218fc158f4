import { join } from 'node:path';

import type { MessageRouter } from '../../bridge/router.ts';
import { cutText } from '../../shared/text.ts';
import { persistInFile, registerSet, type SettingPersistence } from './setting.ts';

/** The line goes out with every model request that carries the project's context. */
export const MAX_IDENTITY_CHARS = 200;

/**
 * The engineer's own line on the ticket board in hand, in place of the identity that is derived
 * from meetings. Empty means: derive it.
 */
export interface ProjectIdentitySettings {
  get(): string;
  set(identity: string): Promise<void>;
}

const FORM = {
  member: 'identity',
  isValid: (value: unknown): value is string => typeof value === 'string',
};

export async function createProjectIdentitySettings(
  persistence: SettingPersistence<string>,
): Promise<ProjectIdentitySettings> {
  let line = normalizeIdentity((await persistence.load()) ?? '');
  return {
    get: () => line,
    async set(identity) {
      line = normalizeIdentity(identity);
      await persistence.save(line);
    },
  };
}

export async function createDefaultProjectIdentitySettings(
  folder: string,
): Promise<ProjectIdentitySettings> {
  return await createProjectIdentitySettings(
    persistInFile(join(folder, 'kelvo-identity.json'), FORM),
  );
}

export function registerProjectIdentityIpc(
  router: MessageRouter,
  settings: ProjectIdentitySettings,
): void {
  router.handle('project-identity:get', () => ({ identity: settings.get() }));
  const error = 'Invalid payload: { identity: string } required';
  registerSet(router, 'project-identity:set', FORM, error, settings);
}

function normalizeIdentity(identity: string): string {
  return cutText(identity.trim(), MAX_IDENTITY_CHARS);
}
