import { ModelUnavailableError } from '../gateway/ModelUnavailableError.ts';
import { ClassifiedError } from './classifyError.ts';
import { ModelCallError } from './ModelCallError.ts';

const USED_UP = /billing|credit balance|insufficient_quota/i;
const KEY_REFUSED = /api.?key/i;
const TOO_LONG = /prompt is too long|maximum context length|exceeds the maximum number of tokens/i;

/** The call failed on its way, with no word from the provider. */
export const isConnectionFailure = (error: unknown): boolean =>
  error instanceof ClassifiedError &&
  error.cause instanceof ModelCallError &&
  error.retryable &&
  error.cause.status === undefined &&
  !/overloaded/i.test(error.message);

/** The key is missing or was refused. Providers say so in words only, each in its own. */
export const isKeyFailure = (error: unknown): boolean =>
  (error instanceof ModelUnavailableError || (error instanceof ClassifiedError && !error.retryable)) &&
  KEY_REFUSED.test(error.message) &&
  !USED_UP.test(error.message);

/** The failure of the model call that made something else fail. */
export function modelFailureIn(error: unknown): ModelFailure | undefined {
  for (let cause = error, depth = 0; cause instanceof Error && depth < 5; cause = cause.cause, depth++) {
    if (cause instanceof ModelUnavailableError) return { error: cause, model: cause.model };
    if (cause instanceof ClassifiedError && cause.cause instanceof ModelCallError)
      return { error: cause, model: cause.cause.model };
  }
  return undefined;
}

export interface ModelFailure {
  error: ClassifiedError | ModelUnavailableError;
  model: string | undefined;
}

/** What the model was asked is too long for it: with the vendor all is well. */
export const isTooLong = (error: Error): boolean => TOO_LONG.test(error.message);

const SAVED = ' Your message is saved.';

/**
 * What a failed model call means for the owner of a chat, or of work that goes on by itself; undefined when only the
 * vendor's words can say it.
 */
export function explainModelFailure(error: unknown, work: 'chat' | 'run' = 'chat'): string | undefined {
  if (!(error instanceof ClassifiedError && error.cause instanceof ModelCallError)) return undefined;
  const { message, retryable } = error;
  const isChat = work === 'chat';
  if (isConnectionFailure(error)) {
    if (error.cause.midAnswer)
      return `The connection to the AI provider dropped.${isChat ? `${SAVED} Try again.` : ''}`;
    return isChat
      ? `The AI provider could not be reached.${SAVED} Check your internet connection and try again.`
      : 'The AI provider could not be reached. Check your internet connection.';
  }
  if (retryable)
    return `The AI provider is too busy right now.${isChat ? `${SAVED} Try again in a few minutes.` : ''}`;
  if (USED_UP.test(message)) {
    return 'Your account with the AI provider has no credit left. Add some there, or choose another model.';
  }
  if (KEY_REFUSED.test(message)) {
    return 'The AI provider did not accept your API key. Enter the key again, or choose another model.';
  }
  if (isTooLong(error)) {
    return isChat
      ? 'This chat has become too long for the model. Go on in a new chat.'
      : 'What this work has read is too long for the model. Let it read less at a time, or choose another model.';
  }
  return undefined;
}
