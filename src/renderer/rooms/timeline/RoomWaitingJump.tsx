import { ArrowDown, ArrowUp } from 'lucide-react';
import { useEffect, useState } from 'react';
import { nextFrame } from '#renderer/chat/session/nextFrame.ts';
import { Button } from '#renderer/ui/Button.tsx';

export const WAITING_CARD_ATTR = 'data-waiting-card';

type Area = HTMLElement | null | undefined;

const waitingCard = (scrollArea: Area, id: string) =>
  scrollArea?.querySelector<HTMLElement>(`[${WAITING_CARD_ATTR}="${CSS.escape(id)}"]`);

const waitingJumpLabel = (count: number) => `${count} waiting for you`;

/** A card that is taller than the view can never show half of itself. */
const isSeen = ({
  isIntersecting,
  intersectionRatio,
  boundingClientRect,
  rootBounds,
}: IntersectionObserverEntry) =>
  isIntersecting && (intersectionRatio >= 0.5 || boundingClientRect.height > (rootBounds?.height ?? 0));

function useOutOfViewWaitingCards(scrollArea: Area, ids: readonly string[]): ReadonlySet<string> {
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set());
  const key = ids.join('\n');
  useEffect(() => {
    if (!scrollArea || !key) return undefined;
    const outOfView = new Set<string>();
    const observer = new IntersectionObserver(
      (reports) => {
        for (const report of reports)
          outOfView[isSeen(report) ? 'delete' : 'add'](report.target.getAttribute(WAITING_CARD_ATTR) ?? '');
        setHidden(new Set(outOfView));
      },
      { root: scrollArea, threshold: [0, 0.5, 1] },
    );
    for (const card of scrollArea.querySelectorAll(`[${WAITING_CARD_ATTR}]`)) observer.observe(card);
    return () => {
      observer.disconnect();
      setHidden(new Set());
    };
  }, [scrollArea, key]);
  return hidden;
}

function useSide(scrollArea: Area, id: string | undefined): 'above' | 'below' {
  const [side, setSide] = useState<'above' | 'below'>('below');
  useEffect(() => {
    if (!scrollArea || !id) return undefined;
    let cancel: (() => void) | undefined;
    const measure = () => {
      cancel = undefined;
      const top = waitingCard(scrollArea, id)?.getBoundingClientRect().top;
      if (top !== undefined) setSide(top < scrollArea.getBoundingClientRect().top ? 'above' : 'below');
    };
    const onScroll = () => void (cancel ??= nextFrame(measure));
    measure();
    scrollArea.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      scrollArea.removeEventListener('scroll', onScroll);
      cancel?.();
    };
  }, [scrollArea, id]);
  return side;
}

interface RoomWaitingJumpProps {
  scrollArea: Area;
  /** In the order of the timeline. */
  ids: readonly string[];
  onJump?: () => void;
}

/** Brings back the earliest waiting card that is out of view. It belongs at the end of the scroll area. */
export function RoomWaitingJump({ scrollArea, ids, onJump }: RoomWaitingJumpProps) {
  const outOfView = useOutOfViewWaitingCards(scrollArea, ids);
  const hidden = ids.filter((id) => outOfView.has(id));
  const [earliest] = hidden;
  const side = useSide(scrollArea, earliest);
  if (!earliest) return null;
  const jump = () => {
    const card = waitingCard(scrollArea, earliest);
    if (!card) return;
    onJump?.();
    card.scrollIntoView({ block: 'center', behavior: 'smooth' });
    card.focus({ preventScroll: true });
  };
  return (
    <div className="sticky bottom-3 z-2 flex h-0 items-end justify-center">
      <Button size="sm" data-side={side} className="rounded-full shadow-1" onClick={jump}>
        {side === 'above' ? <ArrowUp /> : <ArrowDown />}
        {waitingJumpLabel(hidden.length)}
      </Button>
    </div>
  );
}
