/*
 * Opens the chat with the agent named in the address, in one of two ways chosen by a setting.
 * Redirect leaves for the agent's first room, or for the chat on Home when it has none. DirectChat
 * asks the server for a session and shows the conversation right here, with AddToCrew in its strip
 * to offer rooms that the agent is not in yet.
 */
import { useQuery } from '@tanstack/react-query';
import { MessageSquareOff, UserPlus } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { useNavigate, useParams } from 'react-router';
import { toast } from 'sonner';
import { ChatSessionProvider } from '#renderer/chat/session/ChatSessionProvider.tsx';
import { BackLink } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { TopStrip } from '#renderer/shell/TopStrip.tsx';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { Conversation } from './Conversation.tsx';
import { useMembership, useOpenAgentChatOnHome } from './directChat.ts';
import { agentPath } from './parts.tsx';

interface OfAgent {
  workspaceId: string;
  agentId: string;
}

/** Where the owner talks to one agent: in its room, on Home or, where rooms are not led by one, here. */
export function DirectAgentChatView() {
  const { agentId } = useParams();
  const workspaceId = useActiveProjectId();
  const { data: oneTeammate } = api.settings.getOneTeammateEnabled.useQuery({ workspaceId });
  // Nothing is drawn until the setting is known, because guessing wrong could already navigate
  // away.
  if (!agentId || oneTeammate === undefined) return null;
  // The key remounts the view for another agent or workspace, so that a refusal or a session of
  // the former one does not linger.
  const View = oneTeammate ? Redirect : DirectChat;
  return <View key={`${workspaceId}/${agentId}`} workspaceId={workspaceId} agentId={agentId} />;
}

function Redirect({ workspaceId, agentId }: OfAgent) {
  const navigate = useNavigate();
  const { rooms, isError, retry } = useMembership(workspaceId, agentId);
  const { open, isRefused } = useOpenAgentChatOnHome();
  const isKnown = rooms !== undefined;
  // An agent without rooms gives an empty list and so no route, which sends the owner to Home.
  const route = rooms?.[0]?.route;
  // As an effect event it sees the latest navigate and open without being a dependency, so new
  // function identities do not start another redirect. Both ways replace the history entry;
  // otherwise Back would land here and be sent on again.
  const leave = useEffectEvent((to?: string) =>
    to ? void navigate(to, { replace: true }) : open(agentId, { replace: true }),
  );
  // The route alone cannot tell an agent without rooms from an answer still on its way, hence
  // isKnown beside it.
  useEffect(() => {
    if (isKnown) leave(route);
  }, [isKnown, route]);
  if (isError) return <ErrorState className="m-auto" onRetry={() => void retry()} />;
  // Stays blank while the redirect is under way and speaks up only when opening the chat on Home
  // has failed.
  if (!isRefused) return null;
  return (
    <EmptyState
      icon={MessageSquareOff}
      title="This chat can't be opened"
      text="The agent is inactive, or no longer there. What you wrote with it stays under “All chats” on Home."
      action={
        <Button size="sm" onClick={() => void navigate('/agents')}>
          See your agents
        </Button>
      }
      className="m-auto"
    />
  );
}

function AddToCrew({ workspaceId, agentId }: OfAgent) {
  const { programs } = api.useUtils();
  const { rooms } = useMembership(workspaceId, agentId);
  const listed = api.programs.list.useQuery({ workspaceId }).data ?? [];
  const add = api.programs.addCrewMember.useMutation({
    async onSuccess() {
      // React Query waits for this promise before the mutation settles, so the button stays
      // pending until the lists are fetched again.
      await Promise.all([
        programs.crewDirectory.invalidate(),
        programs.directAgentsOutsidePrograms.invalidate(),
        programs.directAgentMembership.invalidate({ workspaceId, agentId }),
        programs.directThreads.invalidate(),
      ]);
      toast('Added to the crew');
    },
    onError: toastError,
  });
  // While the rooms are unknown the optional call gives undefined, so nothing is offered rather
  // than a room the agent may already be in. Once known, a program drops out if its id is among
  // the rooms.
  const others = listed.filter(
    ({ id, installed }) => installed && rooms?.every(({ programId }) => programId !== id),
  );
  if (others.length === 0) return null;
  return (
    <Menu
      align="end"
      trigger={
        <Button variant="quiet" size="sm" pending={add.isPending} className="ml-auto">
          <UserPlus />
          Add to a room
        </Button>
      }
    >
      {others.map(({ id, name }) => (
        <MenuItem key={id} onSelect={() => add.mutate({ workspaceId, programId: id, agentId })}>
          {name}
        </MenuItem>
      ))}
    </Menu>
  );
}

function DirectChat({ workspaceId, agentId }: OfAgent) {
  const { client } = api.useUtils();
  const { data: agent } = api.agents.getById.useQuery({ workspaceId, id: agentId });
  // The procedure is a mutation but runs as a query, so that it starts on mount and can be retried
  // through refetch. With gcTime 0 the answer is dropped on leaving, and the next visit asks
  // again.
  const session = useQuery({
    queryKey: ['direct-session', workspaceId, agentId],
    queryFn: () => client.programs.getDirectAgentSession.mutate({ workspaceId, agentId }),
    gcTime: 0,
  });
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <TopStrip>
        <BackLink to={agentPath(agentId)}>Profile</BackLink>
        <h1 className="truncate text-head">{agent?.name}</h1>
        {session.data && <AddToCrew workspaceId={workspaceId} agentId={agentId} />}
      </TopStrip>
      {session.error && <ErrorState text={session.error.message} onRetry={() => void session.refetch()} />}
      {session.data && agent && (
        <ChatSessionProvider pinnedSessionId={session.data.sessionId} selectedAgent={agent}>
          <Conversation greeting={`Chat with ${agent.name}`} />
        </ChatSessionProvider>
      )}
    </div>
  );
}
