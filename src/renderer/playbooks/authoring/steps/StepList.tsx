/*
 * Renders the steps of a plan as an ordered list, each with its controls for testing, repair,
 * removal and confirmation. A plan step is joined by its key to a record in `track.steps`, and the
 * parts that need such a record stay away until there is one. User actions go out through the
 * callbacks of `track`; local state holds which dialog is open and the input of a test that awaits
 * its answer. Testing a step that writes takes two passes: `test` requests the question, and the
 * panel that appears once `needsConfirmFor` has the key gives the answer.
 */
import { Ellipsis, ListChecks, MessageSquare, Shuffle, Trash2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { isEmptyValue } from '#shared/isEmptyValue.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import type { JobStepTrack, StepListProps, StepTestOptions } from '../stepTrack.ts';
import { AlternativesDialog } from './AlternativesDialog.tsx';
import { InlineFixButton, StepErrorsBlock } from './fixes.tsx';
import { StepEvidencePanel, useConnectionList } from './StepEvidencePanel.tsx';
import {
  isStepCompiledOrBeyond,
  knownStatus,
  staleReasonLabel,
  STATUS_LOOK,
  stepNumber,
  workflowStepStatusLabel,
} from './stepWords.ts';
import { ConfirmWritePanel, TestButton } from './testControls.tsx';
import { inputRows, wholeValue, WorkflowValueRows } from './values.tsx';

export function StepList({ planSteps, track, onAskAboutStep }: StepListProps) {
  // Holds the step itself rather than its key, so that the dialog keeps its label even if the step
  // leaves `planSteps` meanwhile.
  const [doomed, setDoomed] = useState<PlanStepView>();
  const [chosenKey, setChosenKey] = useState<string>();
  // A pending id from the track wins over the choice made in this list. With neither, or with a
  // key that the plan no longer has, `find` gives undefined and no dialog is rendered.
  const rethought = planSteps.find(({ key }) => key === (track.pendingAlternativesStepId ?? chosenKey));
  // The hooks must stay above this return, or their number would change once the first steps
  // arrive.
  if (planSteps.length === 0) {
    return (
      <EmptyState
        icon={ListChecks}
        title="No steps yet"
        text="The steps appear here once the planner has drafted them."
      />
    );
  }
  return (
    <>
      <ol aria-label="Steps" className="@container divide-y divide-line">
        {planSteps.map((step, index) => (
          <StepRow
            key={step.key}
            {...{ step, index, planSteps, track, onAskAboutStep }}
            onAlternatives={() => setChosenKey(step.key)}
            onRemove={() => setDoomed(step)}
          />
        ))}
      </ol>
      {rethought && (
        <AlternativesDialog
          key={rethought.key}
          step={rethought}
          track={track}
          onClose={() => {
            // Both sources of `rethought` have to be cleared: whichever remained would keep the
            // dialog open.
            setChosenKey(undefined);
            track.onClearPendingAlternatives();
          }}
        />
      )}
      {doomed && (
        <ConfirmDialog
          open
          onOpenChange={() => setDoomed(undefined)}
          title={`Remove “${doomed.label}”?`}
          description="Steps that use its result will need another test."
          confirmLabel="Remove step"
          variant="danger"
          onConfirm={() => {
            track.onRemoveStep(doomed.key);
            setDoomed(undefined);
          }}
        />
      )}
    </>
  );
}

/**
 * Gives the first reason that applies, from the whole draft down to the single step, or undefined
 * when the step may be tested. The text serves both to disable the button and to explain why in
 * its tooltip.
 */
function whyNotTestable(row: AuthoringStepStateRecord, track: JobStepTrack): string | undefined {
  if (track.sessionPromoted) return 'This workflow is saved. Open it to run it.';
  if (!track.isTestable) return 'This draft can no longer be tested.';
  if (row.state === 'blocked_on_upstream') return 'An earlier step needs attention first.';
  // Blocking errors alone do not hold a step back. A `validated` row with one error stays
  // testable, as its state settles the matter, while a `proposed` row with one error is held back,
  // and so is a `failed` one.
  const isHeldBack = row.blockingErrorIds.length > 0 && !isStepCompiledOrBeyond(row);
  return isHeldBack ? 'Fix the problems of this step first.' : undefined;
}

/**
 * True when at least one wire starts at a step whose record is neither `validated` nor `repaired`.
 * A source without a record in `steps` does not count, and a row without a snapshot or wires gives
 * false.
 */
const needsUpstreamData = (row: AuthoringStepStateRecord, { steps }: JobStepTrack) =>
  (row.physicalStepSnapshot?.inputSources ?? []).some(({ fromStepId }) =>
    steps.some(({ stepId, state }) => stepId === fromStepId && state !== 'validated' && state !== 'repaired'),
  );

/** A test that is given no input takes these. */
const declaredSamples = ({ sampleInputs }: JobStepTrack) =>
  Object.fromEntries(sampleInputs.map(({ name, sampleValue }) => [name, sampleValue]));

interface StepRowProps extends StepListProps {
  step: PlanStepView;
  index: number;
  onAlternatives: () => void;
  onRemove: () => void;
}

function StepRow({ step, index, planSteps, track, onAskAboutStep, onAlternatives, onRemove }: StepRowProps) {
  const { key, label, detail } = step;
  // Undefined as long as the step has no record. The row then shows the plan's instructions or
  // rationale and offers no test.
  const row = track.steps.find(({ stepId }) => stepId === key);
  // Either sign is enough: the track's own set of running tests, or the state in the record.
  const testing = track.testingInFlight.has(key) || row?.state === 'testing';
  const disabledReason = row && whyNotTestable(row, track);
  // Bound to the `failed` state, so that an entry still present in `latestFailures` is not shown
  // once the step has moved on.
  const failure =
    row?.state === 'failed' ? track.latestFailures.find(({ stepId }) => stepId === key) : undefined;
  const repairEventId = failure?.repairEventId;
  // `knownStatus` maps an unfamiliar status to `planned`; without it the lookup could be undefined
  // and the destructuring would throw.
  const { icon: StatusIcon, tone, motion } = STATUS_LOOK[knownStatus(step.status)];
  /** The input that was chosen before the question came up. */
  const [held, setHeld] = useState<StepTestOptions>();

  const element = useRef<HTMLLIElement>(null);
  const { pendingFocusedStepId, onClearPendingFocusedStepId } = track;
  useEffect(() => {
    // The effect runs in each row, but just the row with the requested key takes the focus and
    // clears the request. Without the clearing, a second request for the same step would leave the
    // value unchanged and the effect would not run again.
    if (pendingFocusedStepId !== key) return;
    element.current?.focus();
    onClearPendingFocusedStepId();
  }, [pendingFocusedStepId, key, onClearPendingFocusedStepId]);

  // A plain test of a step that still waits for upstream results is handed to `onTestGraphPrefix`.
  // Choosing a sample input skips that check, since the sample then supplies the data.
  function test(options?: StepTestOptions) {
    if (!options?.sampleInputs && row && needsUpstreamData(row, track)) return track.onTestGraphPrefix(key);
    // Set on each direct test, also to undefined, so that a plain test does not inherit the sample
    // chosen for an earlier question.
    setHeld(options);
    // A step that writes starts no test here; `answer` does so after the user has chosen.
    if (detail?.writes) track.onRequestConfirm(key);
    else track.onTestStep(key, 'real', options);
  }

  // Focus goes back to the list item because the pressed button disappears with the panel.
  // `preventScroll` keeps the list where it is.
  function closeQuestion() {
    track.onCancelConfirm(key);
    setHeld(undefined);
    element.current?.focus({ preventScroll: true });
  }

  // The question goes with its answer, so that one answer starts one test.
  function answer(mode: 'real' | 'mock', options?: StepTestOptions) {
    // Clearing `held` first loses nothing: the caller has already spread it into `options`.
    closeQuestion();
    track.onTestStep(key, mode, options);
  }

  return (
    <li
      ref={element}
      tabIndex={-1}
      aria-label={label}
      className="grid grid-cols-1 px-4 py-3 -outline-offset-2 @lg:grid-cols-[6rem_minmax(0,1fr)]"
    >
      <span className="kind pt-1.75">Step {stepNumber(index)}</span>
      <div className="grid grid-cols-1 gap-1.5">
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <h2 className="min-w-0 font-semibold wrap-anywhere">{label}</h2>
          <Pill tone={tone} title={staleReasonLabel(row?.staleReason)}>
            <StatusIcon className={motion} />
            {workflowStepStatusLabel(step)}
          </Pill>
          <div className="ml-auto flex items-center gap-1.5">
            {track.isTestable && (
              <Menu align="end" trigger={<IconButton icon={Ellipsis} label={`Actions for ${label}`} />}>
                <MenuItem icon={MessageSquare} onSelect={() => onAskAboutStep(step)}>
                  Ask about this step
                </MenuItem>
                {row && (
                  <>
                    <MenuItem icon={Shuffle} disabled={testing} onSelect={onAlternatives}>
                      Try a different approach
                    </MenuItem>
                    <MenuItem icon={Trash2} destructive disabled={testing} onSelect={onRemove}>
                      Remove step
                    </MenuItem>
                  </>
                )}
              </Menu>
            )}
            {row && track.isTestable && <InlineFixButton step={row} track={track} />}
            {row && (
              <TestButton
                testing={testing}
                disabledReason={disabledReason}
                primaryTitle={
                  detail?.writes
                    ? 'Nothing is sent or changed unless you choose “Run for real”'
                    : 'Test this step'
                }
                sampleInputs={track.sampleInputs}
                onTest={test}
              />
            )}
          </div>
        </div>
        {!row && <p className="text-ui text-ink-2">{detail?.instructions ?? detail?.rationale}</p>}
        {row && (row.lastTestStatus || row.staleReason) && <StepEvidencePanel step={row} />}
        {failure && (
          <div className="flex flex-wrap items-center gap-2 text-ui">
            <p className="min-w-0 text-failed-ink wrap-anywhere">{failure.message}</p>
            {repairEventId && track.isTestable && (
              <>
                <Button size="sm" disabled={testing} onClick={() => track.onAcceptRepair(key, repairEventId)}>
                  Accept repair
                </Button>
                <Button
                  variant="quiet"
                  size="sm"
                  disabled={testing}
                  onClick={() => track.onDeclineRepair(key, repairEventId)}
                >
                  Decline
                </Button>
              </>
            )}
          </div>
        )}
        {row && <StepErrorsBlock step={row} track={track} />}
        {row?.physicalStepSnapshot && track.needsConfirmFor.has(key) && (
          <ConfirmWritePanel
            disabled={testing || Boolean(disabledReason)}
            onRunForReal={() => answer('real', { ...held, confirmWrite: true })}
            onMock={() => answer('mock')}
            onAcknowledgeSkip={() => track.onAcknowledgeSkip(key)}
            onCancel={closeQuestion}
          >
            <RealCall
              physical={row.physicalStepSnapshot}
              planSteps={planSteps}
              sampleInputs={held?.sampleInputs ?? declaredSamples(track)}
            />
          </ConfirmWritePanel>
        )}
        {row?.physicalStepSnapshot && (
          <StepMoreDetailsToggle physical={row.physicalStepSnapshot} planSteps={planSteps} />
        )}
      </div>
    </li>
  );
}

interface PhysicalProps {
  physical: PhysicalStep;
  planSteps: PlanStepView[];
}

/**
 * Previews the call that a real run would make. The caller passes the held sample or, failing
 * that, the declared ones. `wholeValue` is used so that nothing the user agrees to is cut short.
 */
function RealCall({
  physical,
  planSteps,
  sampleInputs,
}: PhysicalProps & Pick<StepTestOptions, 'sampleInputs'>) {
  // Defaults are evaluated from left to right, so `toolName` is already set when the connection id
  // is derived from it. That happens just when the snapshot has no id of its own.
  const { toolName = '', connectionId = connectionIdOfTool(toolName) } = physical;
  // Undefined while there is no list or no match; the row then names the tool without a
  // connection.
  const connection = useConnectionList()?.find(({ id }) => id === connectionId);
  // As in the test itself, a sample that has a value takes the place of a fixed input or a wire.
  const samples = Object.fromEntries(
    Object.entries(sampleInputs ?? {}).filter(([, value]) => !isEmptyValue(value)),
  );
  // Samples are spread last and win: fixed `{ q: 'a', n: 1 }` with sample `{ q: 'b' }` gives `{ q:
  // 'b', n: 1 }`.
  const staticInputs = { ...physical.staticInputs, ...samples };
  // `inputRows` drops a fixed input when a wire has the same target field. A wire left in here
  // would therefore hide the sample that replaces it.
  const inputSources = physical.inputSources?.filter(({ toField }) => !Object.hasOwn(samples, toField));
  return (
    <WorkflowValueRows
      rows={[
        {
          label: 'Calls once',
          value: `${bareToolName(toolName)}${connection ? ` in ${connection.name}` : ''}`,
        },
        ...inputRows({ staticInputs, inputSources }, planSteps, wholeValue),
      ]}
    />
  );
}

/**
 * Shows the snapshot as it is configured, without samples. Rows whose value is missing are left
 * out by `WorkflowValueRows`, so the optional fields need no checks here.
 */
function StepMoreDetailsToggle({ physical, planSteps }: PhysicalProps) {
  return (
    <Disclosure label={(open) => (open ? 'Hide details' : 'More details')}>
      <WorkflowValueRows
        rows={[
          { label: 'Goal', value: physical.goal },
          { label: 'Instructions', value: physical.instructions },
          { label: 'Tool', value: physical.toolName && bareToolName(physical.toolName) },
          ...inputRows(physical, planSteps, wholeValue),
          { label: 'Hands on', value: physical.outputKey },
          { label: 'Risk', value: physical.riskLevel },
        ]}
      />
    </Disclosure>
  );
}
