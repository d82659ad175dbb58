/*
 * Decides whether the window shows the app or onboarding. The status query says if onboarding is
 * due, and shownFor then holds it open for that workspace until the flow calls onLeave. The
 * advanced address opens the wizard whether or not onboarding is due. If the query fails, there is
 * no status and the app is shown.
 */
import { keepPreviousData } from '@tanstack/react-query';
import { lazy, Suspense, useState } from 'react';
import { Outlet, useMatch, useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';

const ConciergeOnboarding = lazy(async () => ({
  default: (await import('./concierge/ConciergeOnboarding.tsx')).ConciergeOnboarding,
}));
const AdvancedWizardGate = lazy(async () => ({
  default: (await import('./wizard/OnboardingWizard.tsx')).AdvancedWizardGate,
}));

/** Onboarding takes the whole window for as long as it lasts. */
export function FirstRunGate() {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const isAdvanced = useMatch('/onboarding/advanced') !== null;
  const {
    data: status,
    isPending,
    isPlaceholderData,
    isFetched,
  } = api.onboarding.getStatus.useQuery({ workspaceId }, { placeholderData: keepPreviousData, retry: false });
  // It counts as complete from the commit on, and the first run comes after that.
  const [shownFor, setShownFor] = useState<string>();
  // Setting state while rendering is fine here because the last condition stops it from repeating.
  // Placeholder data is the previous workspace's answer and must not open onboarding for the new
  // one.
  if (status?.isDue && !isPlaceholderData && shownFor !== workspaceId) setShownFor(workspaceId);

  async function leave(address: string) {
    // The refreshed status has to be in before the mark is cleared: a stale isDue would set it
    // again at once.
    await Promise.all([utils.invalidate(), navigate(address, { replace: true })]);
    setShownFor(undefined);
  }

  const flow = { workspaceId, isFirstLaunch: status?.isFirstLaunch ?? false, onLeave: leave };
  if (isPending && !isFetched) return null;
  if (!isAdvanced && shownFor !== workspaceId) return <Outlet />;
  return (
    <Suspense>{isAdvanced ? <AdvancedWizardGate {...flow} /> : <ConciergeOnboarding {...flow} />}</Suspense>
  );
}
