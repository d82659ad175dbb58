import type { LucideIcon } from 'lucide-react';

export interface TourStep {
  /** Selects what the step is about. */
  element?: string;
  title: string;
  description: string;
  /** Where the card stands beside the element. */
  side?: 'top' | 'right' | 'bottom' | 'left';
  align?: 'start' | 'center' | 'end';
  items?: readonly { icon: LucideIcon; title: string; text: string }[];
  /** Leaves the step out while this is shown. */
  skipIfShown?: string;
  /** Without its element the step is a card in the middle, instead of being left out. */
  centerIfMissing?: boolean;
}

export interface PageTour {
  steps: readonly TourStep[];
  /** What must be shown before the tour can start on a page. */
  ready: (pathname: string) => readonly string[];
  /** While this is shown, the tour starts only on request. */
  autoStartBlockedBy?: string;
}

/** The steps that can be shown now; none when no more than cards in the middle would be left. */
export function resolveTourSteps(
  steps: readonly TourStep[],
  isShown: (selector: string) => boolean,
): TourStep[] {
  const kept = steps.flatMap((step): TourStep[] => {
    const { element, ...centred } = step;
    if (step.skipIfShown && isShown(step.skipIfShown)) return [];
    if (element && isShown(element)) return [step];
    return step.centerIfMissing ? [centred] : [];
  });
  return kept.some(({ element }) => element) ? kept : [];
}
