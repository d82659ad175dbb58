/*
 * Shows results, jobs and what needs the owner as three tabs over the active workspace. Decisions
 * and to-dos are queried in the outer component, because the count on the tab needs them whichever
 * tab is open, and the needs panel receives the finished rows. The results panel instead fetches
 * its own documents and merges them with the runs, while the jobs panel is given just the
 * workspace. Feed and to-do queries repeat every 15 seconds.
 */
import { ChartColumn, FileText } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useRuns } from '#renderer/shell/runs/useRuns.ts';
import { wasShown } from '#renderer/shell/shownPlaces.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { chipForDeadline, todoDeadline } from '#shared/feed/index.ts';
import { ListRow, PanelMore } from '../widgets/listPieces.tsx';
import { TodoButtons } from '../widgets/todoButtons.tsx';
import { EmptyPanel, JobsPanel } from './JobsPanel.tsx';
import { needsRows, type NeedsRow } from './needsRows.ts';
import { resultRows } from './resultRows.ts';

const SHOWN = 6;
/**
 * Well above the six rows on show, because the tab also counts decisions that the panel cuts off.
 * With SHOWN as the limit, nine waiting decisions would be counted as six.
 */
const MOST_COUNTED = 100;
const REFRESH_MS = 15_000;
const POLLED = { refetchInterval: REFRESH_MS };
const TABS = ['results', 'jobs', 'needs'] as const;

/** Short lists to act from: what was made, what can be run, and what needs the owner. */
export function HomeLauncherTabs() {
  const workspaceId = useActiveProjectId();
  const [tab, setTab] = useState<(typeof TABS)[number]>('results');
  const decisions = api.feed.get.useQuery({ workspaceId, filter: 'decisions', limit: MOST_COUNTED }, POLLED);
  const todos = api.todos.list.useQuery({ workspaceId, accepted: true, assigneeType: 'human' }, POLLED);
  // Empty lists stand in while the queries load, so the count can be worked out at once. The panel
  // itself is held back until both answers are there, or it would say for a moment that nothing
  // needs the owner.
  const needs = needsRows(decisions.data?.cards ?? [], todos.data ?? []);
  // As many as the heading and the rail say. To-dos have a count of their own at the top of the page.
  const waiting = needs.filter(({ todo }) => !todo).length;
  // A count of 0 is passed as undefined, so the tab then has no number to show.
  return (
    <Tabs
      label="Results, jobs and what needs you"
      tabs={[
        { value: 'results', label: 'Results' },
        { value: 'jobs', label: 'Jobs' },
        { value: 'needs', label: 'Needs you', count: waiting || undefined },
      ]}
      value={tab}
      onValueChange={setTab}
    >
      <TabPanel value="results">
        <ResultsPanel workspaceId={workspaceId} />
      </TabPanel>
      <TabPanel value="jobs">
        <JobsPanel workspaceId={workspaceId} />
      </TabPanel>
      <TabPanel value="needs">{decisions.data && todos.data && <NeedsPanel rows={needs} />}</TabPanel>
    </Tabs>
  );
}

function ResultsPanel({ workspaceId }: { workspaceId: string }) {
  const navigate = useNavigate();
  const now = useMinute();
  const { data: feed } = api.feed.get.useQuery({ workspaceId, filter: 'documents' }, POLLED);
  const runs = useRuns();
  // Both sources must have arrived. With one of them missing, the list would be partial, or the
  // empty text would stand where results are still on their way.
  if (!feed || !runs) return null;
  const rows = resultRows(feed.cards, runs, now);
  if (rows.length === 0) {
    return (
      <EmptyPanel
        title="No results yet"
        text="Documents and briefings that your agents make show up here."
        action="See your documents"
        onAction={() => void navigate('/artifacts')}
      />
    );
  }
  // One mark at most stands at the end of a row. What a run lacks comes before "New", and "New"
  // before the date, so a run that ended with errors ten minutes ago shows its errors. Being fresh
  // depends on time alone, which is why wasShown is asked as well.
  return (
    <>
      <ul>
        {rows.slice(0, SHOWN).map(({ key, title, href, isBriefing, fresh, meta, lack }) => (
          <ListRow
            key={key}
            title={<span className="line-clamp-1">{title}</span>}
            titleTitle={title}
            leading={isBriefing ? <ChartColumn /> : <FileText />}
            trailing={
              lack ? (
                <Pill tone="needs">{lack}</Pill>
              ) : fresh && !wasShown(href) ? (
                <Pill tone="running">New</Pill>
              ) : (
                meta
              )
            }
            onOpen={() => void navigate(href)}
          />
        ))}
      </ul>
      <PanelMore label="All results" onClick={() => void navigate('/operations?scope=feed')} />
    </>
  );
}

function NeedsPanel({ rows }: { rows: readonly NeedsRow[] }) {
  const navigate = useNavigate();
  const openChat = useUIStore((store) => store.setActiveChatSessionId);
  // A row with a chat opens the chat view and not its own address. That address does not say which
  // chat is meant, so the chat is put in the store before navigating.
  const open = ({ href, chatId }: NeedsRow) => {
    if (chatId) openChat(chatId);
    void navigate(chatId ? '/?view=chat' : href);
  };
  const now = useMinute();
  if (rows.length === 0) {
    return (
      <EmptyPanel
        title="Nothing needs you"
        text="Approvals, questions and your own to-dos show up here."
        action="Open your to-dos"
        onAction={() => void navigate('/operations?scope=todos')}
      />
    );
  }
  // The link below goes where the first row that was cut off belongs. Decisions stand before
  // to-dos, so if that row is a to-do, the rest are too. With 4 decisions and 5 to-dos, the row at
  // index 6 is a to-do and the link opens the to-dos; with 8 decisions it opens the general page.
  return (
    <>
      <ul>
        {rows.slice(0, SHOWN).map((row) => {
          const { key, dot, title, sub, todo } = row;
          const due = todo && chipForDeadline(todoDeadline(todo.dueDate, now), now);
          return (
            <ListRow
              key={key}
              title={title}
              titleTitle={title}
              leading={<span aria-hidden className={cn('size-2 rounded-full', dot)} />}
              meta={
                <>
                  <span className="truncate">{sub}</span>
                  {due && <span className="text-needs-ink">{due}</span>}
                </>
              }
              trailing={
                todo ? (
                  <TodoButtons todo={todo} />
                ) : (
                  <Button size="sm" className="text-ink" onClick={() => open(row)}>
                    Review
                  </Button>
                )
              }
              onOpen={() => open(row)}
            />
          );
        })}
      </ul>
      {rows.length > SHOWN && (
        <PanelMore
          label="See all"
          onClick={() => void navigate(rows[SHOWN]?.todo ? '/operations?scope=todos' : '/operations')}
        />
      )}
    </>
  );
}
