type InPage = (argument: never) => unknown;

/**
 * Returns one function for the page that runs these in order and returns all their results, since each
 * call to the page takes time. Like them, it is sent as text.
 */
export function combine<const Functions extends readonly InPage[]>(...functions: Functions) {
  type Arguments = { [Index in keyof Functions]: Parameters<Functions[Index]>[0] };
  type Results = { [Index in keyof Functions]: ReturnType<Functions[Index]> };
  const all = (args: Arguments) =>
    functions.map((each, index) => each(args[index] as never)) as Results;
  const calls = functions.map((each, index) => `(${String(each)})(args[${index}])`);
  all.toString = () => `(args) => [${calls.join()}]`;
  return all;
}
