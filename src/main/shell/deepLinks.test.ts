/*
 * Registers a sign-in that waits for the state `s1` and sends it links that must not touch it,
 * then its own link, then a repeat. The outcome shows which link settled it.
 */
import { expect, it } from 'vitest';
import { registerPendingFlow } from '#main/connections/oauth/pendingFlows.ts';
import { handleDeepLink } from './deepLinks.ts';

it.each([
  ['code=c1', 'c1'],
  ['code=c1&error=access_denied', 'OAuth error: access_denied'],
  ['', 'OAuth callback missing authorization code'],
])('ends the sign-in that waits for its link, given "%s"', async (query, outcome) => {
  // Turns a rejection into its message, so that success and failure compare as plain text.
  const flow = registerPendingFlow('s1', 1000).catch((error: Error) => error.message);
  // Each of these differs in scheme, route or state. If one were accepted, the flow would end with
  // `evil` or an error ahead of the real link.
  for (const other of [
    'tavrin://',
    'no link',
    'https://oauth/callback?state=s1&code=evil',
    'tavrin://oauth/other?state=s1&code=evil',
    'tavrin://oauth/callback?code=evil',
    'tavrin://oauth/callback?state=s2&code=evil',
  ]) {
    handleDeepLink(other);
  }
  handleDeepLink(`tavrin://oauth/callback?state=s1&${query}`);
  handleDeepLink('tavrin://oauth/callback?state=s1&code=replayed');
  expect(await flow).toBe(outcome);
});
