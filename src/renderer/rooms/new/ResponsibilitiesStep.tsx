/*
 * Lets the owner edit the jobs in the drafted plan: what each one is, who does it and when. All
 * edits go through `editPlan` with a function from `planEdits`, which turns the current plan into
 * the next, so the components here hold no plan of their own. Operational jobs can be edited,
 * while stewardship jobs are shown as a read-only health check. Continue needs a plan that passes
 * the shared schema, and saves it first if it was changed.
 */
import { X } from 'lucide-react';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { ROWS, Step } from '#renderer/ui/Step.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import {
  MAX_PLAN_RESPONSIBILITIES,
  programRoomOperationalPlanSchema,
  type ProgramRoomOperationalPlan as Plan,
  type ProgramRoomResponsibility as Responsibility,
  type ProgramRoomTeamMember as Member,
} from '#shared/rooms/index.ts';
import * as edits from './planEdits.ts';
import type { SetupDraft, StepProps } from './useSetupDraft.ts';

/**
 * Select value for an interval cadence that has no schedule. The option exists only while the job
 * has such a cadence.
 */
const AS_DRAFTED = 'as-drafted';

/** The room's standing jobs. Going on stores the plan, since accounts are chosen for a stored revision. */
export function ResponsibilitiesStep({ form, copy, onBack, onNext }: StepProps) {
  const { operationalPlan: plan } = copy;
  // `groupBy` leaves out a kind that no job has, hence the empty defaults.
  const { operational = [], stewardship = [] } = Object.groupBy(plan.responsibilities, ({ kind }) => kind);
  // Checks the whole plan, so a problem outside the jobs also disables Continue. An unchanged plan
  // moves on directly; a changed one is handed to `savePlan` together with `onNext`.
  const operationalPlanValid = programRoomOperationalPlanSchema.safeParse(plan).success;
  // The limit counts both kinds of job, while `isOnly` counts operational ones alone. With one
  // operational job and one health check, the operational job cannot be removed. Below the limit,
  // each team member gets an input for adding a job.
  return (
    <Step
      title="Who does what, and when"
      text="Each responsibility runs once when the room starts, and from then on as you set it here."
      error={form.error}
      onBack={onBack}
      actions={
        <Button
          variant="accent"
          disabled={!operationalPlanValid}
          pending={form.isSaving}
          onClick={() => (form.planDirty ? form.savePlan(plan, onNext) : onNext())}
        >
          Continue
        </Button>
      }
    >
      <ul className={ROWS}>
        {operational.map((job) => (
          <Job
            key={job.key}
            job={job}
            plan={plan}
            editPlan={form.editPlan}
            isOnly={operational.length === 1}
          />
        ))}
        {stewardship.map((job) => (
          <HealthCheck key={job.key} job={job} plan={plan} />
        ))}
      </ul>
      {plan.responsibilities.length < MAX_PLAN_RESPONSIBILITIES ? (
        plan.team.map((member) => <NewJob key={member.key} member={member} editPlan={form.editPlan} />)
      ) : (
        <p className="text-ui text-ink-2">A room has at most {MAX_PLAN_RESPONSIBILITIES} responsibilities.</p>
      )}
    </Step>
  );
}

interface JobProps extends Pick<SetupDraft, 'editPlan'> {
  job: Responsibility;
  plan: Plan;
  /** New jobs are made after an existing one, so the last one stays. */
  isOnly: boolean;
}

