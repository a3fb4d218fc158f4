import { errorText } from '../shared/errors.ts';

/**
 * One step of the start-up. When it fails, the failure is logged behind `failure` and the component
 * is absent; the steps after it go on.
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

/** What an earlier step gave; without it the step that needs it is skipped and its guard says so. */
export function needed<Component>(component: Component | undefined, name: string): Component {
  if (component === undefined) throw new Error(`skipped, because there is no ${name}`);
  return component;
}
