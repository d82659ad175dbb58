import { Circle, CircleCheck, SkipForward } from 'lucide-react';
import { useState } from 'react';
import { isBrowserToolName } from '#shared/browser/tools.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Chevron } from '#renderer/ui/Disclosure.tsx';
import type { PlanStep, PlanStepStatus } from '../model/activity/activityState.ts';
import { groupConsecutiveTools, isToolCallGroup } from '../model/narration/getGroupNarration.ts';
import { getToolLabel } from '../model/narration/toolWords.ts';
import { RunningMark } from './CallStatusMark.tsx';
import { ToolCallCard, ToolCallGroupCard } from './ToolCallCard.tsx';
import { getToolIcon } from './toolIcons.ts';

export function PlanCard({ plan }: { plan: PlanStep[] }) {
  if (plan.length === 0) return null;
  return (
    <section className="rounded-3 border border-line p-3">
      <h3 className="kind mb-1">Execution Plan</h3>
      {plan.map((step, index) => (
        // A plan keeps its steps in place.
        // eslint-disable-next-line react/no-array-index-key
        <PlanStepSection key={index} step={step} index={index} />
      ))}
    </section>
  );
}

interface PlanStepSectionProps {
  step: PlanStep;
  index: number;
  autoExpand?: boolean;
}

/** A step of the plan with the calls made in it. It opens by itself when its turn comes. */
export function PlanStepSection({ step, index, autoExpand = false }: PlanStepSectionProps) {
  const { name, status, toolCalls } = step;
  const isActive = status === 'active';
  const [open, setOpen] = useState(isActive || autoExpand);
  const [wasActive, setWasActive] = useState(isActive);
  if (isActive !== wasActive) {
    setWasActive(isActive);
    if (isActive) setOpen(true);
  }

  const canOpen = isActive || status === 'done' || toolCalls.length > 0;
  const isOpen = open && canOpen;
  const calls = toolCalls.filter(({ tool }) => !isBrowserToolName(tool));
  const browserCount = toolCalls.length - calls.length;
  return (
    <div className={cn('-mx-1 rounded-2 px-1', isActive && 'bg-running-tint')}>
      <button
        type="button"
        disabled={!canOpen}
        {...(canOpen && { 'aria-expanded': isOpen })}
        onClick={() => setOpen(!open)}
        className="flex min-h-7 w-full items-center gap-2 rounded-2 text-left text-ui"
      >
        {canOpen ? <Chevron open={isOpen} /> : <span className="w-3.5 shrink-0" />}
        <StepMark status={status} />
        <span
          title={name}
          className={cn(
            'line-clamp-2 min-w-0 py-1',
            status === 'skip' && 'text-ink-3 line-through',
            status === 'pending' && 'text-ink-3',
            isActive && 'font-medium',
          )}
        >
          {index + 1}. {name}
        </span>
        {toolCalls.length > 0 && !isActive && (
          <span className="ml-auto shrink-0 text-small text-ink-3">
            {toolCalls.length} {toolCalls.length === 1 ? 'call' : 'calls'}
          </span>
        )}
      </button>
      {isOpen && toolCalls.length > 0 && (
        <div className="pb-1.5 pl-5.5">
          {browserCount > 0 && (
            <p className="text-small text-ink-3">
              {browserCount} browser {browserCount === 1 ? 'action' : 'actions'}, listed under Tools
            </p>
          )}
          {groupConsecutiveTools(calls).map((item, position) =>
            isToolCallGroup(item) ? (
              // eslint-disable-next-line react/no-array-index-key
              <ToolCallGroupCard key={position} group={item} />
            ) : (
              <ToolCallCard
                // eslint-disable-next-line react/no-array-index-key
                key={position}
                {...item}
                name={item.tool}
                label={getToolLabel(item.tool)}
                icon={getToolIcon(item.tool)}
              />
            ),
          )}
        </div>
      )}
    </div>
  );
}

function StepMark({ status }: { status: PlanStepStatus }) {
  switch (status) {
    case 'done':
      return <CircleCheck role="img" aria-label="Done" className="text-done-ink" />;
    case 'active':
      return <RunningMark label="Under way" />;
    case 'skip':
      return <SkipForward role="img" aria-label="Skipped" className="text-ink-3" />;
    case 'pending':
      return <Circle role="img" aria-label="Not started" className="text-ink-3" />;
  }
}
