/*
 * Ties every settings section id to an icon and a content component. Each entry hands `section` a
 * loader that `lazyPart` wraps, and the dynamic import sits inside that function, so naming a
 * section here does not pull its code in. The `Record<SectionId, …>` type makes the compiler
 * reject a missing or misspelt id: a new id in searchSettings.ts needs an entry here as well.
 */
import type { LucideIcon } from 'lucide-react';
import {
  Brain,
  Coins,
  KeyRound,
  Plug,
  Puzzle,
  ScrollText,
  Shield,
  SlidersHorizontal,
  User,
  Wrench,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { lazyPart } from '#renderer/ui/lazyPart.tsx';
import type { SectionId } from './searchSettings.ts';

/**
 * The loader has to resolve to the component itself, not to its module, which is why each one
 * awaits the import and picks out a named export. `lazyPart` runs once per entry, when this module
 * is evaluated, so `Content` stays the same value between renders. Made during a render, it would
 * be a new component type each time and React would remount the section.
 */
const section = (icon: LucideIcon, load: () => Promise<ComponentType>) => ({
  icon,
  Content: lazyPart(load),
});

/** What each section shows. It loads when it is first opened, and begins with its PageHeading. */
export const SECTIONS: Record<SectionId, ReturnType<typeof section>> = {
  account: section(User, async () => (await import('./AccountSection.tsx')).AccountSection),
  general: section(SlidersHorizontal, async () => (await import('./GeneralSection.tsx')).GeneralSection),
  credentials: section(
    KeyRound,
    async () => (await import('./credentials/CredentialsTable.tsx')).CredentialsTable,
  ),
  connections: section(
    Plug,
    async () => (await import('#renderer/connections/ConnectionsView.tsx')).ConnectionsView,
  ),
  tools: section(Wrench, async () => (await import('./tools/ToolsSection.tsx')).ToolsSection),
  cost_usage: section(Coins, async () => (await import('./costs/CostUsageSection.tsx')).CostUsageSection),
  privacy: section(Shield, async () => (await import('./PrivacySection.tsx')).PrivacySection),
  activity_log: section(
    ScrollText,
    async () => (await import('./ActivityLogSection.tsx')).ActivityLogSection,
  ),
  memory: section(Brain, async () => (await import('./memory/MemoryView.tsx')).MemoryView),
  plugins: section(Puzzle, async () => (await import('./plugins/PluginsSection.tsx')).PluginsSection),
};
