/*
 * Takes sign-ins through Google and through a GitHub device code from the start to the stored
 * session, then the acceptance of the terms. The account service is a fake that answers through
 * service.answer and records requests; the browser is the variable openExternal, which a test
 * replaces to act as the owner on the provider's page. A device login takes two calls,
 * startGithubLogin and then pollGithubLogin, with quickTiming in place of real waits where the
 * polls have to happen.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { localAccountService, type LocalAccountService } from '#main/contracts/accountService.ts';
import { desktop, keychain, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useAccountService, USER } from './accountService.fixture.ts';
import { cancelGithubLogin, pollGithubLogin, startGithubLogin, type Timing } from './githubLogin.ts';
import { loginWithGoogle } from './googleLogin.ts';
import { getAuthCredential, getSignInStatus, signOut, storeTokens } from './session.ts';
import { acceptTerms, CURRENT_TERMS_VERSION, getTermsConsent, hasKnownOwner, openTerms } from './terms.ts';

useTestDatabase();
const service = useAccountService();
/**
 * plan is added to the user to show later that the stored profile keeps what the service sends
 * beyond the known fields.
 */
const signIn = { accessToken: 'a1', refreshToken: 'r1', user: { ...USER, plan: 'small' }, isNewUser: true };
let openExternal: (url: string) => Promise<void>;
let opened: string[];

beforeEach(() => {
  opened = [];
  openExternal = async (url) => void opened.push(url);
  // Looks openExternal up at each call, so a test can replace it after the desktop is provided.
  const browser: Partial<Desktop> = { openExternal: (url) => openExternal(url) };
  const takeBack = [provide(keychain, testKeychain()), provide(desktop, browser as Desktop)];
  // Vitest runs the returned function after the test, which takes back the provided keychain and
  // desktop.
  return () => takeBack.forEach((undo) => undo());
});
// A pending login outlives the call that started it, so it would reach into the next test.
afterEach(() => cancelGithubLogin());

/** Time that passes only by waiting. */
function quickTiming(): Timing & { waits: number[] } {
  const waits: number[] = [];
  const start = Date.now();
  return {
    waits,
    // After waits of 5000 and 10,000 the time is start plus 15,000, so a login can expire without
    // a real minute passing.
    now: () => start + waits.reduce((sum, wait) => sum + wait, 0),
    async wait(milliseconds, signal) {
      signal.throwIfAborted();
      waits.push(milliseconds);
    },
  };
}

const deviceCode = {
  device_code: 'd1',
  user_code: 'ABCD-1234',
  verification_uri: 'https://provider.example/device',
  interval: 5,
  expires_in: 60,
};

/** The service answers the start of a login, then each poll in turn; the last answer repeats. */
function answerPolls(...polls: unknown[]) {
  // The last answer is not shifted out, so a single pending answer can serve a dozen polls.
  service.answer = ({ path }) => {
    if (path === '/auth/oauth/github/start') return { body: deviceCode };
    return { body: polls.length > 1 ? polls.shift() : polls[0] };
  };
}

test('which ways to sign in are offered depends on the service that is configured', () => {
  expect(getSignInStatus().methods).toEqual({ google: false, github: true, thisComputer: false });
  vi.stubEnv('TAVRIN_GOOGLE_CLIENT_ID', 'client-1');
  expect(getSignInStatus().methods).toEqual({ google: true, github: true, thisComputer: false });
  vi.stubEnv('TAVRIN_AUTH_URL', '');
  expect(getSignInStatus().methods).toEqual({ google: false, github: false, thisComputer: true });
});

test('nobody is sent through a sign-in that could not be kept', async () => {
  vi.stubEnv('TAVRIN_GOOGLE_CLIENT_ID', 'client-1');
  onTestFinished(provide(keychain, testKeychain({ isAvailable: false })));
  for (const start of [startGithubLogin, loginWithGoogle])
    await expect(start()).rejects.toThrow(/install GNOME Keyring/);
  expect([...opened, ...service.requests]).toEqual([]);
});

