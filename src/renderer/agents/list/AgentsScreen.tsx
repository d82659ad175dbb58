/*
 * Draws the list of agents with its search field, and sends some addresses straight on to another
 * page. The list comes from one query, and the table gets only the rows that match the search.
 * What can be done to a row lives in a hook that returns handlers for the table and the dialog
 * they may open. Each change to an agent goes out as a mutation, whose success marks the agent
 * queries as stale, so the list is read again and not patched by hand.
 */
import { Bot, Plus } from 'lucide-react';
import { useState } from 'react';
import { Link, Navigate, useNavigate, useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { FromOrganizationButton } from '#renderer/sharing/OrgSharedItems.tsx';
import { useEntityShare } from '#renderer/sharing/ShareEntityDialog.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { useKeptState } from '#renderer/ui/wayBack.ts';
import { directChatPath } from '../directChat.ts';
import { agentPath } from '../parts.tsx';
import { AgentListTable, type ListedAgent } from './AgentListTable.tsx';

/** Links from elsewhere ask for a new agent with `new`, and for the settings of one with `focus`. */
export function AgentsScreen() {
  // All hooks stand above the two redirects, because React needs the same hooks in the same order
  // on every render.
  useSetPageContext('agents');
  const [params] = useSearchParams();
  const [query, setQuery] = useKeptState('search', '');
  // With a stale time of zero the cached list may show at once, but it is fetched again whenever
  // the screen mounts.
  const list = api.agents.list.useQuery({ workspaceId: useActiveProjectId() }, { staleTime: 0 });
  const { actions, dialogs } = useAgentActions();

  // Replacing the history entry keeps Back from landing on the address that redirects, which would
  // send the user forward again.
  if (params.get('new') === 'true') return <Navigate to="/agents/new" replace />;
  // While the list loads nothing is found, so the screen shows its loading rows and redirects once
  // the data is in. An id that is not in the list simply leaves the list on screen.
  const focused = list.data?.find(({ id }) => id === params.get('focus'));
  if (focused) return <Navigate to={`${agentPath(focused.id)}?tab=settings`} replace />;

  const wanted = query.trim().toLowerCase();
  // Name and role are matched as one lower-case text: " Fin " becomes "fin" and finds the role
  // "Financial analyst". A blank search matches every agent. The result stays undefined until
  // there is data, which is how loading is told from an empty list below.
  const shown = list.data?.filter(({ name, role }) => `${name} ${role}`.toLowerCase().includes(wanted));
  return (
    <Page>
      <PageHeading
        title="Agents"
        subtitle="Who does your work, and what each may do."
        actions={
          <>
            <SearchField label="Search agents" value={query} onChange={setQuery} className="w-56" />
            <FromOrganizationButton kind="agent" />
            <Link to="/agents/new" className={buttonStyles({ variant: 'accent' })}>
              <Plus />
              New agent
            </Link>
          </>
        }
      />
      <h2 className="sr-only">All agents</h2>
      <Sheet>
        {!shown &&
          (list.error ? (
            <ErrorState text={list.error.message} onRetry={() => void list.refetch()} />
          ) : (
            <LoadingRows />
          ))}
        {shown?.length === 0 && (
          <EmptyState
            icon={Bot}
            title={wanted ? 'No agent matches' : 'No agents yet'}
            text={
              wanted
                ? 'Try another name or role.'
                : 'Describe a job in your own words, and an agent is drafted for it.'
            }
          />
        )}
        {shown && shown.length > 0 && <AgentListTable agents={shown} {...actions} />}
      </Sheet>
      {dialogs}
    </Page>
  );
}

/**
 * Keeps the mutations, the agent waiting to be deleted and the sharing dialog together. The screen
 * must draw `dialogs` as well as pass on `actions`, or deleting and sharing would have nothing to
 * show.
 */
function useAgentActions() {
  const navigate = useNavigate();
  const { agents } = api.useUtils();
  // The agent whose deletion is being confirmed; undefined means that no confirmation is open.
  const [doomed, setDoomed] = useState<ListedAgent>();
  const { share, dialog: shareDialog } = useEntityShare();
  const done = (message: string, description?: string) => {
    // Everything under `agents` is invalidated, not just the list, so other cached reads of an
    // agent are refreshed too. The toast does not wait for that.
    void agents.invalidate();
    toast.success(message, { description });
  };
  const update = api.agents.update.useMutation({
    // The wording follows the status the server returned, not the one that was asked for.
    onSuccess: ({ name, status }) =>
      done(
        `${name} is ${status}`,
        status === 'inactive'
          ? 'It takes no new chats or room work. Workflows that are set to it still run: pause or change those yourself.'
          : undefined,
      ),
    onError: toastError,
  });
  const duplicate = api.agents.duplicate.useMutation({
    onSuccess: ({ name }) => done(`Created "${name}"`),
    onError: toastError,
  });
  const remove = api.agents.delete.useMutation({
    onSuccess: () => done('Agent deleted'),
    onError: toastError,
    // Runs after success and failure alike, so the confirmation also closes when the deletion
    // failed and the error toast is left to tell of it.
    onSettled: () => setDoomed(undefined),
  });
  // One dialog is given out at a time: a pending deletion takes the place of the sharing dialog.
  return {
    actions: {
      // Sends the wanted status, worked out from the row as it was drawn: "active" asks for
      // "inactive", and "inactive" for "active".
      onToggleStatus: ({ id, status }: ListedAgent) =>
        update.mutate({ id, status: status === 'active' ? 'inactive' : 'active' }),
      onDuplicate: ({ id }: ListedAgent) => duplicate.mutate({ id }),
      onShare: ({ id, name }: ListedAgent) => share('agent', id, name),
      onDelete: setDoomed,
      onChat: ({ id }: ListedAgent) => void navigate(directChatPath(id)),
      onHistoryClick: ({ id }: ListedAgent) => void navigate(`${agentPath(id)}?tab=runs`),
    },
    dialogs: doomed ? (
      <ConfirmDialog
        open
        onOpenChange={() => setDoomed(undefined)}
        title={`Delete "${doomed.name}"?`}
        description="Its settings are deleted. Its past runs, chats and documents stay. This cannot be undone."
        confirmLabel="Delete agent"
        variant="danger"
        pending={remove.isPending}
        onConfirm={() => remove.mutate({ id: doomed.id })}
      />
    ) : (
      shareDialog
    ),
  };
}
