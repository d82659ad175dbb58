/*
 * Shows an agent's avatar with a tooltip, taking the picture from a small fixed table or, for
 * other names, deriving it from the name.
 */
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { AVATAR_PALETTES, avatarFromSeed, serializeAvatar } from '#shared/avatars.ts';

const KV_AVATARS = new Map([
  ['Marlow', serializeAvatar('beam', AVATAR_PALETTES[0].colors)],
  ['Ines', serializeAvatar('fringe', AVATAR_PALETTES[1].colors)],
  ['Corin', serializeAvatar('glasses', AVATAR_PALETTES[2].colors)],
  ['Bea', serializeAvatar('fringe', AVATAR_PALETTES[3].colors)],
]);

/**
 * The avatar itself is decorative, and the tooltip falls back to the name.
 */
export const KvAvatar = ({ name, title = name }: { name: string; title?: string }) => (
  <span title={title} className="flex">
    <AgentAvatar avatar={KV_AVATARS.get(name) ?? avatarFromSeed(name)} name={name} decorative />
  </span>
);
