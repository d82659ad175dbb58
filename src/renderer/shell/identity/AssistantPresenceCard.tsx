import { useState, type ReactNode } from 'react';
import { Popover } from '#renderer/ui/Popover.tsx';
import { AgentModeContent, type LightAgent } from './AgentModeContent.tsx';
import { DefaultAssistantModeContent } from './DefaultAssistantModeContent.tsx';

interface AssistantPresenceCardProps {
  /** Nobody: the built-in assistant. */
  agent: LightAgent | null;
  /** The face that opens it: one button. */
  children: ReactNode;
}

/** How an agent works for the owner, opened from its face. */
export function AssistantPresenceCard({ agent, children }: AssistantPresenceCardProps) {
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <Popover
      label={agent ? `How ${agent.name} works` : 'How the assistant works'}
      trigger={children}
      open={open}
      onOpenChange={setOpen}
      className="w-80"
    >
      {agent ? (
        <AgentModeContent agent={agent} onDone={close} />
      ) : (
        <DefaultAssistantModeContent onDone={close} />
      )}
    </Popover>
  );
}