test('signing in with Google exchanges the code that the browser brings back', async () => {
  vi.stubEnv('TAVRIN_GOOGLE_CLIENT_ID', 'client-1');
  service.answer = () => ({ body: signIn });
  openExternal = async (url) => {
    const query = new URL(url).searchParams;
    expect(Object.fromEntries(query)).toMatchObject({
      client_id: 'client-1',
      response_type: 'code',
      scope: 'openid email profile',
    });
    const redirect = (query.get('redirect_uri') ?? '').replace('localhost', '127.0.0.1');
    await fetch(`${redirect}/?code=c1&state=${query.get('state')}`);
  };
  expect(await loginWithGoogle()).toMatchObject({ user: { email: USER.email }, isNewUser: true });
  expect(service.requests).toEqual([
    expect.objectContaining({
      path: '/auth/oauth/google',
      body: { code: 'c1', redirectUri: expect.stringMatching(/^http:\/\/localhost:\d+$/) },
    }),
  ]);
  expect(getSignInStatus()).toMatchObject({ tier: 'registered', user: { name: 'Ann' } });
  // Read from the raw credential, because signedInUser parses the profile with a schema and need
  // not show plan.
  expect(JSON.parse(getAuthCredential('userProfile') ?? '')).toMatchObject({ plan: 'small' });
});

test('a Google sign-in takes no foreign page for an answer, and ends when the owner says no or leaves', async () => {
  vi.stubEnv('TAVRIN_GOOGLE_CLIENT_ID', 'client-1');
  const failure = 'Google authorization was cancelled or timed out';
  openExternal = async (url) => {
    const redirect = new URL(url).searchParams.get('redirect_uri') ?? '';
    // A wrong state must neither end the login nor get its code to the service. The second request
    // has the right state and carries the refusal that ends it.
    await fetch(`${redirect.replace('localhost', '127.0.0.1')}/?code=c1&state=guess`);
    const state = new URL(url).searchParams.get('state');
    await fetch(`${redirect.replace('localhost', '127.0.0.1')}/?error=access_denied&state=${state}`);
  };
  await expect(loginWithGoogle()).rejects.toThrow(failure);

  const leave = new AbortController();
  openExternal = async () => leave.abort();
  await expect(loginWithGoogle({ signal: leave.signal })).rejects.toThrow(failure);
  expect(service.requests).toEqual([]);
});

// An error text that the service sends as JSON reaches the owner word for word. A 502 with HTML
// and a success with an empty body have none to show, so they get a message of their own.
test.each([
  { answer: { status: 403, body: { error: 'This account is closed.' } }, message: 'This account is closed.' },
  {
    answer: { status: 502, body: '<html>' },
    message: 'The Tavrin service is temporarily unavailable (502). Please try again in a moment.',
  },
  {
    answer: { body: '' },
    message: 'The Tavrin service returned an unexpected response. Please try again in a moment.',
  },
])('the owner reads: $message', async ({ answer, message }) => {
  service.answer = () => answer;
  await expect(startGithubLogin()).rejects.toThrow(message);
});

test('a service that cannot be reached is named as that', async () => {
  vi.stubEnv('TAVRIN_AUTH_URL', 'http://127.0.0.1:1');
  await expect(startGithubLogin()).rejects.toThrow(
    "Can't reach the Tavrin service. Please check your internet connection and try again.",
  );
});

test('a device login opens its page, and waits longer each time it is told to', async () => {
  answerPolls({ error: 'slow_down' }, { error: 'slow_down' }, 'gateway error', signIn);
  const timing = quickTiming();
  expect(await startGithubLogin(timing)).toEqual({
    verificationUri: deviceCode.verification_uri,
    userCode: 'ABCD-1234',
    expiresIn: 60,
  });
  expect(opened).toEqual([deviceCode.verification_uri]);
  expect(await pollGithubLogin({ timing })).toMatchObject({ user: { id: 'u1' }, isNewUser: true });
  // The interval of 5 seconds grows by 5 with each slow_down, to 10 and then 15. The gateway error
  // decides nothing, so the login waits another 15 and polls again; the 45 seconds in all stay
  // within the 60 of the code.
  expect(timing.waits).toEqual([5000, 10_000, 15_000, 15_000]);
  expect(service.requests.at(-1)?.body).toEqual({ device_code: 'd1' });
  await expect(pollGithubLogin()).rejects.toThrow('No pending GitHub login — call startGithubLogin first');
});

