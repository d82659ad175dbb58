import { ClassifiedError } from './classifyError.ts';
import { ModelCallError } from './ModelCallError.ts';

const USED_UP = /billing|credit balance|insufficient_quota/i;
const KEY_REFUSED = /api.?key/i;
const TOO_LONG = /prompt is too long|maximum context length|exceeds the maximum number of tokens/i;

/** What a failed model call means for the owner of a chat; undefined when only the vendor's words can say it. */
export function explainModelFailure(error: unknown): string | undefined {
  if (!(error instanceof ClassifiedError && error.cause instanceof ModelCallError)) return undefined;
  const { message, retryable } = error;
  if (retryable) {
    return error.cause.status === undefined && !/overloaded/i.test(message)
      ? 'The connection to the AI provider dropped. Your message is saved. Try again.'
      : 'The AI provider is too busy right now. Your message is saved. Try again in a few minutes.';
  }
  if (USED_UP.test(message)) {
    return 'Your account with the AI provider has no credit left. Add some there, or choose another model.';
  }
  if (KEY_REFUSED.test(message)) {
    return 'The AI provider did not accept your API key. Enter the key again, or choose another model.';
  }
  if (TOO_LONG.test(message)) return 'This chat has become too long for the model. Go on in a new chat.';
  return undefined;
}
