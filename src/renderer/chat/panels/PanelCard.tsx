import { ArrowDown } from 'lucide-react';
import { useContext, useEffect, useId, useRef, type ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Flag } from '#renderer/ui/Flag.tsx';
import { ChatSessionContext } from '../session/chatSessionContext.ts';
import { ChatCard, type ChatCardProps } from './ChatCard.tsx';
import { useShownFromTop } from './useShownFromTop.ts';
import { useUnread } from './useUnread.ts';

interface PanelCardProps extends Pick<
  ChatCardProps,
  'eyebrow' | 'tone' | 'title' | 'icon' | 'meta' | 'children'
> {
  /** What the agent waits for. */
  flag: 'Approval' | 'Question';
  /** The answers, the one that goes on first. They stay in view while the text scrolls. */
  actions: ReactNode;
  /** Says what the answers are for, right above them. */
  lead?: ReactNode;
  /** What else the owner can do, beside the answers. */
  hint?: ReactNode;
  variant?: string;
  className?: string;
}

/** What an agent asks, with its flag at the line where the owner decides. */
export function PanelCard({
  flag,
  actions,
  lead,
  hint,
  variant,
  icon,
  title,
  className,
  children,
  ...card
}: PanelCardProps) {
  const id = useId();
  const element = useRef<HTMLElement>(null);
  useShownFromTop(element);
  const readOn = useUnread(element);
  // No agent waits for a form that the owner has opened.
  const isOwnForm = useContext(ChatSessionContext)?.pendingPanel?.local === true;
  // Whoever opens a form goes on typing, and those words are not for the composer.
  useEffect(() => {
    if (isOwnForm) element.current?.querySelector<HTMLElement>('input, textarea, button')?.focus();
  }, [isOwnForm]);
  const isInDialog = variant === 'workbench';
  // Among other rows, which have the flag in their margin.
  const isRow = variant === 'row';
  return (
    <ChatCard
      {...card}
      ref={element}
      aria-labelledby={id}
      title={
        // Read out as it appears, since nothing else goes on until it is answered.
        <div
          id={id}
          role={isOwnForm || isRow ? undefined : 'alert'}
          className={cn('flex gap-2', isRow ? 'text-title' : 'text-head')}
        >
          {icon && (
            <span aria-hidden className="flex h-[1lh] items-center">
              {icon}
            </span>
          )}
          <div className="min-w-0 flex-1">{title}</div>
        </div>
      }
      className={cn(
        '@container max-w-[44rem] scroll-mt-2 pb-0 text-ui',
        isInDialog && 'max-w-none border-0 bg-transparent p-0 [&>header]:pr-8',
        isRow && 'border-0 bg-transparent p-0 [clip-path:inset(-0.5rem_-1rem)]',
        className,
      )}
    >
      {children}
      <footer
        data-slot="chat-card-actions"
        className={cn(
          'sticky -bottom-0.5 z-1 -mx-4 mt-4 rounded-b-3 border-t border-line-2 bg-well px-4 py-3',
          isInDialog && 'bottom-0 mx-0 -mb-4.5 rounded-none border-line bg-raised px-0 pb-4.5',
          isRow && 'mx-0 mt-3 -mb-2 rounded-none border-t-0 bg-sheet px-0 py-2',
          // The text goes on under the answers, and not once more below them.
          isRow && 'after:absolute after:inset-x-0 after:top-full after:h-8 after:bg-sheet',
          // It would lie over the choices of a question that is only half in view.
          isRow && flag === 'Question' && 'static',
        )}
      >
        {readOn && (
          <Button size="sm" onClick={readOn} className="absolute -top-9 right-3 shadow-1">
            Read on
            <ArrowDown />
          </Button>
        )}
        {lead && <div className="mb-2 text-small text-ink-3">{lead}</div>}
        <div className="flex flex-wrap items-center gap-2">
          {!isOwnForm && !isInDialog && !isRow && (
            // Only a conversation has a margin for it.
            <Flag
              text={flag}
              className="absolute -left-[71px] mt-1.25 hidden w-[79px] self-start pr-0 pl-3 in-[article]:inline-flex"
            />
          )}
          {actions}
          {hint && <p className="min-w-0 flex-1 basis-64 px-1 text-small text-ink-2">{hint}</p>}
        </div>
      </footer>
    </ChatCard>
  );
}

/** What is typed while an approval is open does not change it: it has to be declined first. */
export const ChangesHint = ({ cancelLabel }: { cancelLabel: string }) => (
  <>
    Want changes instead? Choose <b>{cancelLabel}</b>, then tell me what to adjust in the message box below.
  </>
);