function Job({ job, plan, editPlan, isOnly }: JobProps) {
  const { key, cadence } = job;
  // Passes a function instead of a finished plan, so the patch is applied to the plan as it is at
  // that moment and not to the one this render saw. The job is found by its key.
  const update = (patch: Partial<Responsibility>) =>
    editPlan((current) => edits.updateResponsibility(current, key, patch));
  // Text of spaces alone counts as empty, though it is stored as typed. A filled field gives
  // `error: false`, which shows no message.
  const field = (name: 'title' | 'purpose' | 'firstTask', label: string) => ({
    label,
    error: job[name].trim() === '' && 'Fill this in to continue.',
  });
  // A drafted cadence has words and no schedule yet: the picker must not name another time for it.
  const value = cadence.mode === 'interval' && !cadence.schedule ? AS_DRAFTED : edits.cadenceValue(cadence);
  // The job's own value comes first and the standard cadences are spread over it. A standard value
  // thus keeps its standard label, and another one gets an extra option. For example, an
  // unscheduled interval described as "Every weekday morning" appears under those words, or as "As
  // drafted" if the description is empty.
  const cadences = { [value]: cadence.description || 'As drafted', ...edits.CADENCES };
  // A set, because a source and a capability may share a label: sources "Web" and "Calendar" with
  // the capability "Web" give "Uses Web, Calendar". With no labels the hint is left out.
  const uses = new Set([...job.sourceRequirements, ...job.requiredCapabilities].map(({ label }) => label));
  return (
    <li className="grid grid-cols-1 gap-3 py-4">
      <div className="flex items-start gap-2">
        <Field {...field('title', 'Responsibility')} className="flex-1">
          <Input
            maxLength={100}
            value={job.title}
            onChange={({ target }) => update({ title: target.value })}
          />
        </Field>
        {!isOnly && (
          <IconButton
            icon={X}
            size="md"
            className="mt-5.5"
            label={`Remove ${job.title}`}
            onClick={() => editPlan((current) => edits.removeResponsibility(current, key))}
          />
        )}
      </div>
      <Field {...field('purpose', 'What to do')} hint={uses.size > 0 && `Uses ${[...uses].join(', ')}`}>
        <TextArea
          rows={2}
          maxLength={600}
          value={job.purpose}
          onChange={({ target }) => update({ purpose: target.value })}
        />
      </Field>
      <Field {...field('firstTask', 'First task')}>
        <TextArea
          rows={1}
          maxLength={600}
          value={job.firstTask}
          onChange={({ target }) => update({ firstTask: target.value })}
        />
      </Field>
      <div className="grid grid-cols-2 gap-3">
        <Field label="Who" className="grid-cols-1">
          <Select
            value={job.accountableAgentKey}
            options={plan.team.map((member) => ({ value: member.key, label: member.name }))}
            onValueChange={(accountableAgentKey) => update({ accountableAgentKey })}
          />
        </Field>
        <Field label="When" className="grid-cols-1">
          <Select
            value={value}
            options={optionsOf(cadences)}
            onValueChange={(chosen) => editPlan((current) => edits.updateCadence(current, key, chosen))}
          />
        </Field>
      </div>
    </li>
  );
}

/**
 * Takes no `editPlan`, so nothing in it can change the plan; the mandate is a disabled field.
 */
function HealthCheck({ job, plan }: Pick<JobProps, 'job' | 'plan'>) {
  // The fallback covers a job whose accountable key matches no one in the team.
  const name = plan.team.find(({ key }) => key === job.accountableAgentKey)?.name ?? 'The room lead';
  return (
    <li className="grid gap-1 py-4 text-ui">
      <p className="flex items-center gap-2 font-semibold">
        Room health check <Pill>automatic</Pill>
      </p>
      <p className="text-ink-2">{name} watches for blocked work and proposes improvements.</p>
      <Disclosure label="Advanced settings" contentClassName="grid gap-2 pt-1">
        <Field label="Internal mandate">
          <TextArea rows={2} disabled value={job.purpose} />
        </Field>
        <p>
          <b className="block font-medium">Proof of success</b>
          <span className="text-ink-2">{job.successEvidence.join(' · ')}</span>
        </p>
      </Disclosure>
    </li>
  );
}

function NewJob({ member, editPlan }: { member: Member } & Pick<SetupDraft, 'editPlan'>) {
  // Stored per member key, so text begun for one teammate does not show up in another's box.
  const [text, setText] = useUnsentText(`new room:job:${member.key}`);
  return (
    <form
      className="flex items-end gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page. Pressing
        // Enter also lands here, except with blank text, when the disabled button blocks it.
        event.preventDefault();
        // The text goes in untrimmed; only the check for blank text trims. The function keeps the
        // text of this render, so clearing the box afterwards does not affect the new job.
        editPlan((plan) => edits.addResponsibility(plan, member.key, text));
        setText('');
      }}
    >
      <Field label={`Something else for ${member.name}`} className="flex-1">
        <Input maxLength={600} value={text} onChange={({ target }) => setText(target.value)} />
      </Field>
      <Button type="submit" disabled={text.trim() === ''}>
        Add
      </Button>
    </form>
  );
}
