/*
 * Shows the drafted room for review: its texts, which belong to the proposal, and its team, which
 * belongs to the operational plan. Text fields write single-field patches through `editProposal`,
 * and team changes go through `editPlan` with functions from `planEdits`. The two halves are tied
 * by the goal. Once the goal differs from the one the plan was made for, the owner must have the
 * plan revised before going on.
 */
import { Plus, X } from 'lucide-react';
import { useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { ROWS, Step } from '#renderer/ui/Step.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import {
  CHARTER_GOAL_MAX,
  CHARTER_GUARDRAILS_MAX,
  MAX_EXISTING_COLLEAGUES,
  MAX_NEW_COLLEAGUES,
  roomHandleSchema,
  type ProgramRoomTeamMember,
} from '#shared/rooms/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import * as edits from './planEdits.ts';
import type { SetupDraft, StepProps } from './useSetupDraft.ts';

/**
 * The one part of a change event that is used here, so a handler fits both inputs and text areas.
 */
type Typed = { target: { value: string } };
/**
 * The proposal fields edited as plain text. The name serves both to read the value and as the key
 * of the patch.
 */
type TextField =
  | 'name'
  | 'roomHandle'
  | 'description'
  | 'goalText'
  | 'guardrailsText'
  | 'criteriaGuideline'
  | 'firstWorkflowIntent';

/**
 * Spaces around the name do not count: " A " has one character and fails, "Al" passes.
 */
const isNamed = (name: string) => name.trim().length >= 2;
/**
 * Must hold for each teammate before Continue is enabled, for those already existing as well as
 * new ones.
 */
const isComplete = ({ name, role, goal }: ProgramRoomTeamMember) =>
  isNamed(name) && role.trim() !== '' && goal.trim() !== '';

/** What the room is called, what it is for, and who works in it. */
export function RoomStep({ form, copy, onBack, onNext }: StepProps) {
  const [, setQuery] = useSearchParams();
  const { proposal: draft, operationalPlan: plan, packSuggestion } = copy;
  // Gives the props that tie an input to one proposal field. The text is stored as typed, and
  // trimming happens only where it is checked or sent.
  const bind = (field: TextField, maxLength: number) => ({
    maxLength,
    value: draft[field],
    onChange: ({ target }: Typed) => form.editProposal({ [field]: target.value }),
  });
  // Errors are handled on the hook, but the improved text is taken over by a callback given to
  // `mutate`. That callback does not run if this step is left before the answer, and the
  // guardrails then stay as they were. The field is read-only meanwhile, so the answer cannot
  // overwrite newer typing.
  const improve = api.programs.improveDraftGuardrails.useMutation({ onError: toastError });
  const goal = draft.goalText.trim();
  // Both sides are trimmed, so a trailing space does not ask for a new plan. With a plan made for
  // "Track grants", typing "Track grants in Oregon" swaps Continue for the update button, and
  // typing the old goal again brings Continue back without a revision.
  const goalPlanIsCurrent = plan.goalText.trim() === goal;
  // Only the first problem is shown. A valid handle gives undefined, which clears the field's
  // error and lets Continue through.
  const handleProblem = roomHandleSchema.safeParse(draft.roomHandle).error?.issues[0]?.message;
  // The length check is needed because `every` is true for an empty team. Guardrails and the
  // fields under "More details" are not checked here.
  const canContinueRoom =
    isNamed(draft.name) &&
    !handleProblem &&
    goalPlanIsCurrent &&
    plan.team.length > 0 &&
    plan.team.every(isComplete);
  // The main button has two forms. While the plan fits the goal it goes on; otherwise it sends the
  // trimmed goal to `reviseGoal`, and is disabled if that goal is empty.
  return (
    <Step
      title="Review your room"
      text={
        copy.source === 'llm'
          ? 'This is a draft. Nothing is created until the last step.'
          : 'No model could draft this room, so it is a plain one made of your own words. Change what you like.'
      }
      error={form.error}
      onBack={onBack}
      actions={
        goalPlanIsCurrent ? (
          <Button variant="accent" disabled={!canContinueRoom} onClick={onNext}>
            Continue
          </Button>
        ) : (
          <Button
            variant="accent"
            disabled={!goal}
            pending={form.isRevising}
            onClick={() => form.reviseGoal(goal)}
          >
            {form.isRevising ? 'Updating the plan…' : 'Update plan for this goal'}
          </Button>
        )
      }
    >
      {packSuggestion && (
        <div className="flex items-center gap-3 rounded-2 bg-well p-3 text-ui">
          <p className="min-w-0 flex-1">
            <b className="block font-semibold">There is a ready-made room for this: {packSuggestion.name}</b>
            <span className="text-ink-2">{packSuggestion.tagline}</span>
          </p>
          <Button
            size="sm"
            onClick={() => {
              // Changing the address alone would not leave this step, since the steps stay as long
              // as there is a draft. Going back from here returns to the description, where the
              // ready-made rooms are listed.
              onBack();
              setQuery({ pack: packSuggestion.packId }, { replace: true });
            }}
          >
            Use it instead
          </Button>
        </div>
      )}
      <div className="grid grid-cols-2 items-start gap-3">
        <Field label="Room name" error={!isNamed(draft.name) && 'Give it at least 2 characters.'}>
          <Input {...bind('name', 60)} />
        </Field>
        <Field label="Room handle" error={handleProblem}>
          <Input {...bind('roomHandle', 25)} />
        </Field>
      </div>
      <Field
        label="Goal"
        hint={!goalPlanIsCurrent && 'A new goal drafts the team and its responsibilities again.'}
      >
        <TextArea rows={2} {...bind('goalText', CHARTER_GOAL_MAX)} />
      </Field>
      <Field label="Guardrails" hint="What the room must never do, or must ask you about first.">
        <TextArea rows={2} readOnly={improve.isPending} {...bind('guardrailsText', CHARTER_GUARDRAILS_MAX)} />
      </Field>
      {draft.guardrailsText.trim() !== '' && (
        <Button
          size="sm"
          className="-mt-2 justify-self-start"
          pending={improve.isPending}
          onClick={() =>
            improve.mutate(
              {
                workspaceId: form.revision.workspaceId,
                programName: draft.name,
                goalText: goal,
                draft: draft.guardrailsText,
              },
              { onSuccess: ({ improved }) => form.editProposal({ guardrailsText: improved }) },
            )
          }
        >
          Improve guardrails
        </Button>
      )}
      <Disclosure label="More details" contentClassName="grid gap-3 pt-1">
        <Field label="Description">
          <Input {...bind('description', 200)} />
        </Field>
        <Field label="Criteria rules">
          <TextArea rows={2} {...bind('criteriaGuideline', 4000)} />
        </Field>
        <Field label="First workflow">
          <TextArea rows={2} {...bind('firstWorkflowIntent', 600)} />
        </Field>
      </Disclosure>
      <Team form={form} copy={copy} />
    </Step>
  );
}

