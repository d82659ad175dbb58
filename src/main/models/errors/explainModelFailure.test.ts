/*
 * Takes a vendor's refusal along the whole path, from toModelCallError through classifyError to
 * the sentence the owner reads, and checks that none of these cases is blamed on the key.
 */
import { expect, test } from 'vitest';
import { classifyError } from './classifyError.ts';
import { explainModelFailure, isKeyFailure } from './explainModelFailure.ts';
import { toModelCallError } from './ModelCallError.ts';

/**
 * Sent with 403, this page loses its status and counts as a failed connection; with 502 it keeps
 * the status and reads as a busy provider.
 */
const page = '403 <!DOCTYPE html><html><body>Blocked</body></html>';

// As the vendors' client libraries hand them on.
test.each([
  [404, 'model: claude-haiku-4-5', /no longer offers Claude Haiku 4.5, .* Choose another model/],
  [
    400,
    'You have reached your specified API usage limits. You will regain access on 2027-01-01.',
    /2027-01-01/,
  ],
  [400, 'This organization has been disabled.', /turned your account away/],
  [401, 'Your OpenAI account has been deactivated, please check your email.', /check your email/],
  [429, 'Request too large for gpt-6-sol on tokens per min (TPM): Limit 30000', /allows less at once/],
  [413, 'Request exceeds the maximum size', /too long for the model/],
  [403, page, /could not be reached.*A filter, a VPN/],
  [502, page, /too busy/],
])('a refusal with %s (%s) has its own remedy, other than the key', (status, message, remedy) => {
  const thrown = Object.assign(new Error(message), {
    status,
    ...(message !== page && { error: { error: { message } } }),
  });
  const refusal = toModelCallError(thrown, []);
  // Must be set before the explanation is made: the 404 case looks up the display name by it.
  refusal.model = 'claude-haiku-4-5';
  const failure = classifyError(refusal, 'model');
  expect(explainModelFailure(failure, 'run')).toMatch(remedy);
  expect(isKeyFailure(failure)).toBe(false);
});
