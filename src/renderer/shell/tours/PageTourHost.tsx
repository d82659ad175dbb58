/*
 * Decides when a page's tour is offered and when it runs. The address gives the tour; if it is
 * known to be unseen, `schedule` waits for the page and `begin` shows a toast. Its button sends a
 * request, which comes back through `onPageTourRequest` and starts the overlay. Ending a tour or
 * putting the offer away marks it as seen, which in turn stops further offers. `active` holds the
 * running tour, so that only one runs at a time.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import type { PageTourId } from '#shared/pageTours.ts';
import { onPageTourRequest, requestPageTour } from './pageTourRequests.ts';
import { mayOfferTour, PAGE_TOURS, pageTourForLocation } from './pageTours.ts';
import { TourOverlay } from './TourOverlay.tsx';
import { resolveTourSteps, type TourStep } from './tourSteps.ts';
import { isShown, isTourable, waitForPage } from './waitForPage.ts';

/** What a tour must not cover. */
const BLOCKING = '[role="dialog"], [role="alertdialog"], [role="menu"], .welcome-cover';

/** Long enough to finish the first look at the page. */
const OFFER_MS = 10_000;
/**
 * One fixed id, so that the effect that shows an offer can also take it away.
 */
const OFFER = 'page-tour';

interface ActiveTour {
  id: PageTourId;
  steps: readonly TourStep[];
}

/** Offers each page's tour once, when the owner first comes to the page, and shows it when asked for. */
export function PageTourHost() {
  const { pathname, search } = useLocation();
  const tourId = pageTourForLocation(pathname, search);
  const { data: seen } = api.onboarding.getPageTourStatus.useQuery(undefined, { refetchOnMount: 'always' });
  const markSeen = useMarkSeen();
  const [shown, setShown] = useState<ActiveTour | null>(null);
  // What is active counts at once, not with the next drawing.
  const active = useRef<ActiveTour | null>(null);

  // Clearing `active` first makes a second call return early.
  const end = () => {
    const ended = active.current;
    if (!ended) return;
    active.current = null;
    setShown(null);
    markSeen(ended.id);
  };
  const leave = useEffectEvent(end);

  // Compares with the page that is open now, not the one open when the wait began.
  const isOnPage = useEffectEvent((id: PageTourId) => id === tourId);
  const isReady = useEffectEvent(
    (id: PageTourId) => PAGE_TOURS[id].ready(pathname).every(isShown) && !document.querySelector(BLOCKING),
  );
  // `autoStartBlockedBy` holds back offers only; a requested tour ignores it. If no step can be
  // shown, nothing starts and the tour stays unseen.
  const begin = useEffectEvent((id: PageTourId, requested: boolean) => {
    const { steps, autoStartBlockedBy } = PAGE_TOURS[id];
    if (active.current || (!requested && autoStartBlockedBy && isShown(autoStartBlockedBy))) return;
    const resolved = resolveTourSteps(steps, isTourable);
    if (resolved.length === 0) return;
    if (!requested) {
      const putAway = () => markSeen(id);
      // A page that is new is looked at first, not dimmed.
      toast('First time here?', {
        id: OFFER,
        duration: OFFER_MS,
        action: { label: 'Show me around', onClick: () => requestPageTour(id) },
        cancel: { label: 'No, thanks', onClick: putAway },
        onDismiss: putAway,
        onAutoClose: putAway,
      });
      return;
    }
    active.current = { id, steps: resolved };
    setShown(active.current);
  });
  const schedule = useEffectEvent((id: PageTourId, requested: boolean) =>
    waitForPage({
      requested,
      isOnPage: () => isOnPage(id),
      isReady: () => isReady(id),
      begin: () => begin(id, requested),
    }),
  );

  // Must stand before the offering effect: it clears `active`, which would otherwise keep the new
  // page from making its offer.
  useEffect(() => {
    if (active.current && active.current.id !== tourId) leave();
  }, [tourId]);

  // Whether it was seen may still be unknown, which starts nothing.
  const isUnseen = tourId !== null && seen?.[tourId] === false && mayOfferTour(pathname);
  useEffect(() => {
    if (!tourId || !isUnseen || active.current) return;
    const cancel = schedule(tourId, false);
    return () => {
      cancel();
      toast.dismiss(OFFER);
    };
  }, [tourId, isUnseen]);

  // A newer request replaces one that still waits, but does not interrupt a running tour.
  useEffect(() => {
    let cancel = () => {};
    const stopListening = onPageTourRequest((id) => {
      if (active.current) return;
      cancel();
      cancel = schedule(id, true);
    });
    return () => {
      stopListening();
      cancel();
      leave();
    };
  }, []);

  return shown && <TourOverlay key={shown.id} steps={shown.steps} onDone={end} />;
}

function useMarkSeen(): (id: PageTourId) => void {
  const status = api.useUtils().onboarding.getPageTourStatus;
  const { decisionStack } = api.useUtils().home;
  const { mutate } = api.onboarding.markPageTourSeen.useMutation({
    // Runs after a failure too, so the value set ahead is replaced by the stored one.
    onSettled: (_data, _error, { tourId }) =>
      Promise.all([status.invalidate(), tourId === 'home' && decisionStack.invalidate()]),
  });
  return (tourId) => {
    // An offer that was declined is also taken away.
    if (status.getData()?.[tourId]) return;
    // Set before the answer comes, so that a second call finds it and sends nothing. If the
    // statuses are not loaded, they stay unknown.
    status.setData(undefined, (known) => known && { ...known, [tourId]: true });
    mutate({ tourId });
  };
}