function Team({ form, copy: { operationalPlan: plan, proposal } }: Pick<StepProps, 'form' | 'copy'>) {
  // Empty until the list has loaded, so the select for existing agents is missing at first.
  const { data: agents = [] } = api.agents.list.useQuery({ workspaceId: form.revision.workspaceId });
  const taken = edits.existingAgentIdsOf(plan);
  // Offers active agents that are neither system agents nor in the plan already. Of five agents,
  // with one inactive, one a system agent and one on the team, two are left.
  const others = agents.filter(
    ({ id, status }) => status === 'active' && !isSystemAgentId(id) && !taken.includes(id),
  );
  // New and existing teammates have separate limits, so reaching one does not block the other. The
  // select keeps the value null because it works as an add button: it returns to its placeholder
  // after each choice.
  return (
    <section className="grid grid-cols-1 gap-3">
      <h2 className="text-title">Team</h2>
      {plan.team.length === 0 ? (
        <p className="text-ui text-ink-2">A room needs at least one teammate.</p>
      ) : (
        <ul className={ROWS}>
          {plan.team.map((member) => (
            <Member key={member.key} member={member} editPlan={form.editPlan} />
          ))}
        </ul>
      )}
      <div className="flex gap-2">
        <Button
          size="sm"
          disabled={edits.newColleaguesOf(plan).length >= MAX_NEW_COLLEAGUES}
          onClick={() => form.editPlan((current) => edits.addNewTeammate(current, proposal.goalText))}
        >
          <Plus />
          New teammate
        </Button>
        {others.length > 0 && (
          <Select
            size="sm"
            aria-label="Add one of your agents"
            placeholder="Add one of your agents"
            className="max-w-56"
            disabled={taken.length >= MAX_EXISTING_COLLEAGUES}
            value={null}
            options={others.map(({ id, name }) => ({ value: id, label: name }))}
            onValueChange={(chosen) => {
              // The select hands back an id, while the edit needs the agent itself. An id that is
              // no longer offered changes nothing.
              const agent = others.find(({ id }) => id === chosen);
              if (agent) form.editPlan((current) => edits.addExistingTeammate(current, agent));
            }}
          />
        )}
      </div>
    </section>
  );
}

/**
 * An existing agent's name and role are only displayed; a new teammate's can be edited. The aim
 * can be changed for both, as it belongs to this room.
 */
function Member({ member, editPlan }: { member: ProgramRoomTeamMember } & Pick<SetupDraft, 'editPlan'>) {
  const { key, kind, name, role, goal, isLead } = member;
  // The counterpart of `bind` in `RoomStep`, but for the plan: it reads from this member and
  // writes through `editPlan`.
  const bind = (field: 'name' | 'role' | 'goal', maxLength: number) => ({
    maxLength,
    value: member[field],
    // The member is found by key in the current plan, so renaming does not break the link, and the
    // row keeps its identity in the list while its name is being typed.
    onChange: ({ target: { value } }: Typed) =>
      editPlan((plan) => edits.updateTeamMember(plan, key, { [field]: value })),
  });
  // Remove is offered for the lead too, and for the last member; an empty team then keeps Continue
  // disabled.
  return (
    <li className="grid grid-cols-1 gap-2 py-3 text-ui">
      <div className="flex items-center gap-2">
        <p className="mr-auto min-w-0 truncate">
          <b className="font-semibold">{name}</b>{' '}
          <span className="text-ink-2">· {kind === 'new' ? 'new' : role}</span>
        </p>
        {isLead ? (
          <Pill>Lead</Pill>
        ) : (
          <Button size="sm" variant="quiet" onClick={() => editPlan((plan) => edits.chooseLead(plan, key))}>
            Make lead
          </Button>
        )}
        <IconButton
          icon={X}
          label={`Remove ${name}`}
          onClick={() => editPlan((plan) => edits.removeTeamMember(plan, key))}
        />
      </div>
      {kind === 'new' && (
        <div className="grid grid-cols-2 items-start gap-3">
          <Field label="Name" error={!isNamed(name) && 'Give it at least 2 characters.'}>
            <Input {...bind('name', 40)} />
          </Field>
          <Field label="Role" error={!role.trim() && 'Say what this teammate does.'}>
            <Input {...bind('role', 80)} />
          </Field>
        </div>
      )}
      <Field label="Aim in this room" error={!goal.trim() && 'Say what this teammate works towards.'}>
        <TextArea rows={1} {...bind('goal', 400)} />
      </Field>
    </li>
  );
}
