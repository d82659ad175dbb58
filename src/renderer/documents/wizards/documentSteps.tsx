/*
 * Draws the two steps of the document wizard in which the owner decides something: the brief
 * before the outline, and the outline before the writing. Neither step holds state of its own.
 * Values come from the wizard's state, and edits go back as actions through the `dispatch` they
 * are given. Only the approval leaves by a callback, since storing the document is the wizard's
 * work.
 */
import type { DocumentOutline } from '#shared/schemas/artifact.ts';
import type { GeneratedDocumentSpec } from '#shared/schemas/generation.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { RadioGroup } from '#renderer/ui/RadioGroup.tsx';
import { Step } from '#renderer/ui/Step.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { LifecycleProgressBar } from '../page/LifecycleProgressBar.tsx';
import { isBlank, KeyPoints, PlanList, TextField, TitleInput } from './PlanList.tsx';
import { contextPreview, newSection } from './plans.ts';
import type { DocumentWizardAction, DocumentWizardState } from './wizardState.ts';

interface BriefStepProps {
  state: DocumentWizardState;
  /**
   * The wizard passes its own wrapper here, which also saves the extra context in the request.
   * Handing over the bare reducer dispatch would skip that.
   */
  dispatch: (action: DocumentWizardAction) => void;
  onBack: () => void;
}

/**
 * Answers are kept under the text of their question, so two questions with the same wording would
 * share one answer. Repeated options are drawn once: ['Short', 'Long', 'Short'] gives two choices.
 * Nothing has to be filled in, so the button to go on is not disabled by an empty answer.
 */
export function BriefStep({ state, dispatch, onBack }: BriefStepProps) {
  const { writingContext, questions, answers, additionalContext, excludedContextIds } = state;
  // Three kinds of context become one list with a common `name`. Guidelines bring their own,
  // memories are all called "Memory", and files go by their filename. Ids must differ across all
  // three kinds, because they serve as keys and share one set of exclusions.
  const items = [
    ...writingContext.guidelines,
    ...writingContext.memories.map((memory) => ({ ...memory, name: 'Memory' })),
    ...writingContext.contextFiles.map((file) => ({ ...file, name: file.filename })),
  ];
  // What is stored is the exclusions, so an item counts as chosen until it is unticked. With 5
  // items and 2 excluded the legend reads "3 of 5". That sum needs each excluded id to belong to
  // an item in the list.
  return (
    <Step
      title="Before the outline"
      text="Answer what you like. All of it is optional."
      onBack={onBack}
      actions={
        <Button variant="accent" onClick={() => dispatch({ phase: 'start' })}>
          Make the outline
        </Button>
      }
    >
      {questions.map(({ question, options }) => (
        <RadioGroup
          key={question}
          label={question}
          options={[...new Set(options)].map((value) => ({ value, label: value }))}
          value={answers[question] ?? null}
          onValueChange={(answer) => dispatch({ phase: 'set-answer', question, answer })}
        />
      ))}
      <Field label="Anything else the writer should know?">
        <TextArea
          value={additionalContext}
          onChange={({ target }) => dispatch({ phase: 'set-additional-context', value: target.value })}
        />
      </Field>
      {items.length > 0 && (
        <fieldset className="grid gap-2 text-ui">
          <legend className="mb-2 font-medium">
            From your workspace: {items.length - excludedContextIds.size} of {items.length} chosen
          </legend>
          {items.map(({ id, name, content }) => (
            <Checkbox
              key={id}
              checked={!excludedContextIds.has(id)}
              onCheckedChange={() => dispatch({ phase: 'toggle-context-item', id })}
              label={
                <>
                  {name}
                  <span className="block text-small wrap-anywhere text-ink-2">{contextPreview(content)}</span>
                </>
              }
            />
          ))}
          {excludedContextIds.size > 0 && (
            <p className="text-small text-ink-3">
              What you leave out is not used for the outline or the draft, and the writer will not search your
              workspace for more.
            </p>
          )}
        </fieldset>
      )}
    </Step>
  );
}

interface OutlineStepProps extends Pick<BriefStepProps, 'dispatch'> {
  spec: GeneratedDocumentSpec;
  outline: DocumentOutline;
  /**
   * True while the document is being stored. It disables discarding, so the outline cannot be
   * thrown away under a running call.
   */
  isCreating: boolean;
  onApprove: () => void;
}

export function OutlineStep({ spec, outline, dispatch, isCreating, onApprove }: OutlineStepProps) {
  // Gives a `TextField` its value and its handler for one key of the spec. `sources` is ruled out
  // by the type, as it has no text field here; it is carried along unchanged by the spread.
  const field = (key: Exclude<keyof GeneratedDocumentSpec, 'sources'>) => ({
    value: spec[key],
    // The action carries the whole spec. Typing "Warm" into the tone field sends the present spec
    // with only `tone` replaced.
    onChange: (value: string) => dispatch({ phase: 'edit-spec', spec: { ...spec, [key]: value } }),
  });
  // Only the name and the section titles are needed; audience, tone, length, purpose, descriptions
  // and key points may stay empty. A title of spaces blocks the approval too.
  const isIncomplete = [spec.name, ...outline.sections.map(({ title }) => title)].some(isBlank);
  // Section edits replace the whole list in the state, so moves and removals take the same path as
  // typing. Titles and key points stay raw here and are tidied when the wizard stores the approved
  // outline.
  return (
    <Step
      title="Check the outline"
      text="Once you approve it, the sections are written one after the other."
      actions={
        <>
          <Button variant="quiet" disabled={isCreating} onClick={() => dispatch({ phase: 'reset-to-brief' })}>
            Discard this outline
          </Button>
          <Button variant="accent" pending={isCreating} disabled={isIncomplete} onClick={onApprove}>
            Approve and write
          </Button>
        </>
      }
    >
      <LifecycleProgressBar current="outline" />
      <TextField isRequired label="Name" {...field('name')} />
      <div className="grid grid-cols-[2fr_2fr_1fr] gap-3">
        <TextField label="Audience" {...field('audience')} />
        <TextField label="Tone" {...field('tone')} />
        <TextField label="Length" {...field('estimatedLength')} />
      </div>
      <TextField label="Purpose" {...field('purpose')} />
      <PlanList
        heading="Sections"
        noun="section"
        items={outline.sections}
        keyOf={({ id }) => id}
        create={newSection}
        onChange={(sections) => dispatch({ phase: 'edit-outline', outline: { sections } })}
        head={(section, update, name) => (
          <TitleInput
            label={`Title of ${name}`}
            value={section.title}
            onChange={(title) => update({ title })}
          />
        )}
        body={(section, update, name) => (
          <>
            <Input
              aria-label={`Description of ${name}`}
              placeholder="What it covers"
              value={section.description}
              onChange={({ target }) => update({ description: target.value })}
            />
            <KeyPoints
              label={`Key points of ${name}`}
              value={section.keyPoints}
              onChange={(keyPoints) => update({ keyPoints })}
            />
          </>
        )}
      />
    </Step>
  );
}
