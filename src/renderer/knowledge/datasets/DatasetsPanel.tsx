import { Database, Plug, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { WorkspaceDatasetsList } from './WorkspaceDatasetsList.tsx';

const KIND_LABEL = { postgres: 'Postgres', sqlite: 'SQLite' };

/** The tables of a workspace and the databases that it may read. */
export function DatasetsPanel() {
  const workspaceId = useActiveProjectId();
  return (
    <Disclosure label="Data" defaultOpen className="mt-5">
      <Disclosure label="Manage tables">
        <WorkspaceDatasetsList workspaceId={workspaceId} />
      </Disclosure>
      <Disclosure
        label={
          <>
            <Plug /> Connections
          </>
        }
      >
        <Connections workspaceId={workspaceId} />
      </Disclosure>
    </Disclosure>
  );
}

function Connections({ workspaceId }: { workspaceId: string }) {
  const connections = api.datasets.listConnections.useQuery({ workspaceId });
  const [isAdding, setIsAdding] = useState(false);
  const [removing, setRemoving] = useState<{ id: string; name: string } | null>(null);
  const outcome = { onError: toastError, onSettled: () => connections.refetch() };
  const pick = api.datasets.pickSqliteConnection.useMutation(outcome);
  const remove = api.datasets.removeConnection.useMutation({
    ...outcome,
    onSuccess: () => setRemoving(null),
  });

  return (
    <div className="grid max-w-140 gap-2 py-1 text-ui">
      <p className="text-ink-2">
        Connect a Postgres database or an SQLite file to source figures in documents from it. Tavrin only
        reads it.
      </p>
      {connections.isError && (
        <p role="alert" className="text-failed-ink">
          {connections.error.message}
        </p>
      )}
      {connections.data?.map((connection) => (
        <div key={connection.id} className="flex items-center gap-2">
          <Database className="text-ink-3" />
          <span className="truncate font-medium">{connection.name}</span>
          <span className="mr-auto text-small text-ink-2">{KIND_LABEL[connection.type]}</span>
          <IconButton
            icon={Trash2}
            label={`Remove ${connection.name}`}
            onClick={() => setRemoving(connection)}
          />
        </div>
      ))}
      <div className="flex flex-wrap gap-2">
        <Button size="sm" onClick={() => setIsAdding(true)}>
          Add Postgres…
        </Button>
        <Button size="sm" pending={pick.isPending} onClick={() => pick.mutate({ workspaceId })}>
          Add SQLite file…
        </Button>
      </div>
      {isAdding && <PostgresDialog workspaceId={workspaceId} onClose={() => setIsAdding(false)} />}
      {removing && (
        <ConfirmDialog
          open
          onOpenChange={() => setRemoving(null)}
          title={`Remove “${removing.name}”?`}
          description="Figures that come from it can no longer be refreshed. The database is not touched."
          confirmLabel="Remove connection"
          variant="danger"
          pending={remove.isPending}
          onConfirm={() => remove.mutate({ id: removing.id })}
        />
      )}
    </div>
  );
}

function PostgresDialog({ workspaceId, onClose }: { workspaceId: string; onClose: () => void }) {
  const { datasets } = api.useUtils();
  const [name, setName] = useState('');
  const [connectionString, setConnectionString] = useState('');
  const add = api.datasets.addPostgresConnection.useMutation({
    // The call holds a password.
    gcTime: 0,
    onSuccess: () => datasets.listConnections.invalidate(),
  });
  return (
    <Dialog open onOpenChange={onClose} title="Add a Postgres database">
      <form
        className="grid gap-3"
        onSubmit={(event) => {
          event.preventDefault();
          add.mutate({ workspaceId, name, connectionString }, { onSuccess: onClose });
        }}
      >
        <Field label="Name">
          <Input value={name} onChange={(event) => setName(event.target.value)} />
        </Field>
        <Field
          label="Connection string"
          hint="Like postgres://user:password@host/database. It is tried first, then kept encrypted."
          error={add.error?.message}
        >
          <Input
            type="password"
            autoComplete="off"
            value={connectionString}
            onChange={(event) => setConnectionString(event.target.value)}
          />
        </Field>
        <Button
          type="submit"
          variant="accent"
          className="w-fit"
          disabled={!name.trim() || !connectionString.trim()}
          pending={add.isPending}
        >
          Connect
        </Button>
      </form>
    </Dialog>
  );
}
