import {
  Bot,
  BookOpen,
  Brain,
  FileText,
  Gauge,
  House,
  Library,
  ListChecks,
  Settings,
  Sparkles,
  Users,
  Zap,
} from 'lucide-react';
import type { NavItem } from './items.ts';

export const homeEntry: NavItem = { id: 'home', label: 'Home', icon: House, path: '/' };

export const roomsEntry: NavItem = {
  id: 'programs',
  label: 'Rooms',
  icon: Users,
  path: '/programs',
  opensPanel: true,
};

/** What the owner reaches for every day, right below Home. */
export const spineEntries: NavItem[] = [
  { id: 'artifacts', label: 'Documents', icon: FileText, path: '/artifacts' },
  { id: 'knowledge', label: 'Knowledge', icon: Library, path: '/knowledge' },
];

export const todosEntry: NavItem = {
  id: 'todos',
  label: 'To-dos',
  icon: ListChecks,
  path: '/operations?scope=todos',
  keywords: ['tasks'],
};

export const studioEntries: NavItem[] = [
  { id: 'agents', icon: Bot, label: 'Agents', path: '/agents' },
  {
    id: 'playbooks',
    icon: BookOpen,
    label: 'Workflows',
    path: '/playbooks',
    description: 'How recurring work is done, step by step.',
  },
  {
    id: 'jobs',
    icon: Zap,
    label: 'Jobs',
    path: '/jobs',
    description: 'Work in progress, and what came of the rest.',
  },
  {
    id: 'arm',
    icon: Gauge,
    label: 'Resources',
    path: '/arm',
    description: 'What each room and each agent cost and got done.',
    keywords: ['agent resource manager'],
  },
  { id: 'skills', icon: Sparkles, label: 'Skills', path: '/skills' },
];

export const settingsEntry: NavItem = {
  id: 'settings',
  label: 'Settings',
  icon: Settings,
  path: '/settings',
};

export const memoryEntry: NavItem = {
  id: 'memory-settings',
  label: 'Memory',
  icon: Brain,
  path: '/settings?section=memory',
};
