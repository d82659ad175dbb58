/*
 * Saves, lists and removes sign-ins for websites. The form is checked on submit, one field after
 * the other, and then sent; the list is fetched again after a save or a removal and is not changed
 * by hand. Removing takes two steps that share the `removing` state: the button of a row sets it,
 * and the confirmation sends its id.
 */
import { Trash2 } from 'lucide-react';
import { useState, type SubmitEvent } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { parseAllowedHosts } from '#shared/webHosts.ts';
import { ConfigFieldInput } from './setup/fields.tsx';

const EXAMPLE_HOST = 'portal.example.com';
/**
 * Serves as the first state, as the reset after a save and as the source of the keys that `input`
 * accepts.
 */
const EMPTY = { site: '', username: '', password: '' };

/** The websites at which an agent's browser may sign in for the owner. */
export function SavedSignInsDialog({ onClose }: { onClose: () => void }) {
  const { data: signIns = [], error, refetch } = api.connections.listBrowserSignIns.useQuery();
  const [form, setForm] = useState(EMPTY);
  // Keeps the site beside the id, because the question names it. Undefined means that nothing is
  // being asked.
  const [removing, setRemoving] = useState<{ id: string; site: string }>();
  const save = api.connections.saveBrowserSignIn.useMutation({
    onSuccess({ site }) {
      toast.success(`Sign-in for ${site} saved`);
      // Cleared on success alone, so after an error the typed values are still there for another
      // try.
      setForm(EMPTY);
      // Returning the promise keeps the save pending until the list has been fetched again.
      return refetch();
    },
    onError: toastError,
  });
  const remove = api.connections.removeBrowserSignIn.useMutation({
    onSuccess() {
      // Closes the question. After an error it stays open, and the removal can be tried again.
      setRemoving(undefined);
      return refetch();
    },
    onError: toastError,
  });

  function submit(event: SubmitEvent) {
    event.preventDefault();
    const [site] = parseAllowedHosts(form.site);
    // Spaces around the username are dropped. Those of the password are sent as typed, since they
    // can be part of it.
    const username = form.username.trim();
    if (!site) toast.error(`Website is required, for example ${EXAMPLE_HOST}`);
    else if (!username) toast.error('Username is required');
    else if (!form.password) toast.error('Password is required');
    else save.mutate({ site, username, password: form.password });
  }

  // Called as a function and not used as a component. A component defined in here would be a new
  // type on each render, and React would mount the input anew and lose the focus at each key.
  const input = (key: keyof typeof EMPTY, label: string, placeholder?: string) => (
    <ConfigFieldInput
      field={{ key, label, placeholder }}
      secret={key === 'password'}
      value={form[key]}
      onChange={(value) => setForm({ ...form, [key]: value })}
    />
  );

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Saved sign-ins"
      description="Tavrin types a password only on its own website. Agents never see it."
    >
      <form className="grid gap-3" onSubmit={submit}>
        {input('site', 'Website', EXAMPLE_HOST)}
        {input('username', 'Username')}
        {input('password', 'Password')}
        <Button type="submit" variant="accent" className="w-fit" pending={save.isPending}>
          Save sign-in
        </Button>
      </form>
      {error && (
        <p role="alert" className="mt-4 text-ui text-failed-ink">
          {error.message}
        </p>
      )}
      <ul className="mt-4 text-ui empty:hidden">
        {signIns.map(({ id, site, username }) => (
          <li key={id} className="flex min-h-9 items-center gap-2 border-t border-line">
            <b className="wrap-anywhere">{site}</b>
            <span className="min-w-0 flex-1 truncate text-ink-2">{username}</span>
            <IconButton icon={Trash2} label={`Remove ${site}`} onClick={() => setRemoving({ id, site })} />
          </li>
        ))}
      </ul>
      {removing && (
        <ConfirmDialog
          open
          onOpenChange={() => setRemoving(undefined)}
          title={`Remove the sign-in for ${removing.site}?`}
          description="Its password is deleted, and agents can no longer sign in there."
          confirmLabel="Remove sign-in"
          variant="danger"
          pending={remove.isPending}
          onConfirm={() => remove.mutate({ id: removing.id })}
        />
      )}
    </Dialog>
  );
}
