/** What only a new sign-in cures. Not "forbidden" or 403 as such: Gmail says that of too many requests too. */
const SIGN_IN_PROBLEM =
  /invalid_(?:grant|client)|unauthorized_client|invalid (?:authentication )?credentials|insufficient ?(?:authentication scopes|permission)|expired or revoked|no refresh token|sign in again/i;

export const isSignInFailure = (message: string): boolean => SIGN_IN_PROBLEM.test(message);
