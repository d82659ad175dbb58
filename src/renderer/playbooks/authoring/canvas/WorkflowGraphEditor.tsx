/*
 * Shows one dialog for changing the plan's graph, either to edit a connection or to add a step.
 * The form that fits the request keeps its fields and turns them into a command, or into none
 * while something is missing; frame, handed down by the editor, draws the dialog and its buttons
 * around them. A pressed button sends the command through save, with the revision and fingerprint
 * of the graph in the request. After success the draft is refreshed and onSaved is called; after a
 * failure the dialog stays and shows the message.
 */
import { useState, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { forgetUnsentFields, useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import type { WorkflowGraph, WorkflowGraphCommand } from '#shared/schemas/workflowGraph.ts';
import { useRefreshDraft, type OfSession } from '../inspector/setupDrafts.ts';
import { stepNumber } from '../steps/stepWords.ts';
import { wireFrom } from './topology.ts';
import { isWorkStep } from './WorkflowCanvas.tsx';

/** `graph` is as it was when the editor opened: a change made against an older plan is refused. */
export type EditorRequest = { graph: WorkflowGraph } & (
  | { kind: 'connection'; targetId: string; sourceId?: string | undefined; toField?: string | undefined }
  | { kind: 'step'; afterId: string | null }
);

type NewStepType = Extract<WorkflowGraphCommand, { kind: 'add_step' }>['type'];

/**
 * Typed by the kinds that the add_step command allows, so a new kind without words here is a type
 * error.
 */
const STEP_TYPES: Record<NewStepType, string> = {
  search_records: 'Search for something',
  fetch_records: 'Fetch records',
  stage_records: 'Collect records',
  normalize_records: 'Tidy records',
  filter_unseen: 'Keep only what is new',
  rank_records: 'Rank records',
  aggregate: 'Add up or summarise',
  draft_artifact: 'Draft a document',
  write_artifact: 'Save a document',
  read_artifact: 'Read a document',
  edit_artifact: 'Edit a document',
  draft_message: 'Draft a message',
  send_message: 'Send a message',
  emit_records: 'Hand on records',
  create_todo: 'Add a to-do',
  verify: 'Check a result',
};
/**
 * Stands in the list for no step at all and is left out of the command, so it must not equal a
 * step key.
 */
const NO_STEP = ':none';

interface EditorProps {
  request: EditorRequest;
  session: OfSession;
  steps: PlanStepView[];
  onSaved: (message: string) => void;
  onClose: () => void;
}

export function WorkflowGraphEditor({ request, session, steps, onSaved, onClose }: EditorProps) {
  const { client, authoring } = api.useUtils();
  const refreshDraft = useRefreshDraft();
  const [error, setError] = useState<string>();
  const [isSaving, setSaving] = useState(false);
  const { graph } = request;

  async function save(command: WorkflowGraphCommand) {
    // The plan cannot be checked without a fingerprint, so nothing is sent; a second press during
    // a save is ignored as well.
    if (!graph.fingerprint || isSaving) return;
    setError(undefined);
    setSaving(true);
    try {
      const { message } = await client.authoring.editWorkflowGraph.mutate({
        ...session,
        expectedRevision: graph.revision,
        expectedPlanFingerprint: graph.fingerprint,
        command,
      });
      // The goal text is dropped only after success, so a refused step can be tried again without
      // typing it anew.
      if (command.kind === 'add_step') forgetUnsentFields(session.workspaceId, NEW_STEP_FIELD);
      await Promise.all([refreshDraft(), authoring.getStepConfigurationSchema.invalidate()]);
      onSaved(message);
    } catch (failure) {
      setError((failure as Error).message || 'The change was not saved. Your draft has been kept.');
    }
    setSaving(false);
  }

  // Approval gates are no choice, but the number comes from the index among all steps: with a,
  // gate and b, the choice b keeps index 2.
  const form: FormProps = {
    steps,
    choices: steps.flatMap(({ key, label }, index) =>
      isWorkStep(graph, key) ? [{ value: key, label: `${stepNumber(index)} · ${label}` }] : [],
    ),
    frame: (title, description, fields, actions) => (
      <Dialog
        open
        onOpenChange={onClose}
        title={title}
        description={description}
        actions={
          <>
            {actions.map(({ label, command }, place) => (
              <Button
                key={label}
                variant={place === 0 ? 'accent' : 'outline'}
                disabled={!command}
                pending={isSaving}
                onClick={() => command && void save(command)}
              >
                {label}
              </Button>
            ))}
            <Button variant="quiet" onClick={onClose}>
              Cancel
            </Button>
          </>
        }
      >
        <div className="grid grid-cols-1 gap-3">
          {fields}
          {error && (
            <p role="alert" className="text-ui text-failed-ink">
              {error}
            </p>
          )}
        </div>
      </Dialog>
    ),
  };
  return request.kind === 'step' ? (
    <NewStepForm {...form} afterId={request.afterId} />
  ) : (
    <ConnectionForm {...form} request={request} />
  );
}

/** Without a command while the form is not complete. */
interface Action {
  label: string;
  command: WorkflowGraphCommand | undefined;
}

interface FormProps {
  steps: PlanStepView[];
  choices: { value: string; label: string }[];
  frame: (title: string, description: string, fields: ReactNode, actions: Action[]) => ReactNode;
}

function ConnectionForm({
  steps,
  choices,
  frame,
  request,
}: FormProps & { request: Extract<EditorRequest, { kind: 'connection' }> }) {
  const { targetId } = request;
  const target = steps.find(({ key }) => key === targetId);
  // An existing dependency without a wire is order. One with a wire, and a pair that is not
  // connected yet, start as data.
  const kindFrom = (id = '') => (target?.dependsOn.includes(id) && !wireFrom(id, target) ? 'order' : 'data');
  const [sourceId, setSourceId] = useState(request.sourceId);
  const [connection, setConnection] = useState<'data' | 'order'>(kindFrom(sourceId));
  const [toField, setToField] = useState(request.toField);
  // Several wires can feed one input, so body, body and title give two names. With fewer than two,
  // or no bindings, the field is not shown.
  const inputs = [...new Set(request.graph.bindings[targetId]?.map((wire) => wire.toField))];
  const gate = steps.find(({ detail }) => detail?.approvalTarget === targetId);

  // Without a source there is no command, and the button is disabled. toField goes along only with
  // data, even if one was set before the switch to order.
  const actions: Action[] = [
    {
      label: 'Save connection',
      command: sourceId
        ? {
            kind: 'connect',
            sourceId,
            targetId,
            connection,
            ...(connection === 'data' && toField && { toField }),
          }
        : undefined,
    },
  ];
  // Only a dependency that exists can be removed. With no source chosen, the approval is offered
  // in its place: a step with a gate gets Remove approval, one without gets Ask me before this
  // step. A new source gets neither.
  if (sourceId && target?.dependsOn.includes(sourceId)) {
    actions.push({ label: 'Remove connection', command: { kind: 'disconnect', sourceId, targetId } });
  } else if (!sourceId) {
    actions.push(
      gate
        ? { label: 'Remove approval', command: { kind: 'disconnect', sourceId: gate.key, targetId } }
        : { label: 'Ask me before this step', command: { kind: 'add_approval', targetId } },
    );
  }
  return frame(
    'Edit connections',
    `What “${target?.label ?? targetId}” waits for. Changed steps need another test.`,
    <>
      <Field label="Earlier step">
        <Select
          options={choices.filter(({ value }) => value !== targetId)}
          value={sourceId ?? null}
          onValueChange={(id) => {
            // All three change together, worked out from id because sourceId still holds the old
            // step in this render. Otherwise the kind and input of the former source would be
            // saved with the new one.
            setSourceId(id);
            setConnection(kindFrom(id));
            setToField(wireFrom(id, target)?.toField);
          }}
        />
      </Field>
      <Field label="Connection">
        <Select
          options={optionsOf({ data: 'Uses output', order: 'Runs after' })}
          value={connection}
          onValueChange={setConnection}
        />
      </Field>
      {connection === 'data' && inputs.length > 1 && (
        <Field label="Input that it feeds">
          <Select
            options={inputs.map((name) => ({ value: name, label: name }))}
            value={toField ?? null}
            onValueChange={setToField}
          />
        </Field>
      )}
    </>,
    actions,
  );
}

/**
 * The form stores the goal under this name and save forgets it by the same name, so both must use
 * the constant.
 */
const NEW_STEP_FIELD = 'new step';

function NewStepForm({ choices, frame, afterId: selectedKey }: FormProps & { afterId: string | null }) {
  const [type, setType] = useState<NewStepType | null>(null);
  const [title, setTitle] = useState('');
  const [goal, setGoal] = useUnsentText(NEW_STEP_FIELD);
  const [query, setQuery] = useState('');
  // Starts at the selected step if it can be chosen, else at the last choice: with gate selected
  // among a, gate, b and c, that is c. With no choices it is NO_STEP.
  const [afterId, setAfterId] = useState(
    (choices.find(({ value }) => value === selectedKey) ?? choices.at(-1))?.value ?? NO_STEP,
  );
  const searches = type === 'search_records' || type === 'fetch_records';
  // Blank text counts as missing, so a name of spaces yields no command. A query typed before the
  // kind was changed to one that does not search is left out.
  const command: Action['command'] =
    type && title.trim() && goal.trim()
      ? {
          kind: 'add_step',
          type,
          title: title.trim(),
          goal: goal.trim(),
          ...(searches && query.trim() && { query: query.trim() }),
          ...(afterId !== NO_STEP && { afterId }),
        }
      : undefined;
  return frame(
    'Add step',
    'The step joins the draft untested.',
    <>
      <Field label="Kind of step">
        <Select options={optionsOf(STEP_TYPES)} value={type} onValueChange={setType} />
      </Field>
      <Field label="Step name">
        <Input value={title} onChange={({ target }) => setTitle(target.value)} />
      </Field>
      <Field label="Goal / instructions">
        <TextArea value={goal} onChange={({ target }) => setGoal(target.value)} />
      </Field>
      {searches && (
        <Field label="Search query">
          <Input value={query} onChange={({ target }) => setQuery(target.value)} />
        </Field>
      )}
      <Field label="Works on the result of">
        <Select
          options={[{ value: NO_STEP, label: 'No other step' }, ...choices]}
          value={afterId}
          onValueChange={setAfterId}
        />
      </Field>
    </>,
    [{ label: 'Add step', command }],
  );
}
