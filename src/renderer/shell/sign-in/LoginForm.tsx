/*
 * Draws the sign-in choices and follows one attempt through its phases. The status query says
 * which methods exist and whether the owner is returning; the sign-in hook holds the phase and
 * starts or cancels an attempt. Waiting replaces the buttons with the browser instructions, and a
 * failure brings them back under its message.
 */
import { MonitorCheck } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { CopyButton } from '#renderer/ui/CopyButton.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { DeviceLogin } from '#shared/schemas/account.ts';
import { useSignIn, useSignInStatus } from './useSignIn.ts';

const wide = 'w-full';

/**
 * The order of the checks matters: without a status there are no methods to offer, so that comes
 * first, even before a waiting attempt.
 */
export function LoginForm() {
  const { data: status, refetch } = useSignInStatus();
  const { state, start, cancel } = useSignIn();

  // Trying again fetches the status anew; it does not start a sign-in.
  if (!status) {
    return (
      <ErrorState
        title="Tavrin couldn't open your account"
        text="Nothing is lost. Try again, and if it keeps happening, restart Tavrin."
        onRetry={() => void refetch()}
      />
    );
  }
  // Returning here takes the buttons away, so no second attempt can be started from this form
  // while one is waiting.
  if (state.phase === 'waiting') {
    return <WaitingForBrowser login={state.login} onCancel={cancel} />;
  }
  // thisComputer wins over the other two: when it is set, neither the Google nor the GitHub button
  // is drawn, whatever their flags say. It starts the same 'device' flow as GitHub; Google has a
  // flow of its own.
  const { google, github, thisComputer } = status.methods;
  const { isReturning } = status;
  // Used until an attempt fails. A returning owner first reads "Sign in on this computer", and
  // after a failure "Try again".
  const begin = isReturning ? 'Sign in on this computer' : 'Set up on this computer';
  // Without thisComputer the buttons follow the flags one by one: google alone gives one button,
  // both give two, and neither gives the text about settings, so the form is not left empty.
  return (
    <div className="mt-8 grid w-full gap-2">
      {state.phase === 'failed' && (
        <p role="alert" className="mb-2 text-ui text-failed-ink">
          {state.message}
        </p>
      )}
      {thisComputer ? (
        <>
          <Button variant="accent" className={wide} onClick={() => void start('device')}>
            <MonitorCheck />
            {state.phase === 'failed' ? 'Try again' : begin}
          </Button>
          <p className="mt-2 text-small text-ink-3">
            {isReturning
              ? 'Your work is still here. Confirm in your browser that it is you, and you are back in it.'
              : 'Your account stays on this computer. You confirm it once in your browser.'}
          </p>
        </>
      ) : (
        <>
          {google && (
            <Button className={wide} onClick={() => void start('google')}>
              <GoogleLogo />
              Continue with Google
            </Button>
          )}
          {github && (
            <Button className={wide} onClick={() => void start('device')}>
              <GithubLogo />
              Continue with GitHub
            </Button>
          )}
          {!google && !github && (
            <p className="text-ui text-ink-2">
              No way to sign in is set up. Add one to the settings of this installation and restart Tavrin.
            </p>
          )}
        </>
      )}
    </div>
  );
}

/**
 * Shared by both logos: a drawing on a 24-unit grid shown at 16 pixels. It is hidden from screen
 * readers because the button's text already names the service.
 */
const size = { width: 16, height: 16, viewBox: '0 0 24 24', 'aria-hidden': true } as const;

/**
 * The four fills are fixed, so this logo keeps its colours whatever the text colour of the button
 * is.
 */
