/*
 * Leads the user through two steps: choosing a base document with its requirements, then picking
 * which of the found checks apply. One useTailorWizard call in Steps holds the state, and both
 * step components receive all of it as props, so moving between them loses no input. Starting the
 * analysis moves to the second step, which follows the request through waiting, failure or an
 * empty result, and the list of checks. Confirming that list creates the tailored copy.
 */
import { Check, Scissors, Upload } from 'lucide-react';
import { countOf } from '#shared/countOf.ts';
import type { AnalysedCheck } from '#shared/schemas/tailoring.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { ROWS, Step } from '#renderer/ui/Step.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { WizardWindow } from '../wizards/WizardWindow.tsx';
import { useTailorWizard, type TailorWizardState } from './useTailorWizard.ts';

/**
 * The order matters: a step's number is its index here plus one, and Steps compares against those
 * numbers.
 */
const STEP_LABELS = ['Requirements', 'Checks'];

/**
 * Words and tone for how far the base document already meets a check. CheckChoice uses them only
 * for checks that are not autoCheckable.
 */
const COVERAGE = {
  passing: ['Covered', 'done'],
  partial: ['Partly covered', 'needs'],
  failing: ['Missing', 'failed'],
} as const;

/**
 * The wizard's state sits in Steps, below the window, so this component needs nothing but the way
 * to close.
 */
export const TailorWizard = ({ onClose }: { onClose: () => void }) => (
  <WizardWindow title="Tailor a document" tag="[TailorWizard]" onClose={onClose}>
    <Steps />
    <Button variant="quiet" size="sm" className="mt-2 self-center" onClick={onClose}>
      Cancel
    </Button>
  </WizardWindow>
);

function Steps() {
  // Both steps are fed from this one call. If each step called the hook itself, the text entered
  // in the first would be gone in the second.
  const wizard = useTailorWizard();
  return (
    <>
      <div className="mb-4 flex items-center gap-2">
        <Scissors className="text-accent-ink" />
        <span className="font-medium">Tailor a document</span>
        <StepRail step={wizard.step} />
      </div>
      {wizard.step === 1 ? <SourcesStep {...wizard} /> : <ChecksStep {...wizard} />}
    </>
  );
}

/**
 * Index and step number differ by one, hence the two comparisons. On step 2, the first entry has 1
 * < 2, so it shows a tick and a coloured line after it. The second has index 1 < 2, so its circle
 * is filled, but 2 < 2 fails and it keeps its number.
 */
const StepRail = ({ step }: { step: number }) => (
  <ol className="ml-auto flex gap-2 text-small">
    {STEP_LABELS.map((label, at) => (
      <li
        key={label}
        aria-current={at + 1 === step ? 'step' : undefined}
        className={cn('flex items-center gap-1.5', at + 1 === step ? 'font-semibold' : 'text-ink-2')}
      >
        <span
          className={cn(
            'grid size-5 place-items-center rounded-full border',
            at < step ? 'border-accent bg-accent text-accent-on' : 'border-line-2',
          )}
        >
          {at + 1 < step ? <Check className="size-3!" /> : at + 1}
        </span>
        {label}
        {at + 1 < STEP_LABELS.length && (
          <i className={cn('h-px w-6', at + 1 < step ? 'bg-accent-ink' : 'bg-line-2')} />
        )}
      </li>
    ))}
  </ol>
);

/**
 * The props not named here stay together in wizard, mostly handlers and flags used once.
 */
function SourcesStep({
  bases,
  base,
  requirements,
  sourceLabel,
  loadRequirements,
  ...wizard
}: TailorWizardState) {
  // Analyze needs the document itself, not just its id. An id that is absent from the list, for
  // instance while the list is loading, leaves base undefined and the button off. Requirements
  // made of spaces alone count as empty.
  return (
    <Step
      eyebrow={wizard.sourceTitle ?? undefined}
      title="What should it answer?"
      text="Tavrin checks one of your documents against the requirements and proposes changes to a copy. The original stays as it is."
      actions={
        <Button variant="accent" disabled={!base || requirements.trim() === ''} onClick={wizard.analyse}>
          Analyze
        </Button>
      }
    >
      <Field
        label="Base document"
        hint={wizard.isTextOnly && 'Text only: the layout of the PDF is not kept.'}
      >
        <div className="flex min-w-0 gap-2">
          <Select
            options={bases.map(({ id, name }) => ({ value: id, label: name }))}
            value={base?.id ?? null}
            onValueChange={wizard.setBaseId}
            disabled={bases.length === 0}
            placeholder={bases.length === 0 ? 'No documents yet' : 'Choose a past proposal or a template…'}
            className="w-0 flex-1"
          />
          <Button pending={wizard.isImporting} onClick={wizard.importBase}>
            <Upload />
            Import a file…
          </Button>
        </div>
      </Field>
      <Field label="Requirements" hint={sourceLabel && `Loaded from ${sourceLabel}`}>
        <TextArea
          rows={7}
          className="max-h-64"
          value={requirements}
          placeholder="Paste a solicitation, a specification or a customer's brief"
          onChange={({ target }) => wizard.setRequirements(target.value)}
        />
      </Field>
      <Button
        size="sm"
        className="-mt-2 justify-self-start"
        pending={loadRequirements.isPending}
        onClick={() => loadRequirements.mutate()}
      >
        <Upload />
        Load from a file…
      </Button>
    </Step>
  );
}

