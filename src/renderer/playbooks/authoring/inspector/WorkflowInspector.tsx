/*
 * Shows one plan step in a side panel with three tabs: its settings, its latest test and the facts
 * behind it. The panel keeps no state of its own: the open tab belongs to the canvas state, edits
 * to the draft store and test results to the track. The test tab joins plan and track by step key
 * and sends a retry back through the track. The details tab only turns the step's detail into
 * labelled rows, leaving out optional sections that have nothing to show.
 */
import { MessageSquare, RotateCw, Spline, X } from 'lucide-react';
import { useId, type ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import type { WorkflowCanvasState } from '../canvas/useWorkflowCanvasState.ts';
import { errorsOfStep } from '../steps/fixes.tsx';
import { StepEvidencePanel } from '../steps/StepEvidencePanel.tsx';
import { stepNumber } from '../steps/stepWords.ts';
import { inputRows, WorkflowValueRows } from '../steps/values.tsx';
import type { JobStepTrack } from '../stepTrack.ts';
import type { SetupDraftStore } from './setupDrafts.ts';
import { WorkflowNodeSetup } from './WorkflowNodeSetup.tsx';

/**
 * Each value needs a TabPanel with the same value below. The const assertion keeps the values as
 * literal types, where a plain array would widen them to string.
 */
const TABS = [
  { value: 'setup', label: 'Setup' },
  { value: 'test', label: 'Test' },
  { value: 'details', label: 'Details' },
] as const;

interface InspectorProps {
  step: PlanStepView;
  /**
   * Must contain the very object passed as step. The number in the heading comes from indexOf,
   * which compares by identity and gives -1 for an equal copy.
   */
  steps: PlanStepView[];
  track: JobStepTrack;
  state: WorkflowCanvasState;
  store: SetupDraftStore;
  onClose: () => void;
  onAsk: () => void;
  onPlan: () => void;
  /**
   * Undefined hides the button. The key itself is not optional, so a caller has to say outright
   * that connections cannot be edited.
   */
  onEditConnections: (() => void) | undefined;
}

/** In a narrow pane it lies over the canvas. */
export function WorkflowInspector({
  step,
  steps,
  track,
  state,
  store,
  onClose,
  onAsk,
  onPlan,
  onEditConnections,
}: InspectorProps) {
  // min-h-0 lets the panel shrink below the height of its content, so that it scrolls by itself
  // while the title and tabs stay in place. The negative offset draws the focus outline inside the
  // edge, where the overflow does not clip it.
  const panel = 'min-h-0 flex-1 overflow-auto -outline-offset-2';
  return (
    <section
      aria-label="Step inspector"
      className="absolute inset-y-0 right-0 z-10 flex w-72 max-w-full shrink-0 flex-col border-l border-line bg-sheet shadow-2 @xl:static @xl:shadow-none"
    >
      <div className="flex items-center pt-2 pr-2 pl-4">
        <span className="kind flex-1">Step {stepNumber(steps.indexOf(step))}</span>
        <IconButton icon={MessageSquare} label="Ask about this step" onClick={onAsk} />
        {onEditConnections && (
          <IconButton icon={Spline} label="Edit connections" onClick={onEditConnections} />
        )}
        <IconButton icon={X} label="Close step inspector" onClick={onClose} />
      </div>
      <h2 title={step.label} className="mb-1 line-clamp-2 shrink-0 px-4 text-title wrap-anywhere">
        {step.label}
      </h2>
      <Tabs
        label="Views of the step"
        tabs={TABS}
        value={state.inspectorTab}
        onValueChange={state.setInspectorTab}
        className="flex min-h-0 flex-1 flex-col *:first:px-4"
      >
        <TabPanel value="setup" className={panel}>
          <WorkflowNodeSetup step={step} store={store} />
        </TabPanel>
        <TabPanel value="test" className={panel}>
          <WorkflowNodeTest
            step={step}
            track={track}
            testing={track.testingInFlight.has(step.key)}
            onRetry={(key) => track.onTestStep(key, 'real')}
            onPlan={onPlan}
          />
        </TabPanel>
        <TabPanel value="details" className={panel}>
          <WorkflowNodeDetails step={step} steps={steps} />
        </TabPanel>
      </Tabs>
    </section>
  );
}

function WorkflowInspectorSection({
  title,
  description,
  children,
}: {
  title: string;
  description?: string;
  children: ReactNode;
}) {
  // Several sections can stand on one tab, and each needs an id of its own for aria-labelledby to
  // find the right heading.
  const id = useId();
  return (
    <section aria-labelledby={id} className="grid grid-cols-1 gap-1.5 border-b border-line p-4 text-ui">
      <h3 id={id} className="font-semibold">
        {title}
      </h3>
      {description && <p className="text-small text-ink-3">{description}</p>}
      {children}
    </section>
  );
}

interface TestProps extends Pick<InspectorProps, 'step' | 'track' | 'onPlan'> {
  /**
   * Taken from the track's set of tests in flight, apart from the state recorded in the row.
   * Either of the two is enough to disable the retry button, but only this one changes its wording
   * to "Testing…".
   */
  testing: boolean;
  onRetry: (stepKey: string) => void;
}

/**
 * Evidence depends on the track having a row for the step, while the guidance comes from the plan
 * and appears without one. The retry button asks for three things together: a row, a step of
 * origin "validated" and a track that is testable. A step never tested thus gets the explanation
 * but no retry.
 */
function WorkflowNodeTest({ step, track, onRetry, testing, onPlan }: TestProps) {
  // The track's stepId and the plan's key are the same identifier under two names. No match means
  // the step has no recorded test, which the first section then says.
  const row = track.steps.find(({ stepId }) => stepId === step.key);
  const errors = errorsOfStep(row, track.compilationErrors);
  // Each criterion serves as its own React key, so repeats have to go. A Set keeps the order of
  // first appearance, turning a, b, a into a, b, and one built from undefined is simply empty.
  const completionGuidance = [...new Set(step.detail?.completionGuidance)];
  return (
    <>
      <WorkflowInspectorSection title="Latest test">
        {row ? (
          <StepEvidencePanel step={row} />
        ) : (
          <p className="text-ink-2">
            This step has not been tested. “Test it safely” tries every step, and sends and changes nothing.
          </p>
        )}
      </WorkflowInspectorSection>
      {completionGuidance.length > 0 && (
        <WorkflowInspectorSection
          title="What a good result is"
          description="A test shows that the step works. Whether its result is good, you can tell best."
        >
          <ul className="grid list-disc gap-1 pl-4 wrap-anywhere">
            {completionGuidance.map((criterion) => (
              <li key={criterion}>{criterion}</li>
            ))}
          </ul>
        </WorkflowInspectorSection>
      )}
      <div className="grid grid-cols-1 justify-items-start gap-2.5 p-4">
        {errors.length > 0 && (
          <div className="grid w-full gap-1 rounded-2 bg-needs-tint p-2.5 text-ui wrap-anywhere text-needs-ink">
            <h3 className="font-semibold">Needs attention</h3>
            {errors.map(({ errorId, message }) => (
              <p key={errorId}>{message}</p>
            ))}
          </div>
        )}
        {row && step.origin === 'validated' && track.isTestable && (
          <Button size="sm" disabled={testing || row.state === 'testing'} onClick={() => onRetry(step.key)}>
            <RotateCw />
            {testing ? 'Testing…' : 'Test again safely'}
          </Button>
        )}
        <button
          type="button"
          onClick={onPlan}
          className="min-h-6 text-left text-small font-medium text-accent-ink underline underline-offset-2"
        >
          Open step in Plan for repair and alternatives
        </button>
      </div>
    </>
  );
}

/**
 * Safety and technical details are shown for every step; the other sections need content. Approval
 * has two wordings, and a missing flag reads the same as false. An onEmpty of "skip_downstream"
 * becomes "skip downstream", and the first criterion, at index 0, is labelled "Check 1". Absent
 * values are passed on as undefined, which leaves their treatment to WorkflowValueRows.
 */
function WorkflowNodeDetails({ step, steps }: Pick<InspectorProps, 'step' | 'steps'>) {
  // The default lets a step without detail through, so the reads below need no check of their own.
  // It applies to undefined, not to null.
  const { key, origin, detail = {} } = step;
  const { rationale, successCriteria = [] } = detail;
  // Built ahead of the markup because the section depends on how many rows there are, and its
  // title should not stand over an empty list.
  const inputs = inputRows(detail, steps);
  return (
    <>
      {rationale && (
        <WorkflowInspectorSection title="Why this step">
          <p className="whitespace-pre-wrap wrap-anywhere">{rationale}</p>
        </WorkflowInspectorSection>
      )}
      <WorkflowInspectorSection title="Safety & behavior">
        <WorkflowValueRows
          rows={[
            {
              label: 'Approval',
              value: detail.approvalRequired
                ? 'Human approval required before proceeding'
                : 'Follows the task’s approval policy',
            },
            { label: 'Guards step', value: detail.approvalTarget },
            { label: 'Risk', value: detail.riskLevel },
            { label: 'If empty', value: detail.onEmpty?.replaceAll('_', ' ') },
          ]}
        />
      </WorkflowInspectorSection>
      {successCriteria.length > 0 && (
        <WorkflowInspectorSection title="Check patterns">
          <WorkflowValueRows
            rows={successCriteria.map((value, place) => ({ label: `Check ${place + 1}`, value }))}
          />
        </WorkflowInspectorSection>
      )}
      {inputs.length > 0 && (
        <WorkflowInspectorSection title="Inputs">
          <WorkflowValueRows rows={inputs} />
        </WorkflowInspectorSection>
      )}
      <Disclosure label="Technical details" indent={false} className="p-4" contentClassName="mt-2">
        <WorkflowValueRows
          rows={[
            { label: 'Step key', value: key },
            { label: 'Origin', value: origin === 'validated' ? 'Materialized authoring step' : origin },
            { label: 'Operation', value: detail.operationType },
            { label: 'Step type', value: detail.stepType },
            { label: 'Action', value: detail.actionType },
            { label: 'Connection ID', value: detail.connectionId },
          ]}
        />
      </Disclosure>
    </>
  );
}
