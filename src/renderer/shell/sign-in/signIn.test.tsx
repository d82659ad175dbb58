/*
 * Checks the way from an unknown account to the screens: status, login wall, browser approval,
 * terms, signing out and the welcome cover. Apart from the reminder test, the tests render
 * AuthGate around one paragraph, so finding "The screens" means that the gate is open. Answers are
 * given by procedure path, `main.calls` tells what was asked, and `main.answer` changes what later
 * calls get. Such a change has to come before the step that makes the app read again, or the old
 * answer is read and kept.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { SignInStatus } from '#shared/schemas/account.ts';
import { useUnsentText } from '../unsentWork.ts';
import { useSignOut } from './accountChange.ts';
import { AuthGate } from './AuthGate.tsx';
import { WELCOME_FLAG } from './WelcomeCeremony.tsx';

/**
 * The same user serves as the status and as the result of an approved login, so the two agree.
 */
const user = { id: 'u1', email: 'marta@example.com', name: 'Marta', emailVerified: true };
/**
 * With only `thisComputer` on, the form offers the button for this computer. That button still
 * goes through `startGithubLogin` and `pollGithubLogin`, although `github` is false.
 */
const methods = { google: false, github: false, thisComputer: true };
const signedIn: SignInStatus = { tier: 'registered', user, methods };
const signedOut: SignInStatus = { tier: 'anonymous', user: null, methods };
/**
 * Version '2' is also what the terms test expects to be sent back when the owner agrees.
 */
const accepted = { accepted: true, currentVersion: '2' };
const login = { verificationUri: 'http://127.0.0.1:4100/device', userCode: 'ABCD-1234', expiresIn: 900 };

/**
 * Shared by the tests as an element only; each rendering mounts it anew with its own state.
 */
const screens = (
  <AuthGate>
    <p>The screens</p>
  </AuthGate>
);

/**
 * `useSignOut` is a hook and needs a component around it, so the tests reach it through this
 * button.
 */
function SignOut() {
  const signOut = useSignOut();
  return <button onClick={() => signOut.mutate()}>Sign out</button>;
}

// Marks the welcome as seen, so that no cover lies above the screens. The two tests about the
// cover remove the flag again before they render.
beforeEach(() => localStorage.setItem(WELCOME_FLAG, '1'));
test('nothing is shown until the account is known, but for a word when that takes long', async () => {
  // Held open by hand, so that the time before the answer lasts as long as the test needs.
  const opened = Promise.withResolvers<SignInStatus>();
  const { screen, main } = await renderInWindow(screens, {
    answers: { 'auth.getStatus': () => opened.promise, 'auth.getTermsConsent': () => accepted },
  });
  // Without this wait the empty page below could just mean that the status had not been asked for
  // yet.
  await vi.waitFor(() => expect(main.calls.map((call) => call.path)).toContain('auth.getStatus'));
  expect(screen.container.textContent).toBe('');
  // The expectation is tried again until the heading appears, which covers the delay before it.
  await expect.element(screen.getByRole('heading', { name: 'Opening your data' })).toBeVisible();
  opened.resolve(signedIn);
  await expect.element(screen.getByText('The screens')).toBeVisible();
  await expect.element(screen.getByText('Opening your data')).not.toBeInTheDocument();
});

// A tier and a user that contradict each other count as signed out, whichever of the two is
// missing. The last row is the plain case, where both say so.
test.each([
  ['anonymous with a user', { ...signedIn, tier: 'anonymous' as const }],
  ['registered without a user', { ...signedIn, user: null }],
  ['signed out', signedOut],
])('%s sees only the login wall', async (_, status) => {
  const { screen } = await renderInWindow(screens, { answers: { 'auth.getStatus': () => status } });
  await expect.element(screen.getByRole('heading', { name: 'Get Great Work Done' })).toBeVisible();
  await expect.element(screen.getByText('The screens')).not.toBeInTheDocument();
});

test.each([
  ['waiting', 'Waiting for your keychain'],
  ['locked', 'Your keychain is locked'],
] as const)(
  'a keychain that is %s is named, and the screens follow by themselves',
  async (keychainHold, name) => {
    // The status carries `keychainHold`, and as long as it does, `useSignInStatus` asks again
    // every 400 ms.
    const { screen, main } = await renderInWindow(screens, {
      answers: {
        'auth.getStatus': () => ({ ...signedOut, keychainHold }),
        'auth.getTermsConsent': () => accepted,
      },
    });
    await expect.element(screen.getByRole('heading', { name })).toBeVisible();
    // Nothing is clicked after this: the next poll brings the new status. That one has no
    // `keychainHold`, so the polling ends with it.
    main.answer('auth.getStatus', () => signedIn);
    await expect.element(screen.getByText('The screens')).toBeVisible();
  },
);

