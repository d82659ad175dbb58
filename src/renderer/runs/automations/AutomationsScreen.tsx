/*
 * Shows the automations of the active workspace as a table, or the editor when the address carries
 * an id. One query for the workspace's hooks feeds both: the screen narrows it to the manual ones,
 * then passes the whole set to the table or a single one to the editor. Switching and deleting in
 * the table change nothing locally; they invalidate that query, and the new answer redraws the
 * rows.
 */
import { Trash2, Webhook } from 'lucide-react';
import { useState } from 'react';
import { Link, useParams } from 'react-router';
import { toast } from 'sonner';
import { AUTOMATIONS, PlaybooksLayout } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { cronInWords } from '#renderer/playbooks/schedule/describeTrigger.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { textOf } from '#shared/isRecord.ts';
import { AutomationEditor } from './AutomationEditor.tsx';
import { EVENTS, HOOK_TYPES, type Automation } from './automationForm.ts';

/** The automations, or the editor of the one that the address names. */
export function AutomationsScreen() {
  useSetPageContext('playbooks');
  const { hookId } = useParams();
  const workspaceId = useActiveProjectId();
  // With `staleTime` at zero a cached answer is fetched again on mount, and `isFetchedAfterMount`
  // tells when that has happened.
  const { data, error, refetch, isFetchedAfterMount } = api.hooks.list.useQuery(
    { workspaceId },
    { staleTime: 0 },
  );

  function body() {
    // Comes before the check for data, since an empty form needs nothing from the list.
    if (hookId === 'new') return <AutomationEditor workspaceId={workspaceId} />;
    // A form that began with an old answer would write it back.
    if (!data || (hookId && !isFetchedAfterMount)) {
      // The table may start from a cached answer, but the editor waits. An error is shown with a
      // retry; otherwise the rows stand for loading.
      return (
        <Sheet>
          {error ? <ErrorState text={error.message} onRetry={() => void refetch()} /> : <LoadingRows />}
        </Sheet>
      );
    }
    // The hooks of a workflow's own schedule and of a room are changed there.
    const own = data.filter(({ source }) => source === 'manual');
    if (!hookId) return <AutomationsList workspaceId={workspaceId} automations={own} />;
    // Searches the narrowed list, so the address of a hook with another source ends at the empty
    // state below, just as an unknown id does.
    const stored = own.find(({ id }) => id === hookId);
    if (stored) return <AutomationEditor workspaceId={workspaceId} stored={stored} />;
    return (
      <Sheet>
        <EmptyState title="This automation no longer exists" text="It may have been deleted." />
      </Sheet>
    );
  }
  return <PlaybooksLayout>{body()}</PlaybooksLayout>;
}

function startOf({ type, config, triggerEvent }: Automation): string {
  // `config` is loosely typed, so both values go through `textOf`; a missing expression is
  // described as an empty one.
  if (type === 'schedule') return cronInWords(textOf(config.cron) ?? '', textOf(config.timezone));
  // An event without readable words appears under its raw name. An event hook with no event set
  // gets the general words for its type.
  return type === 'event' && triggerEvent ? (EVENTS[triggerEvent] ?? triggerEvent) : HOOK_TYPES[type];
}

function AutomationsList({ workspaceId, automations }: { workspaceId: string; automations: Automation[] }) {
  const { hooks } = api.useUtils();
  const { data: playbooks } = api.playbooks.list.useQuery({ workspaceId });
  // Holds the automation that waits for confirmation, and doubles as the dialog's open state:
  // undefined means closed.
  const [doomed, setDoomed] = useState<Automation>();
  const update = api.hooks.update.useMutation({
    // The switch draws the stored value, so it moves once the refreshed list arrives. Returning
    // the promise keeps the mutation pending until then.
    onSuccess: () => hooks.list.invalidate(),
    onError: toastError,
  });
  const remove = api.hooks.delete.useMutation({
    onSuccess() {
      void hooks.list.invalidate();
      // Closes the dialog only on success; after a failure it stays open for another try.
      setDoomed(undefined);
      toast.success('Automation deleted');
    },
    onError: toastError,
  });
  function workOf({ action, playbookId }: Automation): string {
    if (action?.type === 'create_task') return `Creates the to-do "${action.title}"`;
    if (action?.type === 'run_task') return 'Works on a to-do';
    // Also covers a hook without an action, through the hook's own `playbookId`. With a playbook
    // named Digest this reads "Runs Digest"; while the playbooks load, or when the id matches
    // none, it reads "Runs a workflow".
    return `Runs ${playbooks?.find(({ id }) => id === playbookId)?.name ?? 'a workflow'}`;
  }

  // Has to stay below the hooks above, since React needs the same hooks on every render, whether
  // or not the list is empty.
  if (automations.length === 0) {
    return (
      <Sheet>
        <EmptyState
          icon={Webhook}
          title="No automations yet"
          text="An automation runs a workflow or creates a to-do when something happens, or when another program calls."
        />
      </Sheet>
    );
  }
  return (
    <Sheet>
      <Table aria-label="Automations" className="[&_td]:h-12">
        <thead>
          <tr>
            <Th className="w-18">Active</Th>
            <Th>Automation</Th>
            <Th>Starts</Th>
            <Th className="w-28">Last started</Th>
            <Th className="w-15">
              <span className="sr-only">Actions</span>
            </Th>
          </tr>
        </thead>
        <tbody>
          {automations.map((automation) => {
            // The link's `after:inset-0` layer stretches over the whole row, which is why the row
            // is `relative`. The switch comes before the link and needs `z-1` to stay clickable;
            // the delete button comes after it, so `relative` is enough.
            const { id, name, lastTriggeredAt } = automation;
            return (
              <tr key={id} className="relative hover:bg-hover">
                <Td>
                  <Switch
                    label={name}
                    labelHidden
                    className="relative z-1"
                    checked={automation.active}
                    onCheckedChange={(active) => update.mutate({ id, active })}
                  />
                </Td>
                <Td>
                  <Link
                    to={`${AUTOMATIONS}/${encodeURIComponent(id)}`}
                    className="block rounded-1 font-semibold after:absolute after:inset-0"
                  >
                    <span className="block truncate">{name}</span>
                  </Link>
                  <span className="block truncate text-small text-ink-2">{workOf(automation)}</span>
                </Td>
                <Td className="text-ink-2">{startOf(automation)}</Td>
                <Td className="text-ink-2">
                  {lastTriggeredAt ? <RelativeTime iso={lastTriggeredAt} /> : 'Never'}
                </Td>
                <Td>
                  <IconButton
                    icon={Trash2}
                    label={`Delete ${name}`}
                    className="relative"
                    onClick={() => setDoomed(automation)}
                  />
                </Td>
              </tr>
            );
          })}
        </tbody>
      </Table>
      {doomed && (
        <ConfirmDialog
          open
          onOpenChange={() => setDoomed(undefined)}
          title={`Delete "${doomed.name}"?`}
          description="It starts nothing any more. The runs and to-dos that it has made stay."
          confirmLabel="Delete automation"
          variant="danger"
          pending={remove.isPending}
          onConfirm={() => remove.mutate({ id: doomed.id })}
        />
      )}
    </Sheet>
  );
}
