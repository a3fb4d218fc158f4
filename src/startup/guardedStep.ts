import { errorText } from '../shared/errors.ts';

/**
 * Runs one step of the start-up. If it fails, the failure is logged after `failure`, the component is
 * undefined, and the following steps continue.
 */
export async function guarded<Result>(
  failure: string,
  step: () => Result | Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await step();
  } catch (error) {
    console.error(`[KELVO Desktop] ${failure}:`, errorText(error));
    return undefined;
  }
}

/**
 * Returns the component from an earlier step. If it is missing, the step that needs it is skipped, and
 * its guard says so.
 */
export function needed<Component>(component: Component | undefined, name: string): Component {
  if (component === undefined) throw new Error(`skipped, because there is no ${name}`);
  return component;
}
