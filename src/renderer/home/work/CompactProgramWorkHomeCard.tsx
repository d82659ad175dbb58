import { ChevronRight } from 'lucide-react';
import { useNavigate } from 'react-router';
import { DismissHomeCardButton, useHomeCardExits } from '#renderer/cards/homeCardExits.tsx';
import { WorkItemActions } from '#renderer/cards/WorkItemActions.tsx';
import { WorkItemCard } from '#renderer/cards/WorkItemCard.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import type { StatusVariant } from '#renderer/ui/StatusPill.tsx';
import { programWorkCardKey, type ProgramWorkProjection } from '#shared/home/index.ts';
import { IN_LINE, useSimpleHomeCards } from './homeDisplay.ts';

/** Home, or a list of a program's own. */
export type HomeCardSurface = 'home' | 'program';

const LABELS = { action: 'Action', briefing: 'Briefing', clearance: 'Clearance', review: 'Review' };

const STATUSES: Partial<Record<string, { label: string; variant: StatusVariant }>> = {
  active: { label: 'Ready', variant: 'warning' },
  ready: { label: 'Ready', variant: 'warning' },
  processing: { label: 'Reviewing', variant: 'info' },
  partial: { label: 'Partial', variant: 'warning' },
  interrupted: { label: 'Needs retry', variant: 'destructive' },
  source_error: { label: 'Needs retry', variant: 'destructive' },
};

interface CompactProgramWorkHomeCardProps {
  projection: ProgramWorkProjection;
  surface: HomeCardSurface;
}

/** One part of a program's review, which opens in its room. */
export function CompactProgramWorkHomeCard({ projection, surface }: CompactProgramWorkHomeCardProps) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const { client } = api.useUtils();
  const isOnHome = surface === 'home';
  const isSimple = useSimpleHomeCards() && isOnHome;
  const { canonicalCardId, kind, title, memberCount, actionLabel, revision, workSessionId } = projection;
  const cardKey = programWorkCardKey(projection);
  const exits = useHomeCardExits(cardKey, { title, removable: true });

  function open(): void {
    if (revision !== null) {
      // Only counted: the card opens whether that works or not.
      client.programs.openWorkDeliverable
        .mutate({ workspaceId, id: workSessionId, deliverableId: canonicalCardId, revision, surface: 'home' })
        .catch(() => {});
    }
    void navigate(projection.href);
  }

  return (
    <WorkItemCard
      data-canonical-card-id={canonicalCardId}
      className={isOnHome ? IN_LINE : undefined}
      selected={false}
      onSelect={open}
      kind={LABELS[kind]}
      status={STATUSES[projection.status] ?? { label: 'Reviewed', variant: 'neutral' }}
      title={title}
      detail={`${projection.sourceLabel} · ${memberCount} ${memberCount === 1 ? 'source' : 'sources'}`}
      summary={projection.summary}
      headerEnd={isOnHome && !isSimple && <DismissHomeCardButton {...{ cardKey, title }} />}
      actions={
        isSimple ? (
          <WorkItemActions
            actions={[{ id: 'open', role: 'typed', primary: true, label: actionLabel, onClick: open }]}
            teachItems={exits}
            about={title}
          />
        ) : (
          <Button size="sm" onClick={open}>
            {actionLabel}
            <ChevronRight />
          </Button>
        )
      }
    />
  );
}
