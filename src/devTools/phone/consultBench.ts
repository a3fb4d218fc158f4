import { resolveRoleModel } from '../../models/roleModels.ts';
import { type Env, envText } from '../../shared/env.ts';
import { readList } from '../toolkit/commandLine.ts';
import { openPaidBench, type PaidBench } from '../toolkit/paidBench.ts';

/** Where the questions were asked, so that "today" and "tomorrow" don't depend on the machine. */
export const TIME_ZONE = 'Australia/Brisbane';

interface ConsultBench extends PaidBench {
  readonly model: string;
  /** "off" leaves out earlier questions. Any other arm behaves like the program. */
  readonly arms: readonly string[];
}

/** Reads the settings of the consult memory benches from the environment. */
export function openConsultBench(
  defaultBudgetUsd: number,
  otherModels: readonly string[] = [],
  env: Env = process.env,
): ConsultBench {
  const model = resolveRoleModel('conversationAnswer', env, 'google');
  return {
    ...openPaidBench('CM', defaultBudgetUsd, [model, ...otherModels], env),
    model,
    arms: readList(envText(env, 'CM_ARMS') ?? 'off,on'),
  };
}

export const consultMemoryOf = (arm: string) => (arm === 'off' ? ('off' as const) : undefined);
