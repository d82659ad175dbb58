/*
 * Draws a plan as an ordered list, one row for each step, with its mark, title, short description,
 * chips and a fold of details. The same list serves a bare plan and a run: a run passes the
 * progress of its steps, which sets the marks and highlights the active row. All of it is derived
 * from the props; the component keeps no state of its own.
 */
import { Circle, CircleCheck, CircleDot, ShieldCheck } from 'lucide-react';
import type { ReactNode } from 'react';
import { getToolLabel } from '#renderer/chat/model/narration/toolWords.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { readableName } from '#shared/readableName.ts';
import type { PlanStepView, StepProgress } from './planSteps.ts';

/** A longer description may be cut after its two lines, and stands whole among the details. */
const SHORT_CHARS = 60;

/**
 * The keys are the values of StepProgress. The label is for screen readers and is used only when a
 * status was given.
 */
const MARKS = {
  done: { Icon: CircleCheck, label: 'Done', color: 'text-done-ink' },
  active: { Icon: CircleDot, label: 'In progress', color: 'text-running-ink' },
  pending: { Icon: Circle, label: 'Not begun', color: 'text-ink-3' },
};

interface PlanOverviewProps {
  steps: readonly PlanStepView[];
  /** Of a run; without it the plan is drawn as it stands. */
  statusByIndex?: readonly StepProgress[];
}

/**
 * Progress is matched by position, so statusByIndex must be in the same order as steps. A step
 * beyond its end is drawn as one without a status.
 */
export function PlanOverview({ steps, statusByIndex }: PlanOverviewProps) {
  return (
    <ol aria-label="Plan" className="text-ui">
      {steps.map((step, index) => (
        <StepRow key={step.id} step={step} status={statusByIndex?.[index]} />
      ))}
    </ol>
  );
}

function StepRow({ step, status }: { step: PlanStepView; status: StepProgress | undefined }) {
  // A step without a status borrows the empty circle of a pending one, but gets no role or label,
  // so a bare plan is not announced as "Not begun".
  const { Icon, label, color } = MARKS[status ?? 'pending'];
  const { ordinal, title, description, toolName, staticInputs, output, successCriteria } = step;
  // Names where the result goes, and stands in for its key when there is none. Either part may be
  // missing: a destination "email" with the format "PDF" gives "email, PDF", and without a format
  // just "email".
  const goesTo = [output?.destination, output?.format].filter(Boolean).join(', ');
  // Inputs come first, then criteria, the result and the long description. A description of 60
  // characters or fewer is left out, as the row shows it already. Each line is also its React key
  // below, so repeated lines are dropped through a Set before they are drawn.
  const details = [
    ...staticInputs.map(({ key, value }) => `${readableName(key)}: ${value}`),
    ...successCriteria.map(
      (criterion) => `${criterion.blocking ? 'Must hold' : 'Should hold'}: ${criterion.label}`,
    ),
    ...(output ? [`Result: ${output.key ? readableName(output.key) : goesTo}`] : []),
    ...(description && description.length > SHORT_CHARS
      ? [`${step.descriptionIsGoal ? 'Goal: ' : ''}${description}`]
      : []),
  ];
  // The Set names a source once even if several inputs use it. The field "total" of step 2 reads
  // "total from step 2"; without a field it is "the result from step 2", and without an ordinal
  // the step is not mentioned.
  const sources = new Set(
    step.inputsFrom.map(
      ({ ordinal: from, field }) => `${field || 'the result'}${from ? ` from step ${from}` : ''}`,
    ),
  );
  return (
    <li
      aria-current={status === 'active' ? 'step' : undefined}
      className={cn(
        'group relative grid grid-cols-[1.75rem_minmax(0,1fr)] rounded-3 p-2.5',
        status === 'active' && 'bg-sheet shadow-1',
      )}
    >
      <span className="absolute top-8 -bottom-1.5 left-[17.5px] w-px bg-line-2 group-last:hidden" />
      <Icon className={cn('mt-px', color)} {...(status && { role: 'img', 'aria-label': label })} />
      <div className="space-y-1 wrap-anywhere">
        <p className="font-semibold">
          {ordinal}. {title}
        </p>
        {description && withoutStop(description) !== withoutStop(title) && (
          <p className="line-clamp-2 text-ink-2">{description}</p>
        )}
        <p className="flex flex-wrap items-center gap-1.5 text-small text-ink-2">
          {toolName && <Chip>{getToolLabel(toolName)}</Chip>}
          {step.agentOverride && <Chip>{step.agentOverride.name}</Chip>}
          {step.riskLevel === 'high' && <Chip>High risk</Chip>}
          {step.approvalRequired && (
            <Chip>
              <ShieldCheck />
              Approval
            </Chip>
          )}
          {sources.size > 0 && `Uses ${[...sources].join(', ')}`}
        </p>
        {details.length > 0 && (
          <Disclosure
            label="Details"
            className="[&>button]:text-small"
            contentClassName="space-y-1 text-small text-ink-2"
          >
            {[...new Set(details)].map((line) => (
              <p key={line}>{line}</p>
            ))}
          </Disclosure>
        )}
      </div>
    </li>
  );
}

/**
 * Lets "Send the report." count as equal to "Send the report", so that a description which merely
 * repeats the title is not shown under it. One final stop is removed; capitals still make a
 * difference.
 */
const withoutStop = (text: string) => text.trim().replace(/\.$/, '');

const Chip = ({ children }: { children: ReactNode }) => (
  <Pill className="border border-line-2 bg-transparent">{children}</Pill>
);
