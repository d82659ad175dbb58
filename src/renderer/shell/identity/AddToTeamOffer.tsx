import { X } from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { addToTeamHref } from './addToTeamHref.ts';
import { useOutsideEveryRoom } from './useOutsideEveryRoom.ts';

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
      <span className="truncate">{agentName} isn't on your Team.</span>
      <Link
        to={addToTeamHref(agentId)}
        className="shrink-0 font-medium text-accent-ink underline decoration-line-2 underline-offset-3"
      >
        Add to Team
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
