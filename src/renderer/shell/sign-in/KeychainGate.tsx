/*
 * Shows one of two pages: a locked keychain offers quitting, as a new start is needed, while a
 * pending one shows a spinner and no button.
 */
import { useQuit } from '#renderer/shell/workspaces/useQuit.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { GatePage } from './GatePage.tsx';

/** Stands in for the screens while the keychain has not given out what tells who is signed in. */
export function KeychainGate({ isLocked }: { isLocked: boolean }) {
  // Called before the branch because hooks must run in the same order on every render, though the
  // locked page alone uses it.
  const { confirm: quit } = useQuit();
  if (isLocked) {
    return (
      <GatePage>
        <h1 className="text-page">Your keychain is locked</h1>
        <p className="mt-3 text-ink-2">
          Tavrin keeps your sign-in and your keys there. Unlock it, then start Tavrin again.
        </p>
        <Button className="mt-6" onClick={quit}>
          Quit Tavrin
        </Button>
      </GatePage>
    );
  }
  // Nothing here polls; the page stays until the parent draws something else.
  return (
    <GatePage>
      <h1 className="text-page">Waiting for your keychain</h1>
      <p role="status" className="mt-3 text-ink-2">
        If your system asks you to unlock it, answer there. Tavrin then goes on by itself.
      </p>
      <Spinner className="mt-6 text-running-ink" />
    </GatePage>
  );
}
