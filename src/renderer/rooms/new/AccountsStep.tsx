import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { Step } from '#renderer/ui/Step.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { SetupReadinessList } from '../setup/SetupReadinessList.tsx';
import { removeUnsupportedRequirement } from './planEdits.ts';
import type { StepProps } from './useSetupDraft.ts';

interface AccountsStepProps extends StepProps {
  material: string;
  onMaterialChange: (material: string) => void;
}

/** What the plan needs from outside. The room starts once nothing that it requires is missing. */
export function AccountsStep({ form, copy, onBack, material, onMaterialChange }: AccountsStepProps) {
  const { operationalPlan: plan, setupId, setupRevision, capabilityNotes } = copy;
  const { workspaceId } = form.revision;
  const takesMaterial = plan.responsibilities.some(({ sourceRequirements }) =>
    sourceRequirements.some(({ kind }) => kind === 'room_material'),
  );
  const pasted = takesMaterial ? material.trim() : '';
  const providedMaterial = pasted !== '';
  const { data: readiness } = api.programs.roomSetupReadiness.useQuery({
    ...form.revision,
    providedMaterial,
  });
  const { data: connections = [] } = api.connections.list.useQuery();
  const items = readiness?.items ?? [];
  const unused = connections.filter(
    ({ id, status }) =>
      status === 'connected' && !items.some((item) => item.candidates.some((one) => one.id === id)),
  );
  const gaps = capabilityNotes.gaps.filter(
    (gap) => !items.some((item) => item.integrationId === gap.integrationId),
  );
  const setupReady = readiness?.ready === true;
  return (
    <Step
      title="Connect and start"
      text={
        setupReady
          ? `${copy.proposal.name} has everything that it needs to start.`
          : 'The room starts once it has what its responsibilities need.'
      }
      error={form.error}
      onBack={onBack}
      actions={
        <Button
          variant="accent"
          disabled={!setupReady}
          pending={form.isCreating}
          onClick={() => form.activate(pasted)}
        >
          {form.isCreating ? 'Setting up the room…' : 'Start room'}
        </Button>
      }
    >
      <div className="text-ui has-[ul:empty]:hidden">
        <SetupReadinessList
          {...{ workspaceId, setupId, setupRevision, providedMaterial }}
          actionsOf={({ key, status }) =>
            status === 'unsupported' &&
            key.startsWith('unsupported') && (
              <Button size="sm" onClick={() => form.savePlan(removeUnsupportedRequirement(plan, key))}>
                Go on without it
              </Button>
            )
          }
        />
      </div>
      {takesMaterial && (
        <Field label="Material to work from" hint="Paste notes, a list or a message. The room keeps it.">
          <TextArea
            rows={4}
            maxLength={100_000}
            value={material}
            onChange={({ target }) => onMaterialChange(target.value)}
          />
        </Field>
      )}
      {unused.length > 0 && (
        <Field label="Let the room use another connection">
          <Select
            value={null}
            options={unused.map(({ id, name }) => ({ value: id, label: name }))}
            onValueChange={form.addConnector}
          />
        </Field>
      )}
      <div className="grid gap-1 text-ui text-ink-2 empty:hidden">
        {capabilityNotes.workFrom.length > 0 && (
          <p>Can already work from: {capabilityNotes.workFrom.join(', ')}</p>
        )}
        {gaps.length > 0 && <p>Could also use, once connected: {gaps.map(({ name }) => name).join(', ')}</p>}
      </div>
    </Step>
  );
}
