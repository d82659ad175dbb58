/*
 * Draws the account page: the profile form, the signed-in user with a way to sign out, and the
 * version with its updates and diagnostics. Each row reads its own query and each button runs its
 * own mutation, which shows as pending on that button alone. The update moves from available to
 * downloaded, and the restart button appears with the second.
 */
import { useCopyDiagnostics } from '#renderer/shell/feedback/useCopyDiagnostics.ts';
import { UserProfileForm } from '#renderer/shell/identity/UserProfileForm.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useSignOut } from '#renderer/shell/sign-in/accountChange.ts';
import { useSignInStatus } from '#renderer/shell/sign-in/useSignIn.ts';
import { PageHeading } from '#renderer/ui/Page.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { SettingRow } from '#renderer/ui/SettingRow.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { toastError } from '#renderer/ui/toastError.ts';

export function AccountSection() {
  // Undefined while the status is still being read or nobody is signed in; the row with the
  // address and the sign-out button is then left out.
  const user = useSignInStatus().data?.user;
  const signOut = useSignOut();
  const diagnostics = useCopyDiagnostics('Diagnostics copied');
  const { data: version } = api.updates.getVersion.useQuery();
  // Asked again every 30 seconds, so a download that finishes while the page is open brings up the
  // restart button.
  const { data: update } = api.updates.getState.useQuery(undefined, { refetchInterval: 30_000 });
  const install = api.updates.installAndRestart.useMutation({
    // A refusal can arrive as a normal answer with ok set to false, which onError never sees, so
    // it is reported here.
    onSuccess: (answer) => answer.ok || toastError(answer.message),
    onError: toastError,
  });
  const showLogs = api.diagnostics.revealLogsFolder.useMutation({ onError: toastError });
  // Begins with a space because it is joined to the sentence about the current version, and is
  // empty when there is no update.
  const news = update?.available
    ? ` Version ${update.version} is ${update.downloaded ? 'ready to install' : 'available'}.`
    : '';
  return (
    <>
      <PageHeading title="Account" subtitle="How you appear in Tavrin, and who is signed in." />
      <Sheet data-setting="profile" tabIndex={-1} className="p-4">
        <h2 className="mb-2">Profile and avatar</h2>
        <div className="max-w-md">
          <UserProfileForm compact={false} />
        </div>
      </Sheet>
      <Sheet className="mt-4">
        {user && (
          <SettingRow id="signed-in" label="Signed in" description={user.email}>
            <Button size="sm" pending={signOut.isPending} onClick={() => signOut.mutate()}>
              Sign out
            </Button>
          </SettingRow>
        )}
        <SettingRow id="about" label="About and updates" description={`Tavrin ${version ?? '…'}.${news}`}>
          {update?.downloaded && (
            <Button size="sm" variant="accent" pending={install.isPending} onClick={() => install.mutate()}>
              Restart and update
            </Button>
          )}
          <Button size="sm" pending={diagnostics.isCopying} onClick={() => void diagnostics.copy()}>
            Copy diagnostics
          </Button>
          <Button size="sm" pending={showLogs.isPending} onClick={() => showLogs.mutate()}>
            Show log file
          </Button>
        </SettingRow>
      </Sheet>
    </>
  );
}
