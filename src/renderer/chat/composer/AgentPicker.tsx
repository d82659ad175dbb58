/*
 * Lets the owner choose who answers in the chat: automatic choice, the default assistant or one of
 * the other agents. The choice itself is held by the chat session, which passes in the selected id
 * and the handler. The trigger shows the present choice, and the menu reports the id of a new one.
 */
import { ChevronDown, Sparkles } from 'lucide-react';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { Menu, MenuChoice, MenuLabel } from '#renderer/ui/Menu.tsx';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { AUTO_AGENT_ID } from '../session/useAgentChoice.ts';
import type { ChatSession } from '../session/useChatSession.ts';
import { useAssistantPersona } from '../thread/Faces.tsx';

type Choice = Pick<ChatSession, 'selectedAgentId' | 'pickerAgents' | 'handleAgentChange'>;

/** Who answers. */
export function AgentPicker({ selectedAgentId, pickerAgents, handleAgentChange }: Choice) {
  const assistant = useAssistantPersona();
  const isAuto = selectedAgentId === AUTO_AGENT_ID;
  // The assistant stands in when no listed agent has the selected id. That covers the assistant's
  // own id and the automatic one, for which the trigger shows "Automatic" and not this name.
  const { name, avatar } = pickerAgents.find(({ id }) => id === selectedAgentId) ?? assistant;
  return (
    <Menu
      side="top"
      trigger={
        <Button variant="quiet" size="sm" aria-label={`Who answers: ${isAuto ? 'Automatic' : name}`}>
          {isAuto ? <Sparkles /> : <AgentAvatar avatar={avatar} name={name} size="sm" decorative />}
          <span className="max-w-36 truncate leading-normal">{isAuto ? 'Automatic' : name}</span>
          <ChevronDown />
        </Button>
      }
    >
      <MenuLabel>Who answers</MenuLabel>
      <MenuChoice
        label="Who answers"
        value={selectedAgentId}
        onValueChange={handleAgentChange}
        options={[
          // With nobody to choose from there is nothing to automate.
          ...(pickerAgents.length > 0 || isAuto ? [{ value: AUTO_AGENT_ID, label: 'Automatic' }] : []),
          { value: DEFAULT_ASSISTANT_AGENT_ID, label: assistant.name },
          ...pickerAgents.map((agent) => ({ value: agent.id, label: agent.name })),
        ]}
      />
    </Menu>
  );
}
