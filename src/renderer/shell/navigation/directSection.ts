import { MessageCircle, MessageCirclePlus } from 'lucide-react';
import type { ReactNode } from 'react';
import type { NavItem } from './items.ts';

export interface DirectThread {
  agentId: string;
  name: string;
  avatar: string | null;
  programs: readonly { roomHandle: string | null }[];
  unread: boolean;
  /** How many questions wait for the owner. */
  needsInput: number;
}

interface DirectSectionOptions {
  onMessageColleague: () => void;
  /** Present while the owner chooses a colleague. */
  colleaguePicker: ReactNode;
  menuOf?: (thread: DirectThread) => ReactNode;
}

export const directPath = (agentId: string) => `/programs/direct/${encodeURIComponent(agentId)}`;

const crewHint = (thread: DirectThread) => {
  const handles = thread.programs.map((program) => program.roomHandle).filter(Boolean);
  return handles.length > 0 ? `Crew of ${handles.join(', ')}` : 'Not in a room';
};

/** One-to-one conversations with agents. The heading stays when there are none. */
export function directSection(
  threads: readonly DirectThread[],
  { onMessageColleague, colleaguePicker, menuOf }: DirectSectionOptions,
): NavItem[] {
  const heading = {
    sectionLabel: 'Direct',
    sectionAction: {
      label: 'Message a colleague',
      icon: MessageCirclePlus,
      onSelect: onMessageColleague,
      popover: colleaguePicker,
    },
  };
  if (threads.length === 0) {
    return [
      {
        id: 'direct-section-empty',
        label: '',
        icon: MessageCircle,
        path: '#direct-section-empty',
        sectionHeaderOnly: true,
        ...heading,
      },
    ];
  }
  return threads.map((thread, index): NavItem => {
    const menu = menuOf?.(thread);
    return {
      id: `direct-${thread.agentId}`,
      label: thread.name,
      icon: MessageCircle,
      path: directPath(thread.agentId),
      hint: crewHint(thread),
      avatar: { avatar: thread.avatar, name: thread.name },
      ...(thread.unread ? { unread: true } : {}),
      ...(thread.needsInput > 0 ? { alert: thread.needsInput } : {}),
      ...(menu ? { menu: { label: `${thread.name} options`, content: menu } } : {}),
      ...(index === 0 ? heading : {}),
    };
  });
}
