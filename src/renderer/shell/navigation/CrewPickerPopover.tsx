import { Link } from 'react-router';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { directPath } from './directSection.ts';

export interface Colleague {
  agentId: string;
  name: string;
  role: string | null;
  avatar: string | null;
}

interface CrewPickerPopoverProps {
  colleagues: readonly Colleague[];
  /** Called when a colleague's conversation opens. */
  onNavigate: () => void;
}

/** The agents that the owner can write to. */
export function CrewPickerPopover({ colleagues, onNavigate }: CrewPickerPopoverProps) {
  if (colleagues.length === 0) {
    return <p className="p-1 text-ink-2">No colleagues yet. Agents appear here once a room has a crew.</p>;
  }
  return (
    <ul className="-m-1.5">
      {colleagues.map((colleague) => (
        <li key={colleague.agentId}>
          <Link
            to={directPath(colleague.agentId)}
            onClick={onNavigate}
            className="flex items-center gap-2.5 rounded-2 px-2.5 py-1.5 hover:bg-hover"
          >
            <AgentAvatar avatar={colleague.avatar} name={colleague.name} decorative />
            <span className="min-w-0">
              <b className="block truncate font-medium">{colleague.name}</b>
              {colleague.role && (
                <span className="block truncate text-small text-ink-2">{colleague.role}</span>
              )}
            </span>
          </Link>
        </li>
      ))}
    </ul>
  );
}
