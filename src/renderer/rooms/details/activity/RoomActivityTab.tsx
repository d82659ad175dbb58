/*
 * Shows a room's activity as a single tab that is either a list or the detail page of one entry.
 * One id in state decides which: it is looked up among the tasks, then the follow-ups, and
 * otherwise searched for in the activity log. The list view combines several queries, the running
 * work and background checks being polled every five seconds. A run named by the address opens its
 * entry, and going back has to clear that request as well as the local id.
 */
import { useEffect, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Chip } from '#renderer/ui/Chip.tsx';
import { timeUntil } from '#renderer/ui/formatTimeAgo.ts';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import type { RoomActivityFilter, RoomActivityItem } from '#shared/rooms/index.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { localTime, Note, PaneLoading, Problem, Row, Rows, Section, WATCHED } from '../paneParts.tsx';
import {
  ActivityItemDetail,
  Detail,
  followUpState,
  goalTaskState,
  originLine,
  RoomGoalTaskDetail,
  RoomPlannedWorkDetail,
} from './ActivityDetails.tsx';
import { activityStatusVariant, inOneLine } from './activityWords.ts';
import { RoomBackgroundChecks } from './RoomBackgroundChecks.tsx';

/**
 * The interval comes after the spread, so 5000 ms wins over any interval in WATCHED.
 */
const LIVE = { ...WATCHED, refetchInterval: 5000 };
/**
 * Statuses that count as unfinished. Entries in them are all shown, whereas completed ones are
 * limited and cancelled ones do not appear under planned work.
 */
const OPEN_STATES = new Set(['planned', 'working', 'blocked']);
/** Planned work that has ended stays in reach for a while. */
const MAX_ENDED = 3;

/**
 * Pages through the log for one filter. The filter is part of the query key, so the running list,
 * the past list and the search for a single entry each keep their own pages and cursor.
 */
function useActivity(filter: RoomActivityFilter) {
  const { key } = useRoom();
  const query = api.programs.roomActivity.useInfiniteQuery(
    { ...key, filter },
    { ...LIVE, getNextPageParam: ({ nextCursor }) => nextCursor },
  );
  // Joins the loaded pages into one list. Before the first page arrives it is empty, so callers
  // must ask the query whether empty means "none" or "not yet".
  return { query, items: query.data?.pages.flatMap(({ items }) => items) ?? [] };
}

/** What the room is doing, will do and has done. */
export function RoomActivityTab() {
  useMinute();
  const { key, view, wall, openDetails } = useRoom();
  // Activity ids carry a prefix for their kind, so run 7 in the address becomes 'run:7' here.
  // Without a run in the address this is falsy.
  const wanted = wall.activityRunId && `run:${wall.activityRunId}`;
  const [openId, open] = useState(wanted);
  // Remembers the last request from the address that was acted on. It is kept apart from openId so
  // that the user can open other entries without being pulled back.
  const [followed, setFollowed] = useState(wanted);
  // Adjusts state during render, so the old entry is never painted for a new address. Going from
  // 'run:7' to 'run:9' opens the second run; going to no run returns to the list. followed must be
  // set here too, otherwise the condition would stay true and render without end.
  if (followed !== wanted) {
    setFollowed(wanted);
    open(wanted);
  }
  const [filter, setFilter] = useState<RoomActivityFilter>('history');
  const current = useActivity('in_progress');
  // 'history' also covers the "All" chip. Changing the chip changes the query key, so a filter not
  // loaded before shows the loading state first.
  const past = useActivity(filter);
  const background = api.programs.roomBackground.useQuery(key, LIVE);
  // For these three lists a failure or a pending load looks the same as an empty list: the section
  // is simply left out.
  const upcoming = api.programs.upcomingRoomActivity.useQuery(key, WATCHED).data ?? [];
  const tasks = api.programs.roomGoalTasks.useQuery(key, WATCHED).data ?? [];
  const followUps = api.programs.roomNextActions.useQuery(key, WATCHED).data ?? [];

  function onBack() {
    open(undefined);
    // Else the tab would open at that run again.
    if (wanted) wall.openActivity();
  }
  // Looked up afresh on each render instead of being stored, so an open detail page follows every
  // refetch.
  const task = tasks.find(({ id }) => id === openId);
  const action = followUps.find(({ id }) => id === openId);
  if (task) return <RoomGoalTaskDetail {...{ task, onBack }} />;
  if (action) return <RoomPlannedWorkDetail {...{ action, onBack }} />;
  // Any id not found in the two lists ends up here, also while they are still loading. If the task
  // arrives later, the next render switches to its own page. These returns must stay below all
  // hooks of the component.
  if (openId) return <ActivityEntry id={openId} onBack={onBack} />;

  // Brings tasks and follow-ups to one shape: state is the text to show, while the raw status
  // stays for the grouping below. The sort puts the latest update first and relies on updatedAt
  // strings that order as text.
  const planned = [
    ...tasks.map((one) => ({ ...one, state: goalTaskState(one), summary: one.reason })),
    ...followUps.map((one) => ({ ...one, state: followUpState(one), summary: one.nextStep })),
  ].toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt));
  // Unfinished entries come first, then the most recently updated completed ones, each group
  // keeping the sorted order. With 2 open and 5 completed entries this gives 2 + 3 = 5 rows. The
  // limit takes the newest only because the sort has already been done.
  const shownPlanned = [
    ...planned.filter(({ status }) => OPEN_STATES.has(status)),
    ...planned.filter(({ status }) => status === 'completed').slice(0, MAX_ENDED),
  ];
  return (
    <div className="space-y-6 p-4 text-ui">
      {current.items.length > 0 && (
        <Section title="In progress">
          <ActivityList {...current} onOpen={open} />
        </Section>
      )}
      {view.ActivityLead && <view.ActivityLead onOpenEntry={open} />}
      {background.data?.supported && (
        <RoomBackgroundChecks
          view={background.data}
          onOpenEntry={open}
          onOpenSettings={() => openDetails('direvi')}
        />
      )}
      <Problem of={background.error ?? current.query.error} />
      {shownPlanned.length > 0 && (
        <Section title="Planned work">
          <Rows>
            {shownPlanned.map(({ id, title, state, summary }) => (
              <OpenRow key={id} {...{ title, summary }} status={state} onOpen={() => open(id)} />
            ))}
          </Rows>
        </Section>
      )}
      {upcoming.length > 0 && (
        <Section title="Coming up">
          <Rows>
            {upcoming.map(({ id, title, at }) => (
              <Row key={id} title={title} hint={localTime(at)}>
                <span className="text-ink-2">{timeUntil(at)}</span>
              </Row>
            ))}
          </Rows>
        </Section>
      )}
      <Section
        title="Past activity"
        action={
          <div className="-my-1 flex">
            <Chip on={filter === 'history'} onClick={() => setFilter('history')}>
              All
            </Chip>
            <Chip on={filter === 'needs_attention'} onClick={() => setFilter('needs_attention')}>
              Needs attention
            </Chip>
          </div>
        }
      >
        {past.query.isPending && <PaneLoading />}
        {past.query.isSuccess && past.items.length === 0 && (
          <Note>
            {filter === 'history'
              ? 'Requests, jobs and checks appear here once they have ended.'
              : 'Nothing needs attention.'}
          </Note>
        )}
        <ActivityList {...past} onOpen={open} />
        <Problem of={past.query.error} />
      </Section>
    </div>
  );
}

