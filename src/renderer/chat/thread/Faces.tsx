import type { ComponentProps } from 'react';
import { AssistantPresenceCard } from '#renderer/shell/identity/AssistantPresenceCard.tsx';
import { UserAvatarView } from '#renderer/shell/identity/UserAvatarView.tsx';
import { UserProfileCard } from '#renderer/shell/identity/UserProfileForm.tsx';
import { useUserIdentity } from '#renderer/shell/identity/useUserIdentity.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import type { ChatAgent } from '../session/useAgentChoice.ts';

const FaceButton = (props: ComponentProps<'button'>) => (
  <button type="button" {...props} className="size-7 self-start rounded-full" />
);

/** The owner beside their own words. */
export const OwnerFace = () => (
  <UserProfileCard>
    <FaceButton aria-label="Your profile">
      <UserAvatarView identity={useUserIdentity()} size="md" />
    </FaceButton>
  </UserProfileCard>
);

/** The built-in assistant as the owner has set it up. */
export function useAssistantPersona(): Pick<ChatAgent, 'name' | 'avatar'> {
  const { data } = api.settings.getAssistantPersona.useQuery();
  return { name: data?.name || DEFAULT_ASSISTANT_AGENT_NAME, avatar: data?.avatar ?? '' };
}

interface AgentFaceProps {
  /** Nobody: the built-in assistant. */
  agent: ChatAgent | undefined;
  name: string;
  avatar: string;
}

/** An agent beside what it says. Pressed, it shows how the agent works. */
export const AgentFace = ({ agent, name, avatar }: AgentFaceProps) => (
  <AssistantPresenceCard agent={agent ?? null}>
    <FaceButton aria-label={`How ${name} works`}>
      <AgentAvatar avatar={avatar} name={name} decorative />
    </FaceButton>
  </AssistantPresenceCard>
);