function GoogleLogo() {
  return (
    <svg {...size}>
      <path
        fill="#4285f4"
        d="M22.56 12.25c0-.78-.07-1.53-.2-2.25H12v4.26h5.92a5.06 5.06 0 0 1-2.2 3.32v2.77h3.57c2.08-1.92 3.27-4.74 3.27-8.1z"
      />
      <path
        fill="#34a853"
        d="M12 23c2.97 0 5.46-.98 7.28-2.66l-3.57-2.77c-.98.66-2.23 1.06-3.71 1.06-2.86 0-5.29-1.93-6.16-4.53H2.18v2.84A11 11 0 0 0 12 23z"
      />
      <path fill="#fbbc05" d="M5.84 14.1a6.6 6.6 0 0 1 0-4.2V7.07H2.18a11 11 0 0 0 0 9.86l3.66-2.84z" />
      <path
        fill="#ea4335"
        d="M12 5.38c1.62 0 3.06.56 4.21 1.64l3.15-3.15A11 11 0 0 0 2.18 7.07l3.66 2.84C6.71 7.3 9.14 5.38 12 5.38z"
      />
    </svg>
  );
}

/**
 * Takes its colour from the surrounding text, so it follows the button and its states.
 */
function GithubLogo() {
  return (
    <svg {...size} fill="currentColor">
      <path d="M12 .3a12 12 0 0 0-3.8 23.38c.6.12.83-.26.83-.57L9 21.07c-3.34.72-4.04-1.61-4.04-1.61-.55-1.39-1.34-1.76-1.34-1.76-1.08-.74.09-.73.09-.73 1.2.09 1.83 1.24 1.83 1.24 1.08 1.83 2.81 1.3 3.5 1 .1-.78.42-1.31.76-1.61-2.67-.3-5.47-1.33-5.47-5.93 0-1.31.47-2.38 1.24-3.22-.14-.3-.54-1.52.1-3.18 0 0 1-.32 3.3 1.23a11.5 11.5 0 0 1 6 0c2.28-1.55 3.29-1.23 3.29-1.23.64 1.66.24 2.88.12 3.18a4.65 4.65 0 0 1 1.23 3.22c0 4.61-2.8 5.63-5.48 5.92.42.36.81 1.1.81 2.22l-.01 3.29c0 .31.2.69.82.57A12 12 0 0 0 12 .3" />
    </svg>
  );
}

interface WaitingForBrowserProps {
  /**
   * Null when there is no address or code to show. The "No page opened?" part is then left out,
   * and the spinner and Cancel remain.
   */
  login: DeviceLogin | null;
  onCancel: () => void;
}

/** The page has opened there by itself. Whoever sees none finds its address, and the code that it may ask for. */
function WaitingForBrowser({ login, onCancel }: WaitingForBrowserProps) {
  // The address and the code sit folded away, as they are needed only when the browser did not
  // open or asks for the code. Each copy button gets the same string that is shown beside it. The
  // address may break anywhere, so a long one does not widen the column.
  return (
    <section aria-label="Finish in your browser" className="mt-8 grid w-full justify-items-center gap-4">
      <p role="status" className="flex items-center gap-2 text-ui text-ink-2">
        <Spinner className="text-running-ink" />
        Waiting for you in your browser
      </p>
      {login && (
        <Disclosure
          label="No page opened?"
          indent={false}
          className="grid w-full justify-items-center"
          contentClassName="mt-2 w-full rounded-3 bg-sheet text-left shadow-1"
        >
          <div className="flex items-center gap-2 px-4 py-3">
            <div className="min-w-0 flex-1">
              <h2 className="text-small font-normal text-ink-3">Go to this address in your browser</h2>
              <p className="mt-1 text-ui wrap-anywhere">{login.verificationUri}</p>
            </div>
            <CopyButton text={login.verificationUri} label="Copy address" />
          </div>
          <div className="flex items-center gap-2 border-t border-line px-4 py-3">
            <div className="flex-1">
              <h2 className="text-small font-normal text-ink-3">Asked for a code? Use this one</h2>
              <p className="mt-1 font-mono text-page font-medium tracking-widest">{login.userCode}</p>
            </div>
            <CopyButton text={login.userCode} label="Copy code" />
          </div>
        </Disclosure>
      )}
      <Button variant="quiet" onClick={onCancel}>
        Cancel
      </Button>
    </section>
  );
}