/**
 * Takes the result of useActivity whole, so running and past entries share the same rows and
 * paging. The button is shown only while a further page exists.
 */
const ActivityList = ({
  query,
  items,
  onOpen,
}: ReturnType<typeof useActivity> & { onOpen: (id: string) => void }) => (
  <>
    <Rows>
      {items.map((item) => (
        <ActivityRow key={item.id} item={item} onOpen={() => onOpen(item.id)} />
      ))}
    </Rows>
    {query.hasNextPage && (
      <Button size="sm" pending={query.isFetchingNextPage} onClick={() => void query.fetchNextPage()}>
        Show older
      </Button>
    )}
  </>
);

const ActivityRow = ({ item, onOpen }: { item: RoomActivityItem; onOpen: () => void }) => (
  <OpenRow
    title={item.title}
    status={item.status}
    summary={item.summary}
    origin={originLine(item)}
    onOpen={onOpen}
  />
);

/**
 * The shared row of planned work and activity items. The entire row is one button, so nothing that
 * can itself be pressed may be placed inside it.
 */
const OpenRow = ({
  title,
  status,
  summary,
  origin,
  onOpen,
}: {
  title: string;
  status: string;
  summary: string;
  /**
   * Missing for planned work, which has no trigger or run to describe.
   */
  origin?: string;
  onOpen: () => void;
}) => (
  <li>
    <button
      type="button"
      className="grid w-full gap-0.5 rounded-2 px-3 py-2.5 text-left wrap-anywhere -outline-offset-2 hover:bg-hover"
      onClick={onOpen}
    >
      <span className="flex items-start justify-between gap-3">
        <span className="line-clamp-2 font-semibold">{title}</span>
        <StatusPill variant={activityStatusVariant(status)} label={status} />
      </span>
      <span className="line-clamp-2 text-ink-2">{inOneLine(summary)}</span>
      {origin && <span className="text-small text-ink-2">{origin}</span>}
    </button>
  </li>
);

/** An entry may be asked for from elsewhere, so it is looked for page by page. */
function ActivityEntry({ id, onBack }: { id: string; onBack: () => void }) {
  // Searches under 'all' because the entry's state is not known here; either of the narrower
  // filters could leave it out.
  const { query, items } = useActivity('all');
  const item = items.find((one) => one.id === id);
  const { hasNextPage, isFetching, isError, fetchNextPage } = query;
  // True only when the next page should be requested now. Leaving out isFetching could start a
  // request on top of a running one, and leaving out isError would repeat a failing request
  // without pause.
  const looksFurther = !item && hasNextPage && !isFetching && !isError;
  // Each fetch turns looksFurther false and, if the entry is still not found, true again, which
  // runs the effect for the next page. An entry on the third page thus takes the first load and
  // two further fetches. The void keeps the promise from being returned to React as a cleanup
  // function.
  useEffect(() => void (looksFurther && fetchNextPage()), [looksFurther, items.length, fetchNextPage]);
  // Without an item, a failure is shown first. The entry is declared gone only after a fetch made
  // since mounting has finished and no page is left; cached pages alone might be too old to
  // contain it. Until then the loading state stays.
  if (item) return <ActivityItemDetail {...{ item, onBack }} />;
  return (
    <Detail title="Activity" onBack={onBack}>
      {isError ? (
        <Problem of={query.error} />
      ) : query.isFetchedAfterMount && !hasNextPage ? (
        <Note>This entry is no longer in the room’s activity.</Note>
      ) : (
        <PaneLoading />
      )}
    </Detail>
  );
}