test('without a browser the owner still gets the address and the code', async () => {
  answerPolls({ error: 'authorization_pending' });
  openExternal = async () => {
    throw new Error('no browser');
  };
  expect(await startGithubLogin()).toMatchObject({ userCode: 'ABCD-1234' });
});

// A refusal ends the login at the first poll. While approval is pending, 60 seconds at 5 for each
// wait allow 12 polls, and the one request more is the start.
test.each([
  { answer: { error: 'access_denied' }, message: 'access_denied', polls: 1 },
  { answer: { error: 'authorization_pending' }, message: 'GitHub authorization timed out', polls: 12 },
])('$message ends the device login', async ({ answer, message, polls }) => {
  answerPolls(answer);
  const timing = quickTiming();
  await startGithubLogin(timing);
  await expect(pollGithubLogin({ timing })).rejects.toThrow(message);
  expect(service.requests).toHaveLength(1 + polls);
  await expect(pollGithubLogin()).rejects.toThrow('No pending GitHub login');
});

test('waiting for approval ends when the window leaves, and a new window can go on with it', async () => {
  answerPolls(signIn);
  await startGithubLogin();
  const leave = new AbortController();
  // No quick timing is passed, so the abort arrives while the first wait is still going on.
  const left = pollGithubLogin({ signal: leave.signal });
  leave.abort(new Error('window closed'));
  await expect(left).rejects.toThrow('window closed');

  // Two waits for one login: the later takes over and the earlier is rejected, so the sign-in is
  // completed once.
  const waiting = pollGithubLogin();
  const elsewhere = pollGithubLogin({ timing: quickTiming() });
  await expect(waiting).rejects.toThrow('goes on elsewhere');
  await expect(elsewhere).resolves.toMatchObject({ isNewUser: true });
});

test('a new device login ends the wait for the one before', async () => {
  answerPolls(signIn);
  await startGithubLogin();
  const waiting = pollGithubLogin();
  // The expectation is attached before the new login starts, so the rejection that it causes does
  // not go unhandled.
  await Promise.all([expect(waiting).rejects.toThrow('This sign-in was cancelled'), startGithubLogin()]);
  expect(getSignInStatus().tier).toBe('anonymous');
});

test('each account accepts each version of the terms for itself', () => {
  expect(() => acceptTerms(CURRENT_TERMS_VERSION)).toThrow('Sign in first');
  storeTokens('a', 'r', USER);
  expect(getTermsConsent()).toEqual({ accepted: false, currentVersion: CURRENT_TERMS_VERSION });
  expect(() => acceptTerms('2020-01-01')).toThrow('The terms have changed');
  expect(hasKnownOwner()).toBe(false);
  acceptTerms(CURRENT_TERMS_VERSION);
  expect(getTermsConsent().accepted).toBe(true);
  // Consent stays after the sign-out, under a key with the account's id. That makes an owner known
  // here, while u2 still has to accept.
  signOut();
  expect(hasKnownOwner()).toBe(true);
  storeTokens('a', 'r', { ...USER, id: 'u2' });
  expect(getTermsConsent().accepted).toBe(false);
});

test('the terms open in the browser, and a failure does not give their secret address away', async () => {
  const takeBack = provide(localAccountService, {
    baseUrl: async () => 'http://127.0.0.1:9/s3cret',
    documentUrl: async (page: string) => `http://127.0.0.1:9/d0cs/${page}`,
  } as LocalAccountService);
  await openTerms('privacy');
  // The configured address wins over the one from the local service for the terms, while privacy
  // above came from the service.
  vi.stubEnv('TAVRIN_TERMS_URL', 'https://tavrin.example/terms');
  await openTerms('terms');
  expect(opened).toEqual(['http://127.0.0.1:9/d0cs/privacy', 'https://tavrin.example/terms']);

  openExternal = async (url) => {
    throw new Error(`cannot open ${url}`);
  };
  const failure: unknown = await openTerms('privacy').catch((error: unknown) => error);
  expect(failure).toMatchObject({ message: expect.stringContaining('could not open your browser') });
  expect(failure).not.toHaveProperty('cause');
  takeBack();
});
