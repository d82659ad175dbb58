import type { MouseEvent, ReactNode } from 'react';
import { DismissHomeCardButton } from '#renderer/cards/homeCardExits.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Entry } from '#renderer/ui/Sheet.tsx';
import { countOf } from '#shared/countOf.ts';
import { homeFeedCardKey, type HomeFeedItem } from '#shared/home/index.ts';
import { ActionIcon, useFeedActions } from './feedActions.tsx';
import { FeedbackButtons, isBriefing, PublisherFeedDetail } from './PublisherFeedDetail.tsx';
import { feedKindLabel, recordFactsOf } from './recordFacts.ts';

export interface FeedCardProps {
  item: HomeFeedItem;
  /** Where it is drawn. Only Home's cards can be taken away. */
  surface?: 'home' | 'program';
  selected: boolean;
  onClick: () => void;
  /** It stands for all cards of its run, which follow. */
  tied?: boolean;
}

const CONTROLS = 'button, a, input, textarea, label, [data-card-content]';
const SHOWN_FACTS = 3;
const AMOUNT = /[$€£]\s?\d[\d,]*(?:\.\d+)?(?:[KMB]\b)?/;

interface FeedCardFrameProps extends Pick<FeedCardProps, 'selected' | 'onClick'> {
  insight: boolean;
  kind: string;
  time: string;
  children: ReactNode;
}

/** The whole row opens the card. */
export function FeedCardFrame({ selected, insight, kind, time, onClick, children }: FeedCardFrameProps) {
  function open({ target, currentTarget }: MouseEvent) {
    // Clicks in menus come up here too, though these lie elsewhere on the page.
    if (!currentTarget.contains(target as Element) || (target as Element).closest(CONTROLS)) return;
    // The reader is marking a text.
    if (!getSelection()?.isCollapsed) return;
    onClick();
  }
  return (
    <Entry
      kind={kind}
      time={<RelativeTime iso={time} />}
      onClick={open}
      data-insight={insight || undefined}
      className={cn(insight && '[&_.kind]:text-accent-ink', !selected && 'cursor-pointer hover:bg-hover')}
    >
      {children}
    </Entry>
  );
}

/** Amounts stand out, as everywhere. */
function TextWithAmounts({ text }: { text: string }) {
  const found = AMOUNT.exec(text);
  if (!found) return text;
  const [amount] = found;
  return (
    <>
      {text.slice(0, found.index)}
      <b className="whitespace-nowrap text-money-ink">{amount}</b>
      <TextWithAmounts text={text.slice(found.index + amount.length)} />
    </>
  );
}

const RECORD_HEADLINE_CHARS = 100;

/** Of a record's longer title only the start is stored, which may end within a word. */
const withCutMarked = (headline: string): string =>
  headline.length < RECORD_HEADLINE_CHARS ? headline : `${headline.replace(/\s+\S*$/, '')}…`;

interface FeedCardSummaryProps {
  headline: string;
  teaser: string;
  /** With these the headline is the keyboard's way to open the card. */
  selected?: boolean;
  onClick?: () => void;
  /** Beside the headline. */
  badge?: ReactNode;
  /** At the row's end. */
  end?: ReactNode;
}

export const FeedCardSummary = ({
  headline,
  teaser,
  selected,
  onClick,
  badge,
  end,
}: FeedCardSummaryProps) => (
  <>
    <div className="flex items-start gap-2">
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 gap-y-1">
        <h3 className="text-title wrap-anywhere">
          {onClick ? (
            <button
              type="button"
              aria-expanded={selected}
              onClick={onClick}
              className={cn('rounded-1 text-left select-text', !selected && 'line-clamp-3')}
            >
              {headline}
            </button>
          ) : (
            headline
          )}
        </h3>
        {badge}
      </div>
      {end}
    </div>
    {teaser && (
      <p
        title={selected ? undefined : teaser}
        className={cn('mt-0.75 max-w-176 text-ink-2', !selected && 'line-clamp-2')}
      >
        <TextWithAmounts text={teaser} />
      </p>
    )}
  </>
);

/** A briefing, or a record that has no card of its own. Open, it tells the whole story in its place. */
export function StandardPublisherFeedCard({ item, surface, selected, onClick, tied = false }: FeedCardProps) {
  const { handlePrimaryClick, isReplying, panel } = useFeedActions(item);
  const { headline, teaser, severity, runSiblingCount } = item;
  // A question can be asked about every card, so that button waits until the card is open.
  const actions = selected ? item.actions : item.actions.filter(({ type }) => type !== 'ask_followup');
  const facts = selected ? [] : recordFactsOf(item).filter(({ isLink }) => !isLink);
  return (
    <FeedCardFrame
      selected={selected}
      insight={item.kind === 'insight'}
      kind={feedKindLabel(item)}
      time={item.createdAt}
      onClick={onClick}
    >
      <FeedCardSummary
        headline={item.recordType ? withCutMarked(headline) : headline}
        // Open, a briefing tells it whole.
        teaser={selected && isBriefing(item) ? '' : (selected && item.lede) || teaser}
        selected={selected}
        onClick={onClick}
        badge={severity === 'critical' && <Pill tone="failed">Urgent</Pill>}
        end={
          surface === 'home' && (
            <span className="-my-1 -mr-1.5">
              <DismissHomeCardButton cardKey={homeFeedCardKey(item)} title={headline} />
            </span>
          )
        }
      />
      {facts.length > 0 && (
        <p className="mt-0.75 truncate text-small text-ink-3">
          {facts
            .slice(0, SHOWN_FACTS)
            .map(({ inShort }) => inShort)
            .join(' · ')}
        </p>
      )}
      {tied && (
        <p className="mt-0.75 text-small text-ink-3">
          First of {countOf(runSiblingCount, 'briefing')} from the same work
        </p>
      )}
      {selected && <PublisherFeedDetail item={item} />}
      {(selected || actions.length > 0) && (
        <div className="mt-2.5 flex flex-wrap items-center gap-2">
          {actions.map((action) => (
            <Button
              key={action.type}
              size="sm"
              pending={action.type === 'draft_reply' && isReplying}
              onClick={() => handlePrimaryClick(action)}
            >
              <ActionIcon type={action.type} />
              {action.label}
            </Button>
          ))}
          {selected && <FeedbackButtons item={item} />}
        </div>
      )}
      {panel && (
        <div data-card-content className="mt-2.5">
          {panel}
        </div>
      )}
    </FeedCardFrame>
  );
}
