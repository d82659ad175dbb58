/*
 * Chooses between two screens by the `authoringSessionId` in the address: without it the form that
 * starts a draft, with it the draft itself. The draft is loaded first, and its chat session is
 * pinned around the screen, so the conversation and the steps belong together.
 */
import { Link, useSearchParams } from 'react-router';
import { ChatSessionProvider } from '#renderer/chat/session/ChatSessionProvider.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { plannerAgentId } from '#shared/agentTemplates.ts';
import { AuthoringScreen } from './AuthoringScreen.tsx';
import { StartForm } from './StartForm.tsx';

/** Where a goal in plain words becomes a workflow. */
export function PlaybookAuthoringView() {
  useSetPageContext('playbooks');
  const workspaceId = useActiveProjectId();
  const [query] = useSearchParams();
  const id = query.get('authoringSessionId');
  // Another workspace or query gives a new key and thus a fresh form, which reads the goal from
  // the address and may start at once on mounting.
  if (!id) return <StartForm key={`${workspaceId}?${query}`} workspaceId={workspaceId} />;
  return <SessionLoader key={`${workspaceId}/${id}`} workspaceId={workspaceId} authoringSessionId={id} />;
}

function SessionLoader(ids: { workspaceId: string; authoringSessionId: string }) {
  // A cached draft is shown at once but counts as stale, so it is fetched again on mounting.
  const { data: session, error } = api.authoring.get.useQuery(ids, { staleTime: 0 });
  // Tested before the error: if a later fetch fails, the draft already loaded stays on screen.
  if (session) {
    return (
      <ChatSessionProvider
        pinnedSessionId={session.chatSessionId}
        selectedAgent={{ id: plannerAgentId(ids.workspaceId) }}
      >
        <AuthoringScreen session={session} />
      </ChatSessionProvider>
    );
  }
  return (
    <main className="grid flex-1 place-items-center">
      {error ? (
        <EmptyState
          title="Couldn't load this session"
          text={
            error.data?.code === 'NOT_FOUND'
              ? 'It was deleted, or it belongs to another workspace.'
              : error.message
          }
          action={
            <Link to="/playbooks" className={buttonStyles()}>
              Back to workflows
            </Link>
          }
        />
      ) : (
        <Spinner label="Loading" className="size-5 text-ink-3" />
      )}
    </main>
  );
}