/**
 * The order of the three views matters, because the list of checks is empty both before an answer
 * and after a failed one.
 */
function ChecksStep({ analysis, excludedIds, setExcludedIds, ...wizard }: TailorWizardState) {
  // There is no data while the request runs or after it fails, so checks falls back to an empty
  // list and the code below needs no further null tests.
  const { checks = [], detectedKind, incomplete } = analysis.data ?? {};
  // Tested first, or a running analysis would be reported as having found nothing. Back only
  // changes the step; it does not cancel the request.
  if (analysis.isPending) {
    return (
      <Step
        key="reading"
        title="Reading the requirements"
        actions={<Button onClick={wizard.back}>Back</Button>}
      >
        <p role="status" className="flex items-center gap-2 text-ui">
          <Spinner />
          Checking “{wizard.base?.name}” against each of them. A long text takes a few minutes.
        </p>
      </Step>
    );
  }
  // Covers a failed request and an answer without checks; only the title and the error text
  // differ. Trying again sends the same document and text, since the hook still holds them.
  if (checks.length === 0) {
    return (
      <Step
        key="nothing"
        title={analysis.isError ? "That didn't work" : 'No requirements found'}
        text="Nothing was created, and what you entered is still there."
        error={analysis.error?.message}
        onBack={wizard.back}
        actions={
          <Button variant="accent" onClick={wizard.analyse}>
            Try again
          </Button>
        }
      />
    );
  }
  // What is kept is the list of ids switched off, so every check starts switched on. Comparing
  // lengths is enough to tell that nothing is left: the list is emptied when an analysis starts
  // and each id enters it once. With 5 checks and 5 excluded ids, no copy can be created.
  return (
    <Step
      eyebrow={detectedKind}
      title={`${countOf(checks.length, 'requirement')} found`}
      text="Switch off any that do not apply to you."
      error={
        incomplete
          ? 'These checks may not cover all of the text. Compare them with it, or analyze it in parts.'
          : null
      }
      onBack={wizard.back}
      actions={
        <Button
          variant="accent"
          pending={wizard.isCreating}
          disabled={excludedIds.length === checks.length}
          onClick={wizard.create}
        >
          Create tailored copy
        </Button>
      }
    >
      <ul className={ROWS}>
        {checks.map((check) => (
          <CheckChoice
            key={check.id}
            check={check}
            isOn={!excludedIds.includes(check.id)}
            onChange={(isOn) =>
              setExcludedIds((ids) => (isOn ? ids.filter((id) => id !== check.id) : [...ids, check.id]))
            }
          />
        ))}
      </ul>
    </Step>
  );
}

/**
 * Holds no state: isOn is worked out by the parent from the excluded ids, and a change goes back
 * there.
 */
function CheckChoice({
  check,
  isOn,
  onChange,
}: {
  check: AnalysedCheck;
  isOn: boolean;
  onChange: (isOn: boolean) => void;
}) {
  // autoCheckable wins over coverage, so such a check reads "Format" even when its coverage is
  // 'failing'. firstStatus in the hook gives it the same precedence.
  const [words, tone] = check.autoCheckable ? (['Format', 'neutral'] as const) : COVERAGE[check.coverage];
  const label = (
    <>
      <span className="mr-1 font-medium">{check.label}</span> {check.text}
      {!check.blocking && <span className="text-ink-2"> (optional)</span>}
    </>
  );
  return (
    <li className="flex items-start justify-between gap-3 py-2.5">
      <Checkbox label={label} checked={isOn} onCheckedChange={onChange} />
      <Pill tone={tone}>{words}</Pill>
    </li>
  );
}
