import { useQuery } from '@tanstack/react-query';
import { Link } from 'react-router';
import { ProgramSenderHomeCard } from '#renderer/cards/senders/ProgramSenderHomeCard.tsx';
import { loadProgramView, type HomeSenderCardProps } from '#renderer/rooms/programViews.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Entry } from '#renderer/ui/Sheet.tsx';
import type { DecisionCard } from '#shared/feed/index.ts';
import { GateDecisionCardView } from './GateDecisionCardView.tsx';

export interface DecisionCardProps {
  card: DecisionCard;
  /** Among the cards shown, from 1. */
  position: number;
  count: number;
  /**
   * Of use to the gate view; nothing in a mail row calls it.
   */
  onResolved: () => void;
}

/** One row of Home's sheet: something that waits for the owner. */
export function DecisionCardView(props: DecisionCardProps) {
  const { kind, mailSender, programId } = props.card;
  const workspaceId = useActiveProjectId();
  const { data: programs } = api.programs.list.useQuery(
    { workspaceId },
    { enabled: programId !== undefined },
  );
  // Undefined while the list is loading, so the room's name and route are simply left out until
  // then.
  const program = programs?.find(({ id }) => id === (mailSender?.programId ?? programId));
  // A card of the mail kind without sender data has nothing to fill a mail row with and goes to
  // the gate view as well.
  if (kind !== 'mail_sender' || !mailSender)
    return <GateDecisionCardView {...props} roomName={program?.name} />;
  // The full card stays hidden until it contains an article, and the short one goes once an
  // element with data-sender-key appears in the row. A sender card that lacks these marks would
  // break the switch.
  return (
    <div data-home-stack-card={kind} className="group/sender border-t border-line first:border-t-0">
      <div className="relative pl-14 not-has-[article]:hidden [&_article]:border-t-0">
        <span className="kind absolute top-4.75 left-4">Mail</span>
        <MailSenderHomeCard {...mailSender} {...(program?.route && { route: program.route })} />
      </div>
      {/* The room takes a moment to tell of the sender's mail. Until then the list must not close up. */}
      <SenderInShort {...props} className="group-has-data-sender-key/sender:hidden" />
    </div>
  );
}

/**
 * Built from the card alone, without a request, so it can be shown at once.
 */
function SenderInShort({ card, className }: DecisionCardProps & { className: string }) {
  const { title, meta, href } = card;
  return (
    <Entry kind="Mail" className={className}>
      <h3 className="text-title wrap-anywhere">{title}</h3>
      <p className="mt-0.75 text-ink-2">{meta}</p>
      {href && (
        <Link to={href} className={cn(buttonStyles({ size: 'sm' }), 'mt-2.5')}>
          Open in room
        </Link>
      )}
    </Entry>
  );
}

/** A program may draw its senders in a way of its own. */
export function MailSenderHomeCard(sender: Omit<HomeSenderCardProps, 'workspaceId'>) {
  const { programId } = sender;
  const workspaceId = useActiveProjectId();
  const isActive = api.programs.moduleActive.useQuery({ workspaceId, programId }).data?.active;
  const { data: view } = useQuery({
    queryKey: ['program-view', programId],
    // Loaded by program, not by workspace, and with an infinite staleTime the cached view does not
    // grow old.
    queryFn: () => loadProgramView(programId),
    enabled: isActive === true,
    staleTime: Infinity,
  });
  // Waits until it is settled which card to use. Drawing the general one early would swap it for
  // the program's own a moment later.
  if (isActive === undefined || (isActive && !view)) return null;
  // The general card serves inactive programs and those whose view brings no sender card.
  const SenderCard = (isActive && view?.HomeSenderCard) || ProgramSenderHomeCard;
  return <SenderCard workspaceId={workspaceId} {...sender} />;
}
