import { programWorkCardKey, type ProgramWorkProjection } from '#shared/home/index.ts';
import { CompactProgramWorkHomeCard, type HomeCardSurface } from './CompactProgramWorkHomeCard.tsx';
import { useHomeRoomWorkCardsEnabled } from './homeDisplay.ts';
import { HomeRoomWorkCard } from './HomeRoomWorkCard.tsx';

interface ProgramWorkHomeCardProps {
  projection: ProgramWorkProjection;
  surface?: HomeCardSurface;
  /** It may be worked on where it stands. */
  roomCard?: boolean;
}

/** One part of a program's review: the room's own card where the owner can work on it, else the way to it. */
export function ProgramWorkHomeCard({
  projection,
  surface = 'home',
  roomCard = false,
}: ProgramWorkHomeCardProps) {
  const isEnabled = useHomeRoomWorkCardsEnabled();
  const compact = <CompactProgramWorkHomeCard projection={projection} surface={surface} />;
  const { kind, programId, resultId, href } = projection;
  if (!roomCard || surface !== 'home' || !isEnabled || kind !== 'action' || !resultId) return compact;
  return (
    <HomeRoomWorkCard
      {...{ programId, resultId }}
      openHref={href}
      homeCardKey={programWorkCardKey(projection)}
      fallback={compact}
    />
  );
}
