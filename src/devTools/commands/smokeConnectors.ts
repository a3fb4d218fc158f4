/*
 * Tries the stored Jira and Confluence credentials with a few real searches. The key store
 * supplies the credentials, the connectors run each query in turn, and a failed search is reported
 * without stopping the others. The run fails only if there are no credentials or if no search
 * succeeds.
 */
import { resolveConfluenceCreds, resolveJiraCreds } from '../../core/connectors/credentials.ts';
import { errorText } from '../../shared/errors.ts';
import { createAbConnectors, createAbKeyStore, defaultCredsFile } from '../sources/liveSources.ts';
import { runCommand } from '../toolkit/commandLine.ts';

/**
 * Used when the command line names no query.
 */
const QUERIES = ['checkout', 'carousel', 'auth', 'test'];
const MAX_RESULTS = 5;

await runCommand({
  path: import.meta.filename,
  about: `Do the credentials find anything in the tracker and the wiki? Check this before you pay for a
comparison. Calls no model, and shows only counts and keys.`,
  argument: '[CREDS]',
  moreArguments: '[QUERY…]',
  flags: {},
  failure: '[smoke] failed:',
  async run(_, file = defaultCredsFile(), queries) {
    const keyStore = createAbKeyStore(file);
    console.log(`[smoke] creds: ${file}  configured: [${keyStore.configured().join(', ')}]`);
    const { jira, confluence } = createAbConnectors(keyStore);
    const jiraCreds = resolveJiraCreds(keyStore);
    const wikiCreds = resolveConfluenceCreds(keyStore);
    console.log(
      `[smoke] jira tenant: ${jiraCreds?.serviceUrl ?? 'n/a'}  confluence tenant: ${wikiCreds?.serviceUrl ?? 'n/a'}\n`,
    );
    if (!jiraCreds && !wikiCreds)
      throw new Error('there are no credentials for Jira or Confluence');
    let succeeded = 0;
    // Catches the error of a single search so that the next one still runs. The counter goes up
    // only after the result has arrived, and a search that finds nothing counts as a success,
    // since the credentials worked.
    const search = async (label: string, look: () => Promise<string>): Promise<void> => {
      try {
        console.log(`${label}: ${await look()}`);
        succeeded += 1;
      } catch (error) {
        console.error(`${label}: ERROR ${errorText(error)}`);
      }
    };
    for (const query of queries.length > 0 ? queries : QUERIES) {
      // A service without credentials is skipped, so one that isn't set up causes no errors.
      if (jira && jiraCreds) {
        await search(`[jira]       "${query}"`, async () => {
          const { total, tickets } = await jira.searchTickets(jiraCreds, query, MAX_RESULTS);
          // The limit is applied again here, so the line stays short even if more tickets come
          // back, while returned= shows how many really came. A ticket with an empty key appears
          // as a question mark.
          const keys = tickets.slice(0, MAX_RESULTS).map(({ key }) => key || '?');
          return `total=${total} returned=${tickets.length} ${keys.join(' ')}`;
        });
      }
      if (confluence && wikiCreds) {
        await search(`[confluence] "${query}"`, async () => {
          const found = await confluence.searchContent(wikiCreds, query, MAX_RESULTS);
          return `total=${found.total} returned=${found.documents.length}`;
        });
      }
    }
    if (succeeded === 0) throw new Error('every search failed');
  },
});
