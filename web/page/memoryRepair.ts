import { call } from './bridge.ts';
import type { Session } from './session.ts';
import { notice } from './ui.ts';

/** If the program had to replace a damaged memory file, says so until the engineer has seen it. */
export async function reportRepair({ bridge, account }: Session): Promise<void> {
  const seen = `kelvo.repairSeen.${account.id}`;
  const { repairedAt } = await call(bridge.memory.status(account.id));
  if (repairedAt === undefined || repairedAt <= Number(localStorage.getItem(seen))) return;
  notice(
    'Kelvo’s memory file was damaged. What could be read is back, but summaries, cards or voices may be missing.',
    () => localStorage.setItem(seen, String(repairedAt)),
  );
}
