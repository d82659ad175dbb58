/*
 * Runs the authorization flow against a fake desktop, so no real browser opens. The flow tests set
 * `browse`, which plays the provider: it reads the redirect address from the opened URL, then
 * calls it over HTTP or resolves the pending flow as a deep link would. The last test drives the
 * pending waiters alone, without a callback server.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { OAUTH_DEEP_LINK, runOAuthFlow } from './authorizationFlow.ts';
import { registerPendingFlow, rejectPendingFlow, resolvePendingFlow } from './pendingFlows.ts';

let browse: (url: URL) => Promise<unknown>;
let takeBack: () => void;

beforeEach(() => {
  const browser: Partial<Desktop> = {
    openExternal: async (url) => {
      // Awaited, so whatever `browse` throws reaches the flow as a failure to open the browser,
      // and the answer can arrive before the flow starts to await it.
      await browse(new URL(url));
    },
  };
  takeBack = provide(desktop, browser as Desktop);
});
afterEach(() => takeBack());

/**
 * The placeholder stands twice because `replace` with a string pattern fills only the first one.
 */
const authorizationUrl =
  'https://provider.example/authorize?state=s1&redirect_uri={redirectUri}&again={redirectUri}';

/** What the provider does: it sends the browser back to the address that it was given. */
const comeBack = (url: URL, answer: string) =>
  fetch(`${url.searchParams.get('redirect_uri')}${answer}`.replace('localhost', '127.0.0.1'));

test('the browser goes to the provider and comes back with the code', async () => {
  let visited = '';
  browse = (url) => {
    visited = url.href;
    return comeBack(url, '?code=c1&state=s1&realmId=9');
  };
  const result = await runOAuthFlow({ authorizationUrl, expectedState: 's1' });
  expect(result).toEqual({
    code: 'c1',
    state: 's1',
    realmId: '9',
    redirectUri: expect.stringMatching(/^http:\/\/localhost:\d+$/),
  });
  // The URL parser leaves braces in a query as they are, so the second placeholder can be matched
  // literally.
  expect(visited).toContain(`redirect_uri=${encodeURIComponent(result.redirectUri)}&again={redirectUri}`);
});

test('a code that another page brings is refused', async () => {
  browse = async (url) => {
    // The wrong state comes first: a flow that took whatever arrived first would return
    // `injected`.
    expect(await (await comeBack(url, '?code=injected&state=guess')).text()).toContain('state mismatch');
    await comeBack(url, '?code=real&state=s1');
  };
  await expect(runOAuthFlow({ authorizationUrl, expectedState: 's1' })).resolves.toMatchObject({
    code: 'real',
  });
});

test('a browser that cannot be opened fails the flow and leaves nothing listening', async () => {
  let redirect = '';
  browse = (url) => {
    redirect = url.searchParams.get('redirect_uri') ?? '';
    throw new Error('no browser');
  };
  await expect(runOAuthFlow({ authorizationUrl, expectedState: 's1' })).rejects.toThrow('no browser');
  // The flow closes its server in `finally`, so by now the connection is refused.
  await expect(fetch(redirect.replace('localhost', '127.0.0.1'))).rejects.toThrow('fetch failed');
});

test('a deep link completes the flow, even before the browser has reported that it opened', async () => {
  browse = async (url) => {
    expect(url.searchParams.get('redirect_uri')).toBe(OAUTH_DEEP_LINK);
    // True only if the waiter was registered before the browser opened.
    expect(resolvePendingFlow('s1', 'deep')).toBe(true);
  };
  const flow = runOAuthFlow({ authorizationUrl, expectedState: 's1', useDeepLink: true });
  await expect(flow).resolves.toEqual({ code: 'deep', state: 's1', redirectUri: OAUTH_DEEP_LINK });
  // The first link took the waiter out of the map, so the same state finds nobody.
  expect(resolvePendingFlow('s1', 'replayed')).toBe(false);
});

test('a waiter ends once: by its code, its failure or its time-out', async () => {
  const failed = registerPendingFlow('a', 1000);
  rejectPendingFlow('a', new Error('OAuth error: denied'));
  await expect(failed).rejects.toThrow('OAuth error: denied');
  await expect(registerPendingFlow('b', 10)).rejects.toThrow('timed out');
  // The time-out removes the waiter as well as rejecting it.
  expect(resolvePendingFlow('b', 'late')).toBe(false);
});
