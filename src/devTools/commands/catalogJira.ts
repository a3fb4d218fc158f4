/*
 * Runs one tracker search per word of a fixed list, one after another, and merges the hits by
 * ticket key into a single map. A search that fails is reported and passed over; the run fails if
 * no search succeeds. The map is then printed in key order, with the words that found each ticket
 * beneath it.
 */
import { resolveJiraCreds } from '../../core/connectors/credentials.ts';
import { errorText } from '../../shared/errors.ts';
import { createAbConnectors, createAbKeyStore, defaultCredsFile } from '../sources/liveSources.ts';
import { runCommand } from '../toolkit/commandLine.ts';

const PROBES =
  'checkout payment cart auth login sso api bug error performance slow cache database search carousel product notification email mobile deploy test timeout session order user password security migration refactor ui'.split(
    ' ',
  );
const MAX_RESULTS = 10;

await runCommand({
  path: import.meta.filename,
  about: `Lists the tickets of the connected tracker that a comparison can be about, using thirty common
search words. Calls no model.`,
  argument: '[CREDS]',
  flags: {},
  failure: '[catalog] failed:',
  async run(_, file = defaultCredsFile()) {
    const keyStore = createAbKeyStore(file);
    const { jira } = createAbConnectors(keyStore);
    const creds = resolveJiraCreds(keyStore);
    if (!jira || !creds) throw new Error('no jira creds');
    console.log(`[catalog] tenant: ${creds.serviceUrl}`);

    const found = new Map<string, { status: string; summary: string; matches: string[] }>();
    // Counts searches that returned, even with no tickets, so that an empty tracker isn't mistaken
    // for a broken connection.
    let succeeded = 0;
    for (const word of PROBES) {
      try {
        const { tickets } = await jira.searchTickets(creds, word, MAX_RESULTS);
        succeeded += 1;
        for (const { key, status, summary } of tickets) {
          // The first hit fixes status and summary; later hits only add their word. A ticket found
          // by "payment" and "cart" ends with both, in the order of PROBES.
          const ticket = found.get(key) ?? { status, summary, matches: [] };
          found.set(key, { ...ticket, matches: [...ticket.matches, word] });
        }
      } catch (error) {
        console.error(`  probe "${word}" ERROR ${errorText(error)}`);
      }
    }
    if (succeeded === 0) throw new Error('every search failed');

    // Numeric collation puts AB-9 before AB-10, which plain text order would reverse.
    const { compare } = new Intl.Collator('en', { numeric: true });
    console.log(`\n[catalog] ${found.size} unique tickets:\n`);
    for (const [key, ticket] of [...found].toSorted(([one], [other]) => compare(one, other))) {
      console.log(`  ${key} [${ticket.status}] ${ticket.summary}`);
      console.log(`      ↳ matches: ${ticket.matches.join(', ')}`);
    }
  },
});
