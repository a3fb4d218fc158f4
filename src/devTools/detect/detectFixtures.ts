/*
 * Holds the conversations on which topic detection is measured, with the answer expected for each.
 * A small builder turns an id, a kind of meeting, a hint and a text into a fixture, and decides
 * from the presence of a card type whether a topic should be detected. The evaluation walks
 * through the list in order and makes one model call for each entry, so an added fixture makes a
 * run longer and dearer.
 */
import type { SurfacingCardPayload } from '../../data/memory/card.ts';

/** A piece of conversation, and whether a card would help the engineer with it. */
export interface DetectFixture {
  /**
   * Printed beside the result in the report. Ids that begin with p expect a card and those with n
   * don't; this is a convention of the list, and no code reads the letter.
   */
  readonly id: string;
  /**
   * Describes the setting for the reader. The evaluation doesn't pass it to the detector, so
   * changing it has no effect on a score.
   */
  readonly meetingType: 'standup' | '1:1' | 'refinement' | 'presentation' | 'generic';
  /**
   * The only part of a fixture that the detector gets to see. One turn stands on each line, with
   * the speaker's name or role before the colon.
   */
  readonly transcriptWindow: string;
  /** The only field that is scored. */
  readonly expectedDetected: boolean;
  /**
   * Says in a few words what the topic is or, where no card is expected, why there is none. It
   * isn't compared with the topic that the model returns, so a different wording there is no
   * failure.
   */
  readonly expectedTopicHint: string;
  /**
   * Missing where no card is expected. The builder derives `expectedDetected` from it, so within
   * this list the two can't contradict each other. Which type the model would choose isn't
   * checked.
   */
  readonly expectedCardType?: SurfacingCardPayload['type'];
}

/**
 * Takes its arguments in two steps, so that the description stands apart from the conversation.
 * Leaving out the card type is what makes a negative fixture: `expectedDetected` becomes false and
 * the key is omitted altogether. The texts are indented to fit the source, and the pattern removes
 * the spaces at the start of each line while keeping the line breaks. A line written as five
 * spaces and `Priya: Yes.` thus reaches the model as `Priya: Yes.`
 */
const fixture =
  (id: string, meetingType: DetectFixture['meetingType'], expectedTopicHint: string) =>
  (transcript: string, expectedCardType?: SurfacingCardPayload['type']): DetectFixture => ({
    id,
    meetingType,
    transcriptWindow: transcript.trim().replace(/^ +/gm, ''),
    expectedDetected: expectedCardType !== undefined,
    expectedTopicHint,
    ...(expectedCardType ? { expectedCardType } : {}),
  });

/**
 * Seven conversations that deserve a card, then eight that don't. The positive ones name something
 * concrete and leave a question or a decision open. The negative ones lack one of these: small
 * talk and scheduling offer no technical subject, n3 names nothing definite, and n6 and n7 are
 * concrete but settled. n7 takes up the rate limiting of p2 after the decision, so a detector that
 * reacts to the subject alone gets one of the two wrong. Answering no to everything would score 8
 * of 15, or 0.53, which is the figure to beat.
 */