test('a status that cannot be read can be asked for again', async () => {
  const { screen, main } = await renderInWindow(screens, {
    answers: {
      'auth.getStatus': () => {
        // Stands for a status call that fails, which is not the same as an answer that says signed
        // out.
        throw new Error('No answer');
      },
    },
  });
  const again = screen.getByRole('button', { name: 'Try again' });
  await expect.element(again).toBeVisible();
  // The new answer has to be in place before the click, because the click is what asks again.
  // Signed out then leads to the login wall, whose button is looked for below.
  main.answer('auth.getStatus', () => signedOut);
  await again.click();
  await expect.element(screen.getByRole('button', { name: 'Set up on this computer' })).toBeVisible();
});

test('setting up on this computer shows the code and ends at the screens', async () => {
  // Keeps the poll unanswered, so that the code and the address stay on the page long enough to be
  // checked.
  const approval = Promise.withResolvers<unknown>();
  const { screen, main } = await renderInWindow(screens, {
    answers: {
      'auth.getStatus': () => signedOut,
      'auth.getTermsConsent': () => accepted,
      'auth.startGithubLogin': () => login,
      'auth.pollGithubLogin': () => approval.promise,
    },
  });
  await screen.getByRole('button', { name: 'Set up on this computer' }).click();
  await screen.getByRole('button', { name: 'No page opened?' }).click();
  await expect.element(screen.getByText('ABCD-1234')).toBeVisible();
  await expect.element(screen.getByText(login.verificationUri)).toBeVisible();
  // Changed before the approval arrives: `refreshAuth` reads the status again right after it. In
  // the other order that reading could still find the owner signed out, and nothing would ask
  // again soon.
  main.answer('auth.getStatus', () => signedIn);
  approval.resolve({ user, isNewUser: true });
  await expect.element(screen.getByText('The screens')).toBeVisible();
});

test('a cancelled sign-in leaves the way free for another, and its end is not shown', async () => {
  // The poll of the first attempt hangs on this promise until after the second attempt has failed.
  const first = Promise.withResolvers<unknown>();
  const { screen, main } = await renderInWindow(screens, {
    answers: {
      'auth.getStatus': () => signedOut,
      'auth.startGithubLogin': () => login,
      'auth.pollGithubLogin': () => first.promise,
    },
  });
  // A locator looks for its element at each use, so it finds the button again after Cancel has
  // brought the form back.
  const start = screen.getByRole('button', { name: 'Set up on this computer' });
  await start.click();
  await screen.getByRole('button', { name: 'No page opened?' }).click();
  await expect.element(screen.getByText('ABCD-1234')).toBeVisible();
  await screen.getByRole('button', { name: 'Cancel' }).click();
  // Only the second poll gets this error; the first call already waits on its own promise.
  main.answer('auth.pollGithubLogin', () => {
    throw new Error('GitHub authorization timed out');
  });
  await start.click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('GitHub authorization timed out');
  // The counter in `useSignIn` stands at 1 for the first start, 2 after the cancel and 3 for the
  // second start. This rejection belongs to attempt 1, which no longer matches 3, so its message
  // is dropped.
  first.reject(new Error('The first one ended'));
  // The failure of the second attempt still stands, with its way to try again.
  await expect.element(screen.getByRole('button', { name: 'Try again' })).toBeVisible();
  await expect.element(screen.getByText('The first one ended')).not.toBeInTheDocument();
});

test('whose sign-in has ended reads that nothing is lost', async () => {
  // `isReturning` changes the wording: the button says "Sign in" where a newcomer reads "Set up".
  const status = { ...signedOut, isReturning: true };
  const { screen } = await renderInWindow(screens, { answers: { 'auth.getStatus': () => status } });
  await expect.element(screen.getByRole('button', { name: 'Sign in on this computer' })).toBeVisible();
  await expect.element(screen.getByText(/Your work is still here/)).toBeVisible();
});

test('an account service elsewhere offers its own ways to sign in', async () => {
  // Only Google is on here, so its button shows and the word GitHub appears nowhere.
  const status = { ...signedOut, methods: { google: true, github: false, thisComputer: false } };
  const { screen, main } = await renderInWindow(screens, { answers: { 'auth.getStatus': () => status } });
  await screen.getByRole('button', { name: 'Continue with Google' }).click();
  await expect.element(screen.getByRole('status')).toHaveTextContent('Waiting for you in your browser');
  // Proves that the button went to the Google procedure and not to the device login, whose waiting
  // line reads the same.
  expect(main.calls.at(-1)?.path).toBe('auth.loginWithGoogle');
  await expect.element(screen.getByText('GitHub')).not.toBeInTheDocument();
});

