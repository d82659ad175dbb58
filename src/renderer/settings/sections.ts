import type { LucideIcon } from 'lucide-react';
import { Brain, Coins, KeyRound, Shield, SlidersHorizontal, User } from 'lucide-react';
import type { ComponentType } from 'react';
import { lazy } from 'react';
import type { SectionId } from './searchSettings.ts';

const section = (icon: LucideIcon, load: () => Promise<ComponentType>) => ({
  icon,
  Content: lazy(async () => ({ default: await load() })),
});

/** What each section shows. It loads when it is first opened, and begins with its PageHeading. */
export const SECTIONS: Partial<Record<SectionId, ReturnType<typeof section>>> = {
  account: section(User, async () => (await import('./AccountSection.tsx')).AccountSection),
  general: section(SlidersHorizontal, async () => (await import('./GeneralSection.tsx')).GeneralSection),
  credentials: section(
    KeyRound,
    async () => (await import('./credentials/CredentialsTable.tsx')).CredentialsTable,
  ),
  cost_usage: section(Coins, async () => (await import('./costs/CostUsageSection.tsx')).CostUsageSection),
  privacy: section(Shield, async () => (await import('./PrivacySection.tsx')).PrivacySection),
  memory: section(Brain, async () => (await import('./memory/MemoryView.tsx')).MemoryView),
};
