import { Telescope } from 'lucide-react';
import { Tabs } from 'radix-ui';
import { useState } from 'react';
import { Link, useNavigate, useSearchParams } from 'react-router';
import { WorkItemCard } from '#renderer/cards/WorkItemCard.tsx';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { useParamWriter } from '#renderer/rooms/screen/useRoomWall.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { textOf } from '#shared/isRecord.ts';
import { RFP_BUCKETS, rfpBucketOf, unseenAmendment, type RfpBucketId } from '#shared/rfp/index.ts';
import { LastScanReport } from '../scans/ScanReportCard.tsx';
import { BriefEmail, useBriefExport } from './Brief.tsx';
import {
  BUCKET_LABELS,
  deadlinePill,
  hasDeadline,
  OPPORTUNITIES,
  opportunityPath,
  rfpDetailLine,
  STAGE_STATUS,
} from './opportunityWords.ts';
import { newestBestFirst } from './listRules.ts';
import { RfpItemActions } from './RfpItemActions.tsx';
import { RfpItemBody } from './RfpItemBody.tsx';
import { useOpportunityActions, useOpportunityList, useProposalStates } from './useOpportunities.ts';

const PAGE = 30;
const JUST_IN_MS = 15 * 60_000;

const BUCKET_WORDS: Record<RfpBucketId, { hint: string; empty: string; until: string }> = {
  new: {
    hint: 'Pursue or pass',
    empty: 'No new opportunities',
    until: 'Bids that fit what you sell appear here after a search.',
  },
  inprogress: {
    hint: 'Draft and review',
    empty: 'No bids in progress',
    until: 'Choose Pursue on a new opportunity, and its proposal is drafted from here.',
  },
  submitted: {
    hint: 'Awaiting an answer',
    empty: 'No submitted bids',
    until: 'A bid that you mark as submitted waits here until you record it as won or lost.',
  },
};

const WallBucketStrip = ({
  buckets,
}: {
  buckets: { key: string; label: string; count: number; hint: string }[];
}) => (
  <Tabs.List aria-label="Pipeline" className="flex border-b border-line">
    {buckets.map(({ key, label, count, hint }) => (
      <Tabs.Trigger
        key={key}
        value={key}
        className="-mb-px min-w-0 flex-1 border-b-2 border-transparent px-4 pt-3 pb-2.5 text-left text-ink-2 -outline-offset-2 hover:text-ink data-[state=active]:border-accent-ink data-[state=active]:text-ink"
      >
        <span className="block text-page">{count}</span>
        <span className="block truncate text-ui font-semibold">{label}</span>
        <span className="block truncate text-small text-ink-3">{hint}</span>
      </Tabs.Trigger>
    ))}
  </Tabs.List>
);

/** The pipeline of bids, one phase at a time. The address holds the phase, so that the way back finds it. */
export function RfpWall() {
  const { wall } = useRoom();
  const navigate = useNavigate();
  const [params] = useSearchParams();
  const writeParams = useParamWriter();
  const bucket = RFP_BUCKETS.find(({ id }) => id === params.get('bucket'))?.id ?? 'new';
  const [openId, setOpenId] = useState<string>();
  const [limit, setLimit] = useState(PAGE);
  const now = useMinute();
  const list = useOpportunityList();
  const proposalOf = useProposalStates();
  const briefItemsOf = useBriefExport();
  const actions = useOpportunityActions({
    origin: 'wall',
    draftNote: 'Drafting. It will appear in Artifacts.',
    onDraftStarted: () => wall.openActivity(),
  });

  if (!list.data) {
    return list.error ? (
      <ErrorState
        title="The opportunities could not be read"
        text={list.error.message}
        onRetry={() => void list.refetch()}
      />
    ) : (
      <LoadingRows rows={3} />
    );
  }
  const byBucket = Map.groupBy(list.data, ({ stage }) => rfpBucketOf(stage));
  const inPhase = byBucket.get(bucket) ?? [];
  const shown = bucket === 'new' ? inPhase.toSorted(newestBestFirst) : inPhase;
  const buckets = RFP_BUCKETS.map(({ id }) => ({
    key: id,
    label: BUCKET_LABELS[id],
    count: byBucket.get(id)?.length ?? 0,
    hint: BUCKET_WORDS[id].hint,
  }));

  const cards = shown.slice(0, limit).map((opportunity) => {
    const { id, title, stage, createdAt, payload } = opportunity;
    const proposal = proposalOf(opportunity);
    const isOpen = id === openId;
    const isJustIn = bucket === 'new' && now - Date.parse(createdAt) < JUST_IN_MS;
    const menuItems = [
      ...briefItemsOf(id),
      { label: 'Open details', onSelect: () => void navigate(opportunityPath(id)) },
    ];
    return (
      <WorkItemCard
        key={id}
        aria-label={title}
        kind="RFP"
        title={title}
        // The tab has said that it is new.
        {...(stage !== 'discovered' && { status: STAGE_STATUS[stage] })}
        badges={
          <>
            {(bucket === 'inprogress' || (bucket === 'new' && hasDeadline(opportunity))) && (
              <StatusPill {...deadlinePill(opportunity)} />
            )}
            {isJustIn && <Pill tone="running">Just in</Pill>}
          </>
        }
        detail={rfpDetailLine(opportunity, bucket)}
        summary={unseenAmendment(payload) ?? textOf(payload.rationale)}
        actions={<RfpItemActions {...{ opportunity, proposal, actions, menuItems }} />}
        selected={isOpen}
        openLabel={`${isOpen ? 'Close' : 'Show details'}: ${title}`}
        onSelect={() => setOpenId(isOpen ? undefined : id)}
      >
        <RfpItemBody {...{ opportunity, proposal }} />
      </WorkItemCard>
    );
  });

  return (
    <Tabs.Root value={bucket} onValueChange={(chosen) => writeParams({ bucket: chosen })}>
      <WallBucketStrip buckets={buckets} />
      <Tabs.Content value={bucket} className="-outline-offset-2">
        {bucket === 'new' && <LastScanReport />}
        <div>{cards}</div>
        {shown.length === 0 && (
          <EmptyState
            icon={Telescope}
            title={BUCKET_WORDS[bucket].empty}
            text={BUCKET_WORDS[bucket].until}
            action={
              // Whoever has just pursued the last one finds its next step there.
              bucket === 'new' &&
              byBucket.has('inprogress') && (
                <Button onClick={() => writeParams({ bucket: 'inprogress' })}>
                  Go to the bids in progress
                </Button>
              )
            }
          />
        )}
        {list.data.length > 0 && (
          <div className="flex flex-wrap items-center gap-1 border-t border-line px-1.5 py-2">
            {shown.length > limit && (
              <Button size="sm" variant="quiet" onClick={() => setLimit(limit + PAGE)}>
                Show more
              </Button>
            )}
            <Link
              to={OPPORTUNITIES}
              className={cn(buttonStyles({ size: 'sm', variant: 'quiet' }), 'mr-auto')}
            >
              All opportunities
            </Link>
            <BriefEmail bucket={bucket} />
          </div>
        )}
      </Tabs.Content>
    </Tabs.Root>
  );
}
