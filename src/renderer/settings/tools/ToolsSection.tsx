/*
 * Lists the custom tools of the active workspace, to create, edit, switch or delete, and the
 * built-in tools, to look up and switch. `ToolsSection` holds one `selection`, which decides
 * whether the built-in, the new or the edit dialog is open, so two of them cannot show at once.
 * `CustomTools` receives it with its setter and draws the edit dialog itself; the confirmation of
 * a deletion has a state of its own. The lists are not changed locally: after a mutation they are
 * asked for again.
 */
import { Plus, Trash2, Wrench } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { PageGroup, PageHeading } from '#renderer/ui/Page.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { BUILT_IN_TOOL_CATALOG } from '#shared/builtInToolCatalog.ts';
import { WizardErrorBoundary } from '#renderer/ui/WizardErrorBoundary.tsx';
import { BuiltInToolDetail, BuiltInToolsList, type ToolSelection } from './builtInTools.tsx';
import { ToolForm, ToolWizardInner } from './ToolWizard.tsx';
import type { ProposedTool } from './wizardState.ts';

export function ToolsSection() {
  const { customTools, settings } = api.useUtils();
  const [selection, setSelection] = useState<ToolSelection>();
  const [query, setQuery] = useState('');
  // The dialogs here are mounted only while open, so whatever change they report is taken as
  // closing and the argument is ignored.
  const close = () => setSelection(undefined);

  const disabled = api.settings.getDisabledBuiltInTools.useQuery();
  // Before the first answer this set is empty, and every tool would look switched on. The list
  // below is therefore drawn only when there is data.
  const disabledIds = new Set(disabled.data);
  // Serves both the switches in the list and the one in the dialog. No workspace goes along, since
  // the choice holds for all of them.
  const toggle = api.settings.setBuiltInToolEnabled.useMutation({
    onError: toastError,
    // Runs after a failure too, so the switches show what is stored. The promise is returned,
    // which keeps the mutation pending until the new list is in.
    onSettled: () => settings.getDisabledBuiltInTools.invalidate(),
  });
  // The selection holds only an id, so the entry is looked up on each render. For another kind of
  // selection, or an id that the catalog lacks, this is undefined and no dialog opens.
  const builtIn = BUILT_IN_TOOL_CATALOG.find(
    ({ id }) => selection?.kind === 'builtin' && id === selection.id,
  );
  return (
    <>
      <PageHeading
        title="Tools"
        subtitle="What your agents can do beside their connections."
        actions={
          <Button onClick={() => setSelection({ kind: 'new' })}>
            <Plus /> New tool
          </Button>
        }
      />
      <CustomTools selection={selection} onSelect={setSelection} />
      <PageGroup
        title="Built-in tools"
        data-setting="built-in-tools"
        tabIndex={-1}
        actions={
          <SearchField
            label="Search built-in tools"
            size="sm"
            value={query}
            onChange={setQuery}
            className="w-56"
          />
        }
      >
        <p className="mb-2 text-ui text-ink-2">A tool that you switch off is off in every workspace.</p>
        {disabled.data ? (
          <BuiltInToolsList
            selection={selection}
            onSelect={(id) => setSelection({ kind: 'builtin', id })}
            filterQuery={query}
            disabledIds={disabledIds}
            onToggle={(toolId, enabled) => toggle.mutate({ toolId, enabled })}
          />
        ) : (
          <Pending of={disabled} />
        )}
      </PageGroup>
      {builtIn && (
        <Dialog open onOpenChange={close} title={builtIn.displayName}>
          <BuiltInToolDetail
            tool={builtIn}
            isDisabled={disabledIds.has(builtIn.id)}
            onToggle={(enabled) => toggle.mutate({ toolId: builtIn.id, enabled })}
          />
        </Dialog>
      )}
      {selection?.kind === 'new' && (
        <Dialog open onOpenChange={close} title="New tool" className="max-w-160">
          <WizardErrorBoundary tag="[ToolWizard]" onReset={() => setSelection({ kind: 'new' })}>
            <ToolWizardInner
              onCreated={() => {
                // The query for the list lives in `CustomTools`, so the new tool gets there by way
                // of the cache. `void` lets the dialog close without waiting for the answer.
                void customTools.list.invalidate();
                close();
              }}
            />
          </WizardErrorBoundary>
        </Dialog>
      )}
    </>
  );
}

/**
 * Stands in for a list that has no data: an error with a retry, or else loading rows. The callers
 * test for data first, so a failed refetch leaves the list that is already on the screen.
 */
const Pending = ({
  of: { error, refetch },
}: {
  /**
   * Names only the two members it uses, so the result of either query fits.
   */
  of: { error: { message: string } | null; refetch: () => unknown };
}) => (error ? <ErrorState text={error.message} onRetry={() => void refetch()} /> : <LoadingRows />);

