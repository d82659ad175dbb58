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

/** What a failed model call means for the owner of a chat; undefined when only the vendor's words can say it. */
export function explainModelFailure(error: unknown): string | undefined {
  if (!(error instanceof ClassifiedError && error.cause instanceof ModelCallError)) return undefined;
  const { message, retryable } = error;
  if (isConnectionFailure(error)) {
    return error.cause.midAnswer
      ? 'The connection to the AI provider dropped. Your message is saved. Try again.'
      : 'The AI provider could not be reached. Your message is saved. Check your internet connection and try again.';
  }
  if (retryable)
    return 'The AI provider is too busy right now. Your message is saved. Try again in a few minutes.';
  if (USED_UP.test(message)) {
    return 'Your account with the AI provider has no credit left. Add some there, or choose another model.';
  }
  if (KEY_REFUSED.test(message)) {
    return 'The AI provider did not accept your API key. Enter the key again, or choose another model.';
  }
  if (TOO_LONG.test(message)) return 'This chat has become too long for the model. Go on in a new chat.';
  return undefined;
}
