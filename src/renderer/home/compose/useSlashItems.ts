import { useNavigate } from 'react-router';
import type { SlashItem } from '#renderer/chat/composer/SlashCommandDropdown.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import type { QuickAction } from '#shared/homepage.ts';
import { DECISION_COMMANDS } from '#shared/rooms/index.ts';

interface OfferedItem extends SlashItem {
  /** Gives the text that takes the place of what was typed, or leads elsewhere. */
  pick: () => string | undefined;
}

const commandOf = (name: string): string => name.toLowerCase().replaceAll(/[^\p{L}\p{N}]+/gu, '-');

/** What can be begun from here: prepared work of the workspace's rooms, quick actions, and workflows to run. */
export function useSlashItems(isOpen: boolean): (query: string) => readonly OfferedItem[] {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const leadTo = (path: string): undefined => {
    void navigate(path);
  };
  const whileOpen = { enabled: isOpen };
  const rooms = api.programs.list.useQuery({ workspaceId }, whileOpen).data ?? [];
  const actions = api.suggestions.getHomepage.useQuery({ workspaceId }, whileOpen).data?.actions ?? [];
  const playbooks = api.playbooks.list.useQuery({ workspaceId }, whileOpen).data ?? [];

  const carryOut = ({ behavior }: QuickAction): OfferedItem['pick'] | undefined => {
    if (behavior.kind === 'prefill_chat') return () => behavior.text;
    if (behavior.kind === 'open_command_palette') return () => 'Search my workspace for ';
    if (behavior.kind === 'navigate') return () => leadTo(behavior.path);
    // The workflows stand in the menu themselves.
    return undefined;
  };
  const items: OfferedItem[] = [
    ...DECISION_COMMANDS.filter(({ programId }) => rooms.some(({ id }) => id === programId)).map(
      (command) => ({
        id: command.id,
        label: command.menuLabel,
        command: command.slashCommand.slice(1),
        description: command.menuDescription,
        pick: () => command.message,
      }),
    ),
    ...actions.flatMap((action) => {
      const pick = carryOut(action);
      const { id, title, subtitle } = action;
      return pick ? [{ id, label: title, command: commandOf(title), description: subtitle, pick }] : [];
    }),
    ...playbooks.map(({ id, name, description }) => ({
      id,
      label: name,
      command: commandOf(name),
      description: description?.trim() || 'Run this workflow',
      pick: () => leadTo(`/playbooks/${encodeURIComponent(id)}?run=true`),
    })),
  ];
  return (query) =>
    items.filter(({ command, label }) => `${command} ${label}`.toLowerCase().includes(query.toLowerCase()));
}

/** What the agent must ask before it acts, when the owner sends prepared work as it was offered. */
export const requiredReviewOf = (message: string) =>
  DECISION_COMMANDS.find((command) => message.startsWith(command.message))?.requiredReview;
