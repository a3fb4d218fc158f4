type InPage = (argument: never) => unknown;

/**
 * One function for the page that does what these do, in turn, and gives all their results: each way to
 * the page takes time. Like them, it travels as text.
 */
export function together<const Functions extends readonly InPage[]>(...functions: Functions) {
  type Arguments = { [Index in keyof Functions]: Parameters<Functions[Index]>[0] };
  type Results = { [Index in keyof Functions]: ReturnType<Functions[Index]> };
  const all = (given: Arguments) =>
    functions.map((each, index) => each(given[index] as never)) as Results;
  const calls = functions.map((each, index) => `(${String(each)})(given[${index}])`);
  all.toString = () => `(given) => [${calls.join()}]`;
  return all;
}
