/*
 * Connects a service to a room through one of the owner's accounts. useAccountChoice narrows the
 * connections to usable ones and settles which is meant, AccountChoice draws that result, and the
 * dialog sends the account's id with the room's ids. The hook and its view are separate so that
 * the caller holds the choice and can block its own button until an account is settled. The dialog
 * closes only when the server answers that the service is ready.
 */
import { useState } from 'react';
import { useConnections } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { useRefreshRoom } from '../setup/useRefreshRoom.ts';
import { Note, Problem } from './paneParts.tsx';

/** The working accounts of a service, undefined while they are being read. A single one needs no choosing. */
export function useAccountChoice(integrationId: string, initial?: string) {
  // The initial id is read on the first render only; a later change of the argument does not move
  // the choice.
  const [chosen, choose] = useState(initial);
  // The check for integrationId in the config comes before the comparison because not every kind
  // of connection has that key.
  const accounts = useConnections().data?.filter(
    ({ status, revoked, config }) =>
      status === 'connected' &&
      !revoked &&
      'integrationId' in config &&
      config.integrationId === integrationId,
  );
  // A single account is taken even if another id was chosen before. With several, the chosen id
  // must still be among them: if that account is disconnected, the result becomes undefined and
  // the dialog's Add button is disabled again.
  const account = accounts?.length === 1 ? accounts[0] : accounts?.find(({ id }) => id === chosen);
  return { accounts, account, choose };
}

export function AccountChoice({
  name,
  choice: { accounts, account, choose },
}: {
  name: string;
  choice: ReturnType<typeof useAccountChoice>;
}) {
  // Undefined accounts are still loading and draw nothing, so the note about a missing account
  // appears only once the list is known to be empty.
  if (!accounts) return null;
  if (accounts.length === 0)
    return <Note>No connected {name} account. Connect it in Settings → Connections first.</Note>;
  if (accounts.length === 1) return <p>Account: {account?.name}</p>;
  return (
    <Field label="Account">
      <Select
        placeholder="Choose an account"
        options={accounts.map((one) => ({ value: one.id, label: one.name }))}
        value={account?.id ?? null}
        onValueChange={choose}
      />
    </Field>
  );
}

interface AddRoomServiceDialogProps {
  workspaceId: string;
  programId: string;
  /** Without one, the room's first working job. */
  jobId?: string;
  integrationId: string;
  name: string;
  onClose: () => void;
}

/** Lets a room's job read a service. It is open as long as it is drawn. */
export function AddRoomServiceDialog({ name, onClose, ...input }: AddRoomServiceDialogProps) {
  const refresh = useRefreshRoom();
  const choice = useAccountChoice(input.integrationId);
  const { account } = choice;
  const add = api.programs.addRoomService.useMutation({
    // A request can succeed without the service being ready. The dialog then stays open and shows
    // the detail from the answer in the place of an error. When it is ready, the room is refreshed
    // before the dialog closes.
    onSuccess: ({ ready }) => (ready ? refresh().then(onClose) : undefined),
  });
  return (
    // Events rise through a portal, and a card that opens on a click may stand around this.
    <div role="presentation" className="contents" onClick={(event) => event.stopPropagation()}>
      <Dialog
        open
        onOpenChange={onClose}
        title={`Add ${name} to this room`}
        description={`The room can read ${name} through this account. Anything it sends still asks you first.`}
        actions={
          <>
            <Button
              variant="accent"
              disabled={!account}
              pending={add.isPending}
              onClick={() => account && add.mutate({ ...input, connectionId: account.id })}
            >
              {add.isPending ? 'Checking the account…' : `Add ${name}`}
            </Button>
            <Button variant="quiet" onClick={onClose}>
              Cancel
            </Button>
          </>
        }
      >
        <div className="space-y-2 text-ui">
          <AccountChoice name={name} choice={choice} />
          <Problem of={add.error ?? add.data?.detail} />
        </div>
      </Dialog>
    </div>
  );
}
