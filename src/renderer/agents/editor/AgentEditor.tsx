/*
 * Edits a stored agent or makes a new one. What is kept is only the fields that the owner changed,
 * and the form on screen is the stored agent with these edits laid over it. The groups of fields
 * read that form and report through change, which adds to the edits. A save sends them, refreshes
 * the cached agent and then lets go of what was sent, so typing may go on meanwhile.
 */
import { useMutation } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { toast } from 'sonner';
import { modelDisplayName, offeredModels } from '#renderer/chat/composer/modelChoices.ts';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { AvatarPicker } from '#renderer/shell/identity/AvatarPicker.tsx';
import { fromHere, type LeadOn } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useUnsentEdits } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { DEFAULT_MAX_COST_USD } from '#shared/runLimits.ts';
import { CREDITS_PER_DOLLAR } from '#shared/schemas/credits.ts';
import { SkillGroups, ToolChoices } from './abilities.tsx';
import {
  changesToSave,
  differingFrom,
  formOf,
  NEW_AGENT,
  valuesToSave,
  type Agent,
  type AgentEdits,
  type AgentForm,
  type FormProps,
} from './agentForm.ts';
import { LinkedItems } from './LinkedItems.tsx';

interface AgentEditorProps {
  /** None for a new one, which starts from `prefill`. */
  agent?: Agent;
  prefill?: AgentForm;
  /** Tells the owner of the new agent. */
  onCreatedReady?: (agentId: string, leadOn: LeadOn) => void;
}

export function AgentEditor({ agent, prefill = NEW_AGENT, onCreatedReady }: AgentEditorProps) {
  const workspaceId = useActiveProjectId();
  const { client, agents } = api.useUtils();
  const stored = agent ? formOf(agent) : prefill;
  // Edits are kept apart by agent. One that is not created yet has no id and goes by new.
  const [kept, setEdits] = useUnsentEdits<AgentForm>(`agent:${agent?.id ?? 'new'}`);
  const save = useMutation({
    onMutate: fromHere,
    // Form and edits are handed over as they stood at the click. Typing during the save changes
    // neither, and onSuccess can compare against exactly what was sent.
    async mutationFn({ form, sent }: { form: AgentForm; sent: AgentEdits }) {
      // An update carries what changesToSave makes of the edits, so a field changed elsewhere in
      // the meantime is not overwritten. A new agent needs all its values.
      const saved = await (agent
        ? client.agents.update.mutate({ id: agent.id, ...changesToSave(form, sent) })
        : client.agents.create.mutate({ workspaceId, ...valuesToSave(form) }));
      // The cache gets the saved agent before the edits are let go; the other way round the old
      // values would flash up in the form. The wait for the refetch keeps the save pending until
      // the queries in use are fresh.
      agents.getById.setData({ workspaceId, id: saved.id }, saved);
      await agents.invalidate();
      return saved.id;
    },
    // The third argument is what fromHere returned when the save began; React Query passes the
    // result of onMutate along.
    onSuccess(id, { sent }, leadOn) {
      // Example: Bills was sent as the role and the field now says Bills and taxes. The two
      // differ, so the role stays an edit, while fields that still equal what was sent drop out.
      if (agent) {
        toast.success('Agent saved');
        // What was typed since is not saved yet.
        setEdits((now) => differingFrom(sent, now));
      } else {
        // Emptied before the callback, which may leave this page, so that the next new agent does
        // not start with these values.
        setEdits({});
        onCreatedReady?.(id, leadOn);
      }
    },
    onError: ({ message }) => toast.error(message || 'Failed to save agent'),
  });
  // What is not edited follows the stored agent, which may have come to say the same. Not during a save: it changes then.
  const edits = save.isPending ? kept : differingFrom(stored, kept);
  const form = { ...stored, ...edits };
  // Builds on the filtered edits and not on the kept ones, so a field that has come to match the
  // stored agent is dropped for good with the next change.
  const change = (changes: AgentEdits) => setEdits({ ...edits, ...changes });

  const parts = { form, change };
  return (
    <>
      <Identity {...parts} />
      <Behaviour {...parts} />
      <ToolChoices {...parts} />
      <SkillGroups agent={agent} />
      <LinkedItems {...parts} />
      {(Object.keys(edits).length > 0 || !agent) && (
        <div className="sticky bottom-0 mt-4 flex items-center gap-2 rounded-3 bg-raised px-4 py-2.5 text-ui shadow-2">
          <span className="mr-auto text-ink-2">{agent ? 'Unsaved changes' : 'Not saved yet'}</span>
          {agent && (
            <Button variant="quiet" onClick={() => setEdits({})}>
              Discard changes
            </Button>
          )}
          <Button
            variant="accent"
            pending={save.isPending || (!agent && save.isSuccess)}
            onClick={() => save.mutate({ form, sent: edits })}
          >
            {agent ? 'Save agent' : 'Create agent'}
          </Button>
        </div>
      )}
    </>
  );
}

const Group = ({ title, actions, children }: { title: string; actions?: ReactNode; children: ReactNode }) => (
  <PageGroup title={title} actions={actions}>
    <Sheet className="grid grid-cols-2 items-start gap-4 p-4">{children}</Sheet>
  </PageGroup>
);

