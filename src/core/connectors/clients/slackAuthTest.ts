import { asRecord, textField } from '../../../shared/input.ts';
import { globalFetch, type HttpFetch } from './http.ts';
import { slackHeaders } from './slack.ts';

export type SlackValidation =
  | { readonly ok: true; readonly teamId: string | null; readonly teamName: string | null }
  | { readonly ok: false; readonly error: string };

/** Returns whether the service accepts a captured session, and whose it is. Never rejects. */
export async function slackAuthTest(
  xoxc: string,
  xoxd: string,
  fetchImpl: HttpFetch = globalFetch(),
): Promise<SlackValidation> {
  try {
    const response = await fetchImpl('https://slack.com/api/auth.test', {
      method: 'POST',
      headers: {
        ...slackHeaders({ mode: 'session', xoxc, xoxd }),
        'Content-Type': 'application/x-www-form-urlencoded',
      },
    });
    const answer = asRecord(await response.json());
    if (answer['ok'] !== true) {
      const reason = textField(answer, 'error') ?? 'auth.test ok=false';
      return { ok: false, error: `Slack rejected the session token: ${reason}` };
    }
    const [teamId, teamName] = [textField(answer, 'team_id'), textField(answer, 'team')];
    return { ok: true, teamId: teamId ?? null, teamName: teamName ?? null };
  } catch {
    return { ok: false, error: 'Could not reach Slack to validate the session token' };
  }
}
