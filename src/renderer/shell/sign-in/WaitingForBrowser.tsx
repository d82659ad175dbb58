/*
 * Tells the owner that sign-in goes on in their browser and offers a way out. The status line and
 * Cancel show in either case; the card with the code and the address appears only once `login` is
 * there. Both values can be copied, for an owner who has to type or open them by hand.
 */
import { Button } from '#renderer/ui/Button.tsx';
import { CopyButton } from '#renderer/ui/CopyButton.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { DeviceLogin } from '#shared/schemas/account.ts';

interface WaitingForBrowserProps {
  /**
   * Null until the device login has been started, and for the whole wait with Google, which
   * `useSignIn` gives no code.
   */
  login: DeviceLogin | null;
  onCancel: () => void;
}

/** What to do in the browser, and what to do when no page has opened there. */
export function WaitingForBrowser({ login, onCancel }: WaitingForBrowserProps) {
  // No state is kept here: what shows follows from `login` alone, and Cancel just calls
  // `onCancel`.
  return (
    <section aria-label="Finish in your browser" className="mt-8 grid w-full justify-items-center gap-4">
      <p role="status" className="flex items-center gap-2 text-ui text-ink-2">
        <Spinner className="text-running-ink" />
        Waiting for you in your browser
      </p>
      {login && (
        <div className="w-full rounded-3 bg-sheet text-left shadow-1">
          <div className="flex items-center gap-2 px-4 py-3">
            <div className="flex-1">
              <h2 className="text-small font-normal text-ink-3">Asked for a code? Use this one</h2>
              <p className="mt-1 font-mono text-page font-medium tracking-widest">{login.userCode}</p>
            </div>
            <CopyButton text={login.userCode} label="Copy code" />
          </div>
          <div className="flex items-center gap-2 border-t border-line px-4 py-3">
            <div className="min-w-0 flex-1">
              <h2 className="text-small font-normal text-ink-3">No page opened? Go to this address</h2>
              <p className="mt-1 text-ui wrap-anywhere">{login.verificationUri}</p>
            </div>
            <CopyButton text={login.verificationUri} label="Copy address" />
          </div>
        </div>
      )}
      <Button variant="quiet" onClick={onCancel}>
        Cancel
      </Button>
    </section>
  );
}