/**
 * Binds one text field to the form. The cost limit is among them and is held as typed, so a
 * half-written number such as 2. is not rewritten under the cursor.
 */
const textOf = (
  { form, change }: FormProps,
  field: 'name' | 'role' | 'description' | 'writingStyle' | 'maxCostPerRun',
) => ({
  value: form[field],
  onChange: (event: { target: { value: string } }) => change({ [field]: event.target.value }),
});

function Identity(props: FormProps) {
  // The switch knows two states: any status other than active shows as off, and switching writes
  // active or inactive.
  const { form, change } = props;
  return (
    <Group
      title="Identity"
      actions={
        <Switch
          label="Active"
          checked={form.status === 'active'}
          onCheckedChange={(on) => change({ status: on ? 'active' : 'inactive' })}
        />
      }
    >
      <div className="flex items-end gap-3 [&>button]:mb-0.5">
        <AvatarPicker avatar={form.avatar} name={form.name} onSelect={(avatar) => change({ avatar })} />
        <Field label="Name" className="flex-1">
          <Input {...textOf(props, 'name')} />
        </Field>
      </div>
      <Field label="Role">
        <Input {...textOf(props, 'role')} placeholder="e.g. Bookkeeping" />
      </Field>
      <Field label="Description" className="col-span-2">
        <TextArea {...textOf(props, 'description')} />
      </Field>
    </Group>
  );
}

/**
 * Each row names a field of the form, its label and its options, where the key is what gets stored
 * and the text what is shown. The const assertion keeps the field names literal, so that
 * form[field] is typed.
 */
const CHOICES = [
  ['agentType', 'Kind of work', { standard: 'Standard', research: 'Research' }],
  ['riskTolerance', 'Risk tolerance', { low: 'Low', medium: 'Medium', high: 'High' }],
  ['planApproval', 'Plan approval', { auto: 'Automatic', require_approval: 'Ask me first' }],
  ['outputLength', 'Length of answers', { concise: 'Concise', standard: 'Standard', detailed: 'Detailed' }],
  ['citationPolicy', 'Cite sources', { always: 'Always', when_available: 'When available', never: 'Never' }],
] as const;

const KIND_HINT = 'Research covers a field broadly, but for workflows with steps of their own.';

/**
 * These fields are lists in the form and lines in the text area. Cleared text is turned into an
 * empty list, since splitting it would give a list of one empty entry. A line break just typed
 * stays as an empty last entry, or the cursor could never reach a new line.
 */
const LISTS = [
  ['memory', 'Standing instructions', 'What it always keeps in mind, one to a line.'],
  ['restrictions', 'Restrictions', 'Its limits, one to a line, such as “Never pay an invoice”.'],
] as const;

/**
 * Stands in the select for no model of its own. The form itself holds null, so this value is
 * translated on the way in and on the way out.
 */
const DEFAULT_MODEL = '__default__';

/**
 * The cost limit is typed in credits while the shared default is in dollars, so its placeholder is
 * converted.
 */
function Behaviour(props: FormProps) {
  const { form, change } = props;
  const { keyStatus, isManaged } = useModelAccess();
  // The agent's own model is put ahead of the offered ones, and the set removes its second
  // mention: with b chosen and a, b offered, the list reads b, a. Without it the select would have
  // no option for its value.
  const offered = offeredModels(keyStatus, isManaged).map(({ id }) => id);
  // A model whose key is gone is still the agent's choice.
  const models = [...new Set(form.preferredModel ? [form.preferredModel, ...offered] : offered)];
  return (
    <Group title="How it works">
      <Field label="Model">
        <Select
          options={[
            { value: DEFAULT_MODEL, label: 'Default model' },
            ...models.map((id) => ({ value: id, label: modelDisplayName(id) })),
          ]}
          value={form.preferredModel || DEFAULT_MODEL}
          onValueChange={(id) => change({ preferredModel: id === DEFAULT_MODEL ? null : id })}
        />
      </Field>
      {CHOICES.map(([field, label, options]) => (
        <Field key={field} label={label} hint={field === 'agentType' ? KIND_HINT : undefined}>
          <Select
            options={optionsOf<string>(options)}
            value={form[field]}
            onValueChange={(value) => change({ [field]: value })}
          />
        </Field>
      ))}
      <Field label="Writing style">
        <Input {...textOf(props, 'writingStyle')} placeholder="e.g. Plain, warm and short" />
      </Field>
      <Field label="Cost limit of one run" hint="In credits of 10 US cents.">
        <Input
          {...textOf(props, 'maxCostPerRun')}
          inputMode="decimal"
          placeholder={String(DEFAULT_MAX_COST_USD * CREDITS_PER_DOLLAR)}
        />
      </Field>
      {LISTS.map(([field, label, hint]) => (
        <Field key={field} label={label} hint={hint}>
          <TextArea
            value={form[field].join('\n')}
            onChange={({ target: { value } }) => change({ [field]: value ? value.split('\n') : [] })}
          />
        </Field>
      ))}
    </Group>
  );
}
