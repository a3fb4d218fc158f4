import { errorText } from '../../../shared/errors.ts';
import {
  type CreateInteraction,
  type InteractionReply,
  type InteractionRequest,
  readInteraction,
  swapScreenshotsToJpeg,
} from './interactions.ts';
import {
  classifyInteractionError,
  type InteractionErrorKind,
  retryDelayMs,
} from './modelErrors.ts';
import { unlessAborted } from './unlessAborted.ts';

const CALL_MS = 60_000;
/** The shortest time limit of a call. It is too short for an answer, but shows that the time is up. */
const MIN_CALL_MS = 1_000;

interface ModelCall {
  readonly create: CreateInteraction;
  readonly request: InteractionRequest;
  /** Fires when the run ends. */
  readonly signal: AbortSignal;
  /** Returns how much time the run has left. */
  msLeft(): number;
  sleep(ms: number): Promise<unknown>;
  onRetry(kind: InteractionErrorKind): void;
  /** Called for every answer, because each one costs something. */
  onReply(reply: InteractionReply): void;
  /** Returns the page as a JPEG in base64, which the model's filter judges separately. */
  jpeg(): Promise<string>;
}

export interface ModelFailure {
  readonly message: string;
  readonly kind: InteractionErrorKind;
  /** There was no time left for another try. */
  readonly isOutOfTime: boolean;
}

/** Carries out one turn of the model, with retries. Rejects only if the run ends in the meantime. */
export async function callModel(call: ModelCall): Promise<InteractionReply | ModelFailure> {
  const { signal, msLeft } = call;
  let { request } = call;
  for (let attempt = 0; ; attempt += 1) {
    const timeLimit = AbortSignal.timeout(
      Math.round(Math.max(MIN_CALL_MS, Math.min(CALL_MS, msLeft()))),
    );
    const limits = AbortSignal.any([signal, timeLimit]);
    let failure: Omit<ModelFailure, 'isOutOfTime'>;
    try {
      const reply = readInteraction(
        await unlessAborted(limits, () => call.create(request, limits)),
      );
      call.onReply(reply);
      if (reply.calls.length > 0 || reply.text.trim() !== '') return reply;
      failure = { message: 'The model returned nothing', kind: 'transient' };
    } catch (error) {
      signal.throwIfAborted();
      const message = errorText(error);
      failure = { message, kind: classifyInteractionError(message) };
    }
    const delay = retryDelayMs(failure.kind, attempt);
    const isOutOfTime = msLeft() <= Math.max(delay, 0);
    if (delay < 0 || isOutOfTime) return { ...failure, isOutOfTime };
    call.onRetry(failure.kind);
    await unlessAborted(signal, () => call.sleep(delay));
    if (failure.kind === 'safety' && attempt === 1) {
      const jpeg = await unlessAborted(signal, call.jpeg);
      request = { ...request, input: swapScreenshotsToJpeg(request.input, jpeg) };
    }
  }
}
