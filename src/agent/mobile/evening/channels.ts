import type { MessageRouter } from '../../../bridge/router.ts';
import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { type Env, envSwitch } from '../../../shared/env.ts';
import type { UserId } from '../../../shared/ids.ts';
import { userIdOf } from '../../../shared/input.ts';
import { startRepeating } from '../../../shared/startRepeating.ts';
import { phoneUser } from '../phoneUser.ts';
import type { PublishStateStore } from '../publishState.ts';
import { computeBriefDate, createEveningPublishScheduler } from './eveningScheduler.ts';
import {
  createMobileBundlePublisher,
  type MobilePublishResult,
  type PublisherDeps,
} from './publisher.ts';

interface PublisherIpcDeps extends PublisherDeps {
  readonly account: Pick<SignedInAccount, 'tokenFor' | 'current' | 'getToken' | 'onCurrent'>;
  readonly state: PublishStateStore;
  readonly env?: Env;
}

const TICK_INTERVAL_MS = 300_000;

/** Publishes the bundle every evening from now on, and on request. */
export function registerMobilePublisher(
  router: MessageRouter,
  deps: PublisherIpcDeps,
): {
  /** Call it when a pairing code is shown. The phone then has the day as soon as it is paired. */
  onPairing(): void;
  stop(): void;
} {
  const { account, state, env = process.env, now = () => new Date() } = deps;
  const publisher = createMobileBundlePublisher(deps);
  const scheduler = createEveningPublishScheduler({ account, state, publisher, now });

  /** Works at any hour, and doesn't count as the evening's bundle. */
  async function publishNow(asked?: UserId): Promise<MobilePublishResult> {
    const userId = asked || phoneUser(account).userId;
    const briefDate = computeBriefDate(now());
    return userId
      ? await publisher.publishFor(userId, briefDate)
      : { ok: false, briefDate, missing: [], errorCode: 'NO_USER' };
  }
  router.handle('mobile:publish-now', (_event, input) => publishNow(userIdOf(input)));

  let isLaunchPublished = !envSwitch(env, 'KELVO_MOBILE_PUBLISH_ON_LAUNCH');
  // A user who is already signed in is reported immediately.
  let trigger = 'launch';
  account.onCurrent(({ userId }) => {
    // If the only obstacle was the missing sign-in, there is no reason to wait another five minutes.
    void scheduler.tick();
    if (isLaunchPublished) return;
    const cause = trigger;
    void publishNow(userId).then((result) => {
      isLaunchPublished ||= result.ok;
      logResult(cause, result);
    });
  });
  trigger = 'token-set';
  const stop = startRepeating(scheduler.tick, TICK_INTERVAL_MS);
  return {
    stop,
    onPairing() {
      const { userId } = phoneUser(account);
      const isPublished =
        userId && state.getLastPublishedBriefDate(userId) === computeBriefDate(now());
      if (userId && !isPublished) void publishNow(userId);
    },
  };
}

function logResult(
  trigger: string,
  { ok, briefDate, errorCode, missing }: MobilePublishResult,
): void {
  // The part after the colon may be the title of an event.
  const parts = new Set(missing.map((part) => part.replace(/:.*/s, '')));
  console.log(
    `[KELVO Desktop] mobile bundle publish-on-launch (${trigger}): ok=${ok} briefDate=${briefDate}${errorCode ? ` error=${errorCode}` : ''}${parts.size > 0 ? ` missing=${[...parts].join(',')}` : ''}`,
  );
}