interface CustomToolsProps {
  selection: ToolSelection | undefined;
  /**
   * Passing undefined closes the edit dialog.
   */
  onSelect: (selection: ToolSelection | undefined) => void;
}

/**
 * Draws the rows, the edit dialog and the confirmation of a deletion. A click on a row copies the
 * tool into a draft and selects its id; saving sends the draft under that id, and the refetch
 * brings the stored result back into the row.
 */
function CustomTools({ selection, onSelect }: CustomToolsProps) {
  const workspaceId = useActiveProjectId();
  // The workspace is part of the query's key, so a switch to another project loads its own list.
  const list = api.customTools.list.useQuery({ workspaceId });
  // Shared by both mutations. The list is fetched again after success and failure alike, and
  // because the promise is returned, a button stays pending until that is done.
  const refreshing = { onError: toastError, onSettled: () => list.refetch() };
  const update = api.customTools.update.useMutation(refreshing);
  const remove = api.customTools.delete.useMutation({
    ...refreshing,
    onSuccess: () => toast.success('Tool deleted'),
  });
  // A draft apart from the list, so a refetch while the owner types does not overwrite it. Closing
  // the dialog does not clear it; the selection hides it, and the next click on a row replaces it.
  const [edited, setEdited] = useState<ProposedTool>();
  const [doomedId, setDoomedId] = useState<string>();
  // Looked up in the list on each render. When the refetch after a deletion brings a list without
  // the id, this turns undefined and the confirmation closes by itself. After a failed deletion
  // the tool is still listed, so the confirmation stays open.
  const doomed = list.data?.find(({ id }) => id === doomedId);
  // Handed to the form's own `mutate` call and not to the hook: the switches use the same
  // mutation, and flipping one must neither report a saved tool nor close a dialog. It runs after
  // the hook's callbacks, so the rows have been fetched again by then.
  const saved = () => {
    toast.success('Tool saved');
    onSelect(undefined);
  };
  // `||` and not `??`, so that an empty list shows no count instead of 0.
  return (
    <PageGroup title="Custom tools" count={list.data?.length || undefined}>
      <Sheet data-setting="custom-tools" tabIndex={-1} className="divide-y divide-line text-ui">
        {!list.data && <Pending of={list} />}
        {list.data?.length === 0 && (
          <EmptyState
            icon={Wrench}
            className="py-6"
            title="No custom tools yet"
            text="Describe a calculation of your business, and your agents get a tool that always does it the same way."
          />
        )}
        {list.data?.map(({ id, name, description, inputSchema, code, status, failureCount, lastError }) => (
          <div key={id} className="flex items-center gap-3 px-4 py-2.5">
            <button
              type="button"
              className="group min-w-0 flex-1 rounded-1 text-left"
              onClick={() => {
                // The draft is later spread into the update call, so the row's status, failure
                // count and last error are left out of it.
                setEdited({ name, description, inputSchema, code });
                // React applies both updates in one render, so the form mounts with this tool's
                // draft. That matters because the form reads the schema's text only on mounting.
                onSelect({ kind: 'custom', id });
              }}
            >
              <b className="text-body group-hover:underline">{name}</b>
              <span className="line-clamp-2 text-ink-2">{description}</span>
              {status === 'disabled' && failureCount > 0 && (
                <span className="block text-failed-ink">
                  Switched off because it kept failing: {lastError}. Open it to correct the code, then switch
                  it on.
                </span>
              )}
            </button>
            <Switch
              label={name}
              labelHidden
              checked={status === 'active'}
              onCheckedChange={(on) => update.mutate({ workspaceId, id, status: on ? 'active' : 'disabled' })}
            />
            <IconButton icon={Trash2} label={`Delete ${name}`} onClick={() => setDoomedId(id)} />
          </div>
        ))}
      </Sheet>
      {selection?.kind === 'custom' && edited && (
        <Dialog open onOpenChange={() => onSelect(undefined)} title="Edit tool" className="max-w-160">
          <ToolForm tool={edited} onChange={setEdited}>
            {(isValid) => (
              <Button
                variant="accent"
                disabled={!isValid}
                pending={update.isPending}
                onClick={() =>
                  update.mutate({ workspaceId, id: selection.id, ...edited }, { onSuccess: saved })
                }
              >
                Save tool
              </Button>
            )}
          </ToolForm>
        </Dialog>
      )}
      {doomed && (
        <ConfirmDialog
          open
          onOpenChange={() => setDoomedId(undefined)}
          title={`Delete "${doomed.name}"?`}
          description="Agents and workflows can no longer use it. This cannot be undone."
          confirmLabel="Delete tool"
          variant="danger"
          pending={remove.isPending}
          onConfirm={() => remove.mutate({ workspaceId, id: doomed.id })}
        />
      )}
    </PageGroup>
  );
}