export const DETECT_FIXTURES: readonly DetectFixture[] = [
  fixture(
    'p1-blocked-review',
    'standup',
    'pull request blocked before the release',
  )(
    `Jonas: My pull request for the invoice export is stuck, it has a merge conflict with the billing refactor.
     Priya: Is that the one that has to be in the release tonight?
     Jonas: Yes. I can resolve the conflict in an hour, but then somebody has to review it before six.
     Priya: If nobody gets to it, the export slips by two weeks.
     Jonas: So who knows the billing module well enough to look at it today?`,
    'investigation',
  ),
  fixture(
    'p2-rate-limiting',
    'refinement',
    'token bucket or sliding window at the gateway',
  )(
    `Product owner: Next is the ticket for rate limiting at the API gateway.
     Lena: We could take a token bucket, which lets short bursts through.
     Omar: Or a sliding window. It is fairer, but it keeps a counter for every client.
     Lena: At the peak we have twelve thousand requests a second, so the counters would cost us.
     Omar: Then we have to decide whether bursts are acceptable before we can estimate this.`,
    'comparison',
  ),
  fixture(
    'p3-event-sourcing',
    'presentation',
    'event sourcing or change data capture for orders',
  )(
    `Marta: For the order domain there are two ways to get a full history.
     Marta: One is event sourcing: the events are the truth, and the current order is computed from them.
     Deniz: And the other keeps the plain tables and streams every change out of the database?
     Marta: Right, with change data capture. It is less work now, but we lose why something changed.
     Deniz: The auditors ask for exactly that. I would like to settle it before the schema is frozen.`,
    'comparison',
  ),
  fixture(
    'p4-checkout-frame',
    'presentation',
    'design of the checkout and its component key',
  )(
    `Designer: This is the new frame of the checkout flow. The pay button moved below the order summary.
     Kofi: Does the mobile variant have it in the same place?
     Designer: No, on mobile it sticks to the bottom edge. That is a variant of its own in the file.
     Kofi: To wire it into our repository we need the component key of that button.
     Designer: It is in the design file, but I don't have it at hand right now.`,
    'context',
  ),
  fixture(
    'p5-canary-probe',
    'generic',
    'readiness probe fails until the pool is warm',
  )(
    `Sana: The canary deployment has been hanging at ten percent for half an hour.
     Viktor: The readiness probe fails. The database connection pool needs forty seconds to warm up.
     Sana: So we raise the initial delay of the probe?
     Viktor: That hides it. We could also make the health check wait for the pool.
     Sana: We have to pick one now, the old version is still taking most of the traffic.`,
    'investigation',
  ),
  fixture(
    'p6-onboarding-latency',
    '1:1',
    'latency of onboarding since the identity check',
  )(
    `Manager: The 99th percentile of the onboarding API went from 400 milliseconds to three seconds.
     Elif: That is since we call the identity verification provider in the same request.
     Manager: Can we answer first and verify afterwards?
     Elif: We could make it asynchronous, but then an account exists before we know who it is.
     Manager: Find out whether compliance allows that. I want to decide it this week.`,
    'investigation',
  ),
  fixture(
    'p7-consumer-rebalance',
    'generic',
    'processing gap while a consumer group rebalances',
  )(
    `Hana: There is a thread in the platform channel about the gaps in event processing.
     Mateo: Every time a consumer joins, the whole group stops while the broker rebalances.
     Hana: Somebody there proposes the cooperative assignment strategy, so that only some partitions move.
     Mateo: Our payment consumers use the old default too. We lose about twenty seconds on each deployment.
     Hana: Then we should know what changing the strategy means for us before Thursday's rollout.`,
    'context',
  ),
  fixture(
    'n1-moved-retro',
    'standup',
    'scheduling only',
  )(
    `Priya: Can we move the retrospective to Thursday? Half of the team is out tomorrow.
     Jonas: Thursday works for me, after lunch.
     Lena: Fine with me too.
     Priya: Good, I will send a new invitation.`,
  ),
  fixture(
    'n2-small-talk',
    'generic',
    'small talk',
  )(
    `Marta: Morning! Did you get home before the rain?
     Omar: Barely. The bicycle is still drying in the hallway.
     Marta: Ha. Let's wait a minute for the others.
     Omar: Sure, I will get a coffee meanwhile.`,
  ),
  fixture(
    'n3-vague-fragment',
    'refinement',
    'names no concrete thing',
  )(
    `Deniz: So about that thing from last time.
     Kofi: Which one do you mean?
     Deniz: You know, the part that was a bit strange. We should probably look at it at some point.
     Kofi: Yes, maybe. Let's see.`,
  ),
  fixture(
    'n4-nobody-blocked',
    'standup',
    'status without a blocker',
  )(
    `Elif: Yesterday I finished my tasks, today I go on with the next one.
     Viktor: Same here, everything is on track.
     Sana: I am nearly done as well, no blockers.
     Priya: Great, then that was quick.`,
  ),
  fixture(
    'n5-wrap-up',
    'generic',
    'pleasantries',
  )(
    `Hana: I think that was everything for today.
     Mateo: Thanks, everyone, that was a good session.
     Hana: Have a nice weekend!
     Lena: You too, bye.`,
  ),
  fixture(
    'n6-worker-recap',
    'refinement',
    'concrete, but nothing to decide',
  )(
    `Omar: For those who are new: the queue worker takes a message, writes the row and acknowledges it.
     Omar: If the write fails, the message goes back to the queue, up to five times.
     Kofi: Okay, so it works the way it always has.
     Omar: Exactly, nothing changes there. I only wanted everybody to have heard it once.`,
  ),
  fixture(
    'n7-settled-limit',
    'generic',
    'a decision that was made before',
  )(
    `Lena: Just to repeat it for the notes: the gateway gets the token bucket, as we agreed last week.
     Omar: Yes, that is settled, and the ticket says so too.
     Lena: Good, then there is nothing open on rate limiting.
     Omar: No, we are all fine with it.`,
  ),
  fixture(
    'n8-lint-and-typo',
    'standup',
    'passing mentions of low stakes',
  )(
    `Jonas: I also switched on a lint rule for unused imports, it fixed itself.
     Sana: And I corrected a typo in the readme.
     Jonas: Nice. Nothing else from me.
     Sana: Me neither.`,
  ),
];
