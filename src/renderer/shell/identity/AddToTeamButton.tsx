import { UserPlus } from 'lucide-react';
import { useNavigate } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import { addToTeamHref } from './addToTeamHref.ts';
import { useOutsideEveryRoom } from './useOutsideEveryRoom.ts';

/** Offers a room of its own to an agent that works in none. */
export function AddToTeamButton({ agentId }: { agentId: string }) {
  const navigate = useNavigate();
  if (!useOutsideEveryRoom(agentId)) return null;
  return (
    <Button onClick={() => void navigate(addToTeamHref(agentId))}>
      <UserPlus /> Add to Team
    </Button>
  );
}
