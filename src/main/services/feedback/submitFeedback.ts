/*
 * Posts the owner's feedback as JSON to the address that the environment names. The address is
 * read at each call, and canSendFeedback and submitFeedback use the same reading, so they agree on
 * whether there is one.
 */
import { createLogger } from '#main/log/index.ts';
import { appVersion } from '#main/config/index.ts';
import { ServiceError } from '#main/lib/index.ts';

const log = createLogger('feedback');

const REQUEST_TIMEOUT_MS = 30_000;

export interface Feedback {
  category: string;
  email?: string | undefined;
  message: string;
}

/** Whoever offers Tavrin to others can say where their feedback goes. */
const formEndpoint = () => process.env.TAVRIN_FEEDBACK_URL?.trim() || null;

/**
 * An address of nothing but spaces counts as none.
 */
export const canSendFeedback = (): boolean => formEndpoint() !== null;

/** Sends the owner's words. They are kept nowhere: after a failure the owner has to send them again. */
export async function submitFeedback({ category, email, message }: Feedback): Promise<void> {
  const url = formEndpoint();
  if (!url) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'This installation of Tavrin has nowhere to send feedback. Copy your text and give it to whoever set Tavrin up for you.',
    );
  }
  // Only the category is logged here, not the message or the email.
  log.info({ category }, 'Submitting user feedback');
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
    body: JSON.stringify({
      message,
      category,
      _subject: `[Tavrin ${category}] from ${email ?? 'anonymous user'}`,
      appVersion,
      platform: `${process.platform} ${process.arch}`,
      email,
    }),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  // A fetch rejects on network failures and timeouts but not on an HTTP error status, so that is
  // checked here.
  if (!response.ok) {
    const { status } = response;
    log.error({ status, answer: await response.text() }, 'Feedback was refused');
    throw new Error(`Feedback submission failed (${status})`);
  }
  // The answer is not needed; cancelling its body frees the connection.
  await response.body?.cancel();
  log.info('Feedback submitted successfully');
}
