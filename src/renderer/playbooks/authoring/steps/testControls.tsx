/*
 * Provides the controls for testing a step: a button with an optional picker of sample inputs, and
 * a panel that asks how to treat a step with side effects. They run nothing themselves but report
 * the choice through callbacks. It is up to the parent whether pressing the button leads to the
 * panel.
 */
import { Beaker, FlaskConical } from 'lucide-react';
import { useId, type ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Flag } from '#renderer/ui/Flag.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import type { JobStepTrack, StepTestOptions } from '../stepTrack.ts';

interface TestButtonProps {
  testing: boolean;
  /**
   * Doubles as switch and explanation: a text disables the button and replaces its title.
   */
  disabledReason: string | undefined;
  primaryTitle: string;
  sampleInputs: JobStepTrack['sampleInputs'];
  /**
   * Called without options by the button, and with a single sample by the picker.
   */
  onTest: (options?: StepTestOptions) => void;
}

export function TestButton({ testing, disabledReason, primaryTitle, sampleInputs, onTest }: TestButtonProps) {
  const disabled = testing || Boolean(disabledReason);
  const hasInputs = sampleInputs.length > 0;
  // Passes on just the chosen sample, so the other declared ones are not part of this test. If two
  // share a name, the first one is taken.
  const testWith = (name: string) =>
    onTest({ sampleInputs: { [name]: sampleInputs.find((input) => input.name === name)?.sampleValue } });
  return (
    <div className="flex">
      <Button
        size="sm"
        disabled={disabled}
        title={disabledReason ?? primaryTitle}
        className={hasInputs ? 'rounded-r-none border-r-0' : undefined}
        onClick={() => onTest()}
      >
        <Beaker />
        {testing ? 'Testing…' : 'Test'}
      </Button>
      {hasInputs && (
        <span title={disabledReason ?? 'Test with a declared sample input'}>
          <Select
            size="sm"
            aria-label="Test with a declared sample input"
            placeholder="with input…"
            className="rounded-l-none"
            disabled={disabled}
            options={sampleInputs.map(({ name }) => ({ value: name, label: name }))}
            value={null}
            onValueChange={testWith}
          />
        </span>
      )}
    </div>
  );
}

interface ConfirmWritePanelProps {
  onRunForReal: () => void;
  onMock: () => void;
  /**
   * Without it the panel has no button for skipping.
   */
  onAcknowledgeSkip?: () => void;
  onCancel: () => void;
  /**
   * Locks all the answers of the panel, `onCancel` included.
   */
  disabled: boolean;
  /** What would be called, and with what. */
  children: ReactNode;
}

/**
 * Kept outside the component so that the ref has a stable identity. React would detach and attach
 * an inline function on each render, and the page would scroll every time. It is called with null
 * on unmount, hence the `?.`; `nearest` moves nothing when the panel is already in view.
 */
const bringIntoView = (element: HTMLElement | null) => {
  element?.scrollIntoView({ block: 'nearest' });
};

/** Takes no focus: a key that is still held from "Test" must not answer it. */
export function ConfirmWritePanel({
  onRunForReal,
  onMock,
  onAcknowledgeSkip,
  onCancel,
  disabled,
  children,
}: ConfirmWritePanelProps) {
  // Several panels can be open in one list, so each needs its own id for `aria-labelledby`.
  const headingId = useId();
  return (
    <div
      ref={bringIntoView}
      role="group"
      aria-labelledby={headingId}
      className="grid grid-cols-1 gap-2 rounded-3 border border-line bg-well p-3.5"
    >
      <h3 id={headingId} className="flex items-center gap-2 font-semibold">
        <FlaskConical />
        This step has side effects
      </h3>
      <p role="status" className="text-ui text-ink-2">
        Running for real will hit the live integration. Mock skips dispatch and uses the planner's preview.
        Skip records that you accept the risk without testing.
      </p>
      {children}
      <div className="relative mt-1 flex flex-wrap gap-2">
        <Flag
          text="Question"
          className="absolute top-0.75 right-full mr-1.5 hidden w-30 pl-4 @lg:inline-flex"
        />
        <Button size="sm" variant="go" disabled={disabled} onClick={onRunForReal}>
          Run for real
        </Button>
        <Button size="sm" disabled={disabled} onClick={onMock}>
          Mock this step
        </Button>
        {onAcknowledgeSkip && (
          <Button
            size="sm"
            disabled={disabled}
            title="Mark this step as accepted without dispatching the tool. The footer will warn but not block."
            onClick={onAcknowledgeSkip}
          >
            Skip test — I accept the risk
          </Button>
        )}
        <Button size="sm" variant="quiet" disabled={disabled} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
