import { UserPlus, X } from 'lucide-react';
import { useState } from 'react';
import { Link, useNavigate } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { api } from '../procedures/index.ts';
import { useActiveProjectId } from '../uiStore.ts';

interface AddToTeamOfferProps {
  agentId: string | null | undefined;
  agentName: string | null | undefined;
}

const closedKey = (agentId: string) => `tavrin-add-to-team-closed:${agentId}`;

/** The same offer as a line that the owner can close for good. */
export function AddToTeamOffer({ agentId, agentName }: AddToTeamOfferProps) {
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const isOutside = useOutsideEveryRoom(agentId);
  if (!isOutside || !agentId || !agentName || closed.has(agentId) || wasClosed(agentId)) return null;
  return (
    <div className="flex items-center gap-2 text-ui text-ink-2">
      <span className="truncate">{agentName} has no room yet.</span>
      <Link
        to={addToTeamHref(agentId)}
        className="shrink-0 font-medium text-accent-ink underline decoration-line-2 underline-offset-3"
      >
        Set up a room
      </Link>
      <IconButton
        icon={X}
        label="Close"
        className="ml-auto"
        onClick={() => {
          rememberClosed(agentId);
          setClosed(new Set([...closed, agentId]));
        }}
      />
    </div>
  );
}

function wasClosed(agentId: string): boolean {
  try {
    return localStorage.getItem(closedKey(agentId)) !== null;
  } catch {
    return false;
  }
}

function rememberClosed(agentId: string): void {
  try {
    localStorage.setItem(closedKey(agentId), '1');
  } catch {
    // It stays closed until the window is loaded again.
  }
}

/** Where a new room is set up with an agent at its head. */
const addToTeamHref = (agentId: string): string => `/programs/new?lead=${encodeURIComponent(agentId)}`;

/** Whether an agent works in no room. False as well while that is not known, or where rooms are not led by one. */
function useOutsideEveryRoom(agentId: string | null | undefined): boolean {
  const workspaceId = useActiveProjectId();
  const { data: oneTeammate } = api.settings.getOneTeammateEnabled.useQuery({ workspaceId });
  const asks = oneTeammate === true && Boolean(agentId);
  const { data: rooms } = api.programs.crewDirectory.useQuery({ workspaceId }, { enabled: asks });
  if (!asks || !rooms) return false;
  return !rooms.some(({ crew }) => crew.some((member) => member.agentId === agentId));
}

/** Offers a room of its own to an agent that works in none. */
export function AddToTeamButton({ agentId }: { agentId: string }) {
  const navigate = useNavigate();
  if (!useOutsideEveryRoom(agentId)) return null;
  return (
    <Button onClick={() => void navigate(addToTeamHref(agentId))}>
      <UserPlus /> Set up a room
    </Button>
  );
}