test('the terms are agreed to before the screens, in the version that was shown', async () => {
  const { screen, main } = await renderInWindow(screens, {
    answers: {
      'auth.getStatus': () => signedIn,
      'auth.getTermsConsent': () => ({ accepted: false, currentVersion: '2' }),
      'auth.openTerms': () => ({ success: true }),
      'auth.acceptTerms': () => ({ success: true }),
    },
  });
  // Reading a policy is not agreeing to it: the page is opened, and the screens stay away.
  await screen.getByRole('button', { name: 'privacy policy' }).click();
  expect(main.calls.at(-1)).toEqual({ path: 'auth.openTerms', input: { page: 'privacy' } });
  await expect.element(screen.getByText('The screens')).not.toBeInTheDocument();
  // From here on the consent counts as given, so the screens can follow once the owner has agreed.
  main.answer('auth.getTermsConsent', () => accepted);
  await screen.getByRole('button', { name: 'Agree and continue' }).click();
  await expect.element(screen.getByText('The screens')).toBeVisible();
  // Looks through all calls and not just the last, since others may follow the acceptance. The
  // version has to be the '2' that the consent answer named.
  expect(main.calls).toContainEqual({ path: 'auth.acceptTerms', input: { version: '2' } });
});

test('the next account is asked for its own consent', async () => {
  const { screen, main } = await renderInWindow(
    <>
      <SignOut />
      {screens}
    </>,
    {
      answers: {
        'auth.getStatus': () => signedIn,
        'auth.getTermsConsent': () => accepted,
        'auth.logout': () => ({ success: true }),
        'auth.startGithubLogin': () => login,
        'auth.pollGithubLogin': () => ({ user, isNewUser: true }),
      },
    },
  );
  await expect.element(screen.getByText('The screens')).toBeVisible();
  // Signing out reads the status again, so the answer must already say signed out when the button
  // is clicked.
  main.answer('auth.getStatus', () => signedOut);
  await screen.getByRole('button', { name: 'Sign out' }).click();
  const start = screen.getByRole('button', { name: 'Set up on this computer' });
  await expect.element(start).toBeVisible();
  main.answer('auth.getStatus', () => signedIn);
  // The account before had agreed. If its consent were still kept after the change, the screens
  // would open here and the heading below would not appear.
  main.answer('auth.getTermsConsent', () => ({ accepted: false, currentVersion: '2' }));
  await start.click();
  await expect.element(screen.getByRole('heading', { name: 'Before you start' })).toBeVisible();
});

test('the next account does not find what the one before has typed', async () => {
  // Defined inside the test, as nothing else needs a field that keeps its unsent text.
  function Reminder() {
    const [text, setText] = useUnsentText('reminder');
    return <input aria-label="Reminder" value={text} onChange={({ target }) => setText(target.value)} />;
  }
  const { screen } = await renderInWindow(
    <>
      <SignOut />
      <Reminder />
    </>,
    { answers: { 'auth.getStatus': () => signedIn, 'auth.logout': () => ({ success: true }) } },
  );
  const field = screen.getByRole('textbox', { name: 'Reminder' });
  await field.fill('Raise for Anna');
  await screen.getByRole('button', { name: 'Sign out' }).click();
  // The status stays signed in and the field stays mounted, so it is `forgetFieldTexts` that
  // empties it, not a new mount.
  await expect.element(field).toHaveValue('');
});

test('the welcome cover plays once, above the screens', async () => {
  localStorage.removeItem(WELCOME_FLAG);
  const answers = { 'auth.getStatus': () => signedIn, 'auth.getTermsConsent': () => accepted };
  const first = await renderInWindow(screens, { answers });
  await expect.element(first.screen.getByTestId('welcome')).toBeInTheDocument();
  await expect.element(first.screen.getByText('The screens')).toBeInTheDocument();
  // Unmounted before the 1750 ms are over, which clears the timer. The flag is therefore not
  // written, and a cover that was cut short plays again.
  await first.screen.unmount();
  expect(localStorage.getItem(WELCOME_FLAG)).toBeNull();

  const second = await renderInWindow(screens, { answers });
  await expect.element(second.screen.getByTestId('welcome')).toBeInTheDocument();
  // The flag is written just before the cover is taken away, so it is waited for first.
  await vi.waitFor(() => expect(localStorage.getItem(WELCOME_FLAG)).toBe('1'));
  await expect.element(second.screen.getByTestId('welcome')).not.toBeInTheDocument();
  await second.screen.unmount();

  const third = await renderInWindow(screens, { answers });
  await expect.element(third.screen.getByText('The screens')).toBeVisible();
  await expect.element(third.screen.getByTestId('welcome')).not.toBeInTheDocument();
});

test('who asked for less motion never sees the cover', async () => {
  localStorage.removeItem(WELCOME_FLAG);
  // Bound to the window, because `matchMedia` fails when it is called without it.
  const real = window.matchMedia.bind(window);
  // Only the question about motion is answered here; other queries get their real answer.
  const spy = vi
    .spyOn(window, 'matchMedia')
    .mockImplementation((query) =>
      query.includes('reduced-motion') ? ({ matches: true } as MediaQueryList) : real(query),
    );
  try {
    const answers = { 'auth.getStatus': () => signedIn, 'auth.getTermsConsent': () => accepted };
    const { screen } = await renderInWindow(screens, { answers });
    await expect.element(screen.getByText('The screens')).toBeVisible();
    await expect.element(screen.getByTestId('welcome')).not.toBeInTheDocument();
  } finally {
    // Restored even when an expectation fails, or later tests would run with less motion too.
    spy.mockRestore();
  }
});
