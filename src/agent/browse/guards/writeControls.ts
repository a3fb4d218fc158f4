import type { ControlFacts } from './lookInPage.ts';

/**
 * What controls that change data are called. "Apply" and a bare "close" are missing on purpose: date
 * pickers need them. "send" also counts at the end of a word, as in "ComposerSend".
 */
const WRITE_WORDS = new RegExp(
  [
    'save|submit|delete|remove|edit|create|new|publish|share|invite|add users?|transition|convert',
    'archive|close case|mark (?:\\w+ )?as|assign|update|discard|merge|clone|import|change owner',
    'add to|turn on|buy|manage members|pay|refund|approve|reject|rename|duplicate|revoke|restore',
    'disable|deactivate|unsubscribe|upload|reply|trash|sign out|log ?out',
  ]
    .map((words) => `\\b(?:${words})\\b`)
    .concat('send\\b')
    .join('|'),
  'i',
);

/** Says nothing by itself: what it does stands in the question before it. */
const YES_WORDS = /\b(?:yes|ok|okay|confirm|continue|proceed|accept|agree|sure|do it)\b/i;

/** A page that acts when it is merely opened has one of these in its address. */
const WRITE_STEPS = new Set(
  'delete remove destroy purge erase approve reject pay refund revoke unsubscribe logout signout'.split(
    ' ',
  ),
);

/** Whether the description is one of a control that changes data. */
export function isWriteControl(desc: string): boolean {
  // Soft hyphens and their like are in the word without being seen.
  return WRITE_WORDS.test(desc.replace(/\p{Cf}/gu, ''));
}

/** Parameters that name what is to be done. What is searched for may be called anything. */
const ORDERS = /^_?(?:action|do|op|operation|cmd|command|method|task|event)$/i;

/** Whether a step of the path, or a parameter, is an order to change something. */
export function isWriteAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, pathname, searchParams } = new URL(address);
  if (protocol === 'javascript:') {
    return isWriteControl(pathname.replace(/([a-z])(?=[A-Z])|[^a-zA-Z]+/g, '$1 '));
  }
  const parameters = Array.from(searchParams, ([name, value]) =>
    ORDERS.test(name) ? value : name,
  );
  return [...pathname.split('/'), ...parameters].some((step) =>
    WRITE_STEPS.has(step.replace(/[-_]|\.\w+$/g, '').toLowerCase()),
  );
}

/** Whether the control changes data by its name, by where it leads or by what it says yes to. */
export function changesData(desc: string, { address = '', question = '' }: ControlFacts): boolean {
  return (
    isWriteControl(desc) ||
    isWriteAddress(address) ||
    (YES_WORDS.test(desc) && isWriteControl(question))
  );
}
