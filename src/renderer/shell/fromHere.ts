import { toast } from 'sonner';
import { offer } from '#renderer/ui/offer.ts';
import { shownPlace } from './shownPlaces.ts';
import { useUIStore } from './uiStore.ts';

/** `open` gets whether the owner is still there, where the result may take the place of the screen that made it. */
export type LeadOn = (said: string, open: (isThere: boolean) => void) => boolean;

/**
 * For work that takes a while and ends on a page of its own. Called as it begins; what it gives, once the work is done.
 * Who has stayed is led to the result. Who has gone elsewhere keeps that place, is told, and gets a link.
 */
export function fromHere(): LeadOn {
  const { activeProjectId } = useUIStore.getState();
  const place = shownPlace();
  return (said, open) => {
    const isSameWorkspace = useUIStore.getState().activeProjectId === activeProjectId;
    const isThere = isSameWorkspace && shownPlace() === place;
    if (isThere) open(true);
    // Another workspace does not have what was made.
    else toast.success(said, isSameWorkspace ? offer('Open', () => open(false)) : undefined);
    return isThere;
  };
}
