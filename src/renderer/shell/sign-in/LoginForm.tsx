import { MonitorCheck } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { GithubLogo, GoogleLogo } from './providerLogos.tsx';
import { useSignIn } from './useSignIn.ts';
import { useSignInStatus } from './useSignInStatus.ts';
import { WaitingForBrowser } from './WaitingForBrowser.tsx';

const wide = 'w-full';

export function LoginForm() {
  const { data: status, refetch } = useSignInStatus();
  const { state, start, cancel } = useSignIn();

  if (!status) {
    return (
      <ErrorState
        title="Tavrin couldn't open your account"
        text="Nothing is lost. Try again, and if it keeps happening, restart Tavrin."
        onRetry={() => void refetch()}
      />
    );
  }
  if (state.phase === 'waiting') {
    return <WaitingForBrowser login={state.login} onCancel={cancel} />;
  }
  const { google, github, thisComputer } = status.methods;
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
            {state.phase === 'failed' ? 'Try again' : 'Set up on this computer'}
          </Button>
          <p className="mt-2 text-small text-ink-3">
            Your account stays on this computer. You confirm it once in your browser.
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
