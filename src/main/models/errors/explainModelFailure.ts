import { getCatalogEntry } from '#shared/schemas/modelCatalog.ts';
import { ModelUnavailableError } from '../gateway/ModelUnavailableError.ts';
import { asksTooMuchAtOnce, ClassifiedError } from './classifyError.ts';
import { ModelCallError } from './ModelCallError.ts';

const USED_UP = /billing|credit balance|insufficient_quota/i;
const KEY_REFUSED = /api.?key/i;
const TOO_LONG = /prompt is too long|maximum context length|exceeds the maximum number of tokens/i;
/** Some refusals of the account itself come with the status of a faulty question. */
const ACCOUNT_REFUSED = /usage limit|organization has been disabled|location is not supported/i;
const REFUSING_STATUSES = new Set([401, 402, 403]);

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
export const isTooLong = (error: Error): boolean =>
  TOO_LONG.test(error.message) || (error.cause instanceof ModelCallError && error.cause.status === 413);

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
    const remedy = error.cause.isIntercepted
      ? 'A filter, a VPN or the sign-in page of your network stands in the way.'
      : `Check your internet connection${isChat ? ' and try again' : ''}.`;
    return `The AI provider could not be reached.${isChat ? SAVED : ''} ${remedy}`;
  }
  if (retryable)
    return `The AI provider is too busy right now.${isChat ? `${SAVED} Try again in a few minutes.` : ''}`;
  const { status, model = '' } = error.cause;
  if (asksTooMuchAtOnce(message)) {
    return 'Your account with the AI provider allows less at once than this needs. Raise its limits there, or choose another model.';
  }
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
  if (status === 404) {
    const name = getCatalogEntry(model)?.displayName ?? 'this model';
    return `The AI provider no longer offers ${name}, or not to your account. Choose another model.`;
  }
  if (REFUSING_STATUSES.has(status ?? 0) || ACCOUNT_REFUSED.test(message)) {
    return `The AI provider turned your account away: ${message}`;
  }
  return undefined;
}
