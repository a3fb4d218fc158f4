import { isWriteControl } from './writeWords.ts';

/** A page that acts when it is merely opened has one of these in its address. */
const WRITE_STEPS = new Set(
  'delete remove destroy purge erase approve reject accept decline pay refund revoke cancel unsubscribe logout signout'.split(
    ' ',
  ),
);
/** So does one with any of these after the number of a record. Elsewhere they may be titles. */
const RECORD_STEPS = new Set(
  'activate archive assign clone close confirm convert deactivate disable duplicate enable follow import join leave like lock merge publish reopen resend reset restore retry send star start stop submit unlock unpublish vote'.split(
    ' ',
  ),
);
const RECORD_NUMBER = /^(?!(?:19|20)\d\d$)(?:\d+|[\da-f-]{16,})$/i;
/** Parameters that name what is to be done. What is searched for may be called anything. */
const ORDER_PARAMETERS = /^_?(?:action|do|op|operation|cmd|command|method|task|event)$/i;

/** Whether opening the address changes something by itself, or leaves the browser. */
export function isWriteAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, pathname, searchParams, hash } = new URL(address);
  if (protocol === 'javascript:') {
    return isWriteControl(pathname.replace(/([a-z])(?=[A-Z])|[^a-zA-Z]+/g, '$1 '));
  }
  // It would write a mail or make a call, and its program's question blocks the page.
  if (!['http:', 'https:', 'about:', 'blob:', 'data:'].includes(protocol)) return true;
  const parameters = Array.from(searchParams, ([name, value]) =>
    ORDER_PARAMETERS.test(name) ? value : name,
  );
  const route = hash.includes('/') ? hash.split(/[/?]/) : [];
  const steps = [...pathname.split('/'), ...route].filter(Boolean);
  const [record = '', order = ''] = steps.slice(-2);
  if (RECORD_NUMBER.test(record) && RECORD_STEPS.has(order.toLowerCase())) return true;
  return [...steps, ...parameters].some((step) =>
    WRITE_STEPS.has(
      step
        .replace(/%([2-7][\da-f])/gi, (_, code: string) =>
          String.fromCharCode(Number.parseInt(code, 16)),
        )
        .replace(/[-_]|\.\w+$/g, '')
        .toLowerCase(),
    ),
  );
}
