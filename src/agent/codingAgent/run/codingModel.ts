import { hasPrice } from '../../../models/pricing.ts';
import { builtInRoleModel, resolveRoleModel } from '../../../models/roleModels.ts';
import type { Env } from '../../../shared/env.ts';

const ROLE = 'conversationAnswer';

/**
 * Returns the model for coding runs. The role's variable may name any provider's model, but only
 * Google's can work on code.
 */
export function codingModel(env: Env = process.env): string {
  const model = resolveRoleModel(ROLE, env, 'google');
  if (hasPrice('google', model) || /^gemini/i.test(model)) return model;
  const builtIn = builtInRoleModel(ROLE, 'google');
  console.warn(`[coding-agent] "${model}" isn't a Google model; coding runs use "${builtIn}"`);
  return builtIn;
}
