/**
 * Node ends a program if it can't write what it logs. After this call, such lines are lost instead, and
 * the log continues once there is space again.
 */
export function surviveFullLog(): void {
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
}
