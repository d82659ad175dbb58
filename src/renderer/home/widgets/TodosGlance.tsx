/*
 * Shows the owner's open to-dos behind a button with a count. Badge and panel each call
 * useOpenTodos with the same workspace, so they share one cached query and agree on the numbers.
 * The panel lists the first few, takes new ones, and closes the popover before it leads to another
 * page.
 */
import { CircleAlert, ListChecks } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { TodoQuickCapture } from '#renderer/runs/operations/todos.tsx';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import { GlanceButton, ListRow, PanelHeader, PanelMore } from './listPieces.tsx';
import { todoHref, TODOS_PAGE, useOpenTodos } from './openTodos.ts';
import { TodoButtons } from './todoButtons.tsx';

/**
 * Limits the rows, not the counts: with nine open, six are listed and the summary still says "9
 * open".
 */
const SHOWN = 6;

/** The owner's to-dos at a glance. */
export function TodosGlance() {
  const workspaceId = useActiveProjectId();
  // Held here rather than inside the popover, so that the panel can close it through onLeave.
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover
      label="To-dos"
      align="end"
      open={isOpen}
      onOpenChange={setOpen}
      className="w-96 p-4"
      trigger={
        <GlanceButton icon={ListChecks}>
          To-dos
          <TodosBadge workspaceId={workspaceId} />
        </GlanceButton>
      }
    >
      <TodosPanel workspaceId={workspaceId} onLeave={() => setOpen(false)} />
    </Popover>
  );
}

/** The count that matters most: overdue, else due today, else open. */
function TodosBadge({ workspaceId }: { workspaceId: string }) {
  const todos = useOpenTodos(workspaceId);
  // No badge while the to-dos are loading or when none is open, so a zero is not shown.
  if (!todos || todos.openCount === 0) return null;
  // Checked in order of urgency, and the first count above zero wins. With 2 overdue, 3 due today
  // and 9 open, the badge shows 2 alone.
  const { overdueCount, dueTodayCount, openCount } = todos;
  if (overdueCount > 0) {
    return (
      <Pill tone="failed" title={`${overdueCount} overdue`}>
        <CircleAlert />
        {overdueCount}
        <span className="sr-only"> overdue</span>
      </Pill>
    );
  }
  if (dueTodayCount > 0) {
    return (
      <Pill tone="needs" title={`${dueTodayCount} due today`}>
        {dueTodayCount}
        <span className="sr-only"> due today</span>
      </Pill>
    );
  }
  return (
    <span title={`${openCount} open`} className="text-small text-ink-3">
      {openCount}
      <span className="sr-only"> open</span>
    </span>
  );
}

function TodosPanel({ workspaceId, onLeave }: { workspaceId: string; onLeave: () => void }) {
  const navigate = useNavigate();
  const todos = useOpenTodos(workspaceId);
  if (!todos) return <LoadingRows />;
  // Navigation by itself does not set the popover's state, so it is closed here first.
  const leadTo = (address: string) => {
    onLeave();
    void navigate(address);
  };
  // openSorted comes with the most urgent first, so cutting it at the limit drops the least urgent
  // ones.
  const { openSorted, openCount, doneTodayCount } = todos;
  return (
    <>
      <PanelHeader
        title="To-dos"
        summary={[`${openCount} open`, doneTodayCount > 0 && `${doneTodayCount} done today`]
          .filter(Boolean)
          .join(' · ')}
      />
      <ul>
        {openSorted.slice(0, SHOWN).map(({ todo, chip }) => (
          <ListRow
            key={todo.id}
            title={todo.title}
            onOpen={() => leadTo(todoHref(todo.id))}
            meta={chip && <Pill tone={chip === 'Overdue' ? 'failed' : 'needs'}>{chip}</Pill>}
            trailing={<TodoButtons todo={todo} />}
          />
        ))}
      </ul>
      {openCount === 0 && (
        <p className="py-2 text-ui text-ink-2">Nothing is open. Write down what comes next.</p>
      )}
      <TodoQuickCapture workspaceId={workspaceId} compact className="mt-2" />
      {openCount > 0 && <PanelMore label="All to-dos" onClick={() => leadTo(TODOS_PAGE)} />}
    </>
  );
}
