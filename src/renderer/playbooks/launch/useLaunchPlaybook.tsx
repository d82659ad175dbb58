/*
 * Runs a playbook through a dialog that asks for its inputs. Calling launch sets the target, which
 * opens the form and enables two queries: the preflight check and the earlier runs, whose values
 * fill the form. A submit starts the run, and success closes the form and offers the way to the
 * run. Setting the target back to undefined is what closes the dialog.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { BOUND_ARTIFACT_INPUT_KEY } from '#shared/runLimits.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import { IssueList, type ValidationReport } from './validationDialogs.tsx';

export interface LaunchedPlaybook {
  id: string;
  name: string;
  inputs?: PlaybookParam[] | null;
}

/**
 * Constants are fixed by the playbook and are not asked for. Missing or null inputs count as an
 * empty list.
 */
const askedInputs = ({ inputs }: LaunchedPlaybook) => inputs?.filter(({ kind }) => kind !== 'constant') ?? [];

/** It asks for something before it runs. */
export const isAppPlaybook = (playbook: LaunchedPlaybook): boolean => askedInputs(playbook).length > 0;

/** It works on a document, and is started from there. */
export const isBoundPlaybook = ({ inputs }: LaunchedPlaybook): boolean =>
  inputs?.some(({ name }) => name === BOUND_ARTIFACT_INPUT_KEY) ?? false;

/** Runs by a schedule stand between those that the owner has started. */
const LOOKED_AT = 20;

/** What the owner typed the last time. A date was meant for that day. */
function lastGiven(
  playbook: LaunchedPlaybook,
  earlier: readonly { inputs: Record<string, unknown> | null; triggerKind: string | null }[],
): Record<string, unknown> {
  // The first manual run in the order of the list is taken, even if it lacks some values; older
  // runs do not fill the gaps.
  const last = earlier.find(({ triggerKind }) => triggerKind === 'manual')?.inputs ?? {};
  // Going by the current inputs drops values whose input has since been removed or made constant.
  const kept = askedInputs(playbook).filter(({ name, type }) => type !== 'date' && !isEmpty(last[name]));
  return Object.fromEntries(kept.map(({ name }) => [name, last[name]]));
}

/** Starts a playbook through the form of its inputs, and opens the run. */
export function useLaunchPlaybook(workspaceId: string) {
  const navigate = useNavigate();
  const { runs } = api.useUtils();
  // The warnings were shown by whoever called launch or are passed on for the form; if there are
  // any, the run is started with force.
  const [target, setTarget] = useState<LaunchedPlaybook & { warnings: string[] }>();
  // The fallback id is only a filler, since both queries stay disabled until there is a target.
  const ofPlaybook = { workspaceId, playbookId: target?.id ?? '' };
  const { data: preflight } = api.runs.preflight.useQuery(ofPlaybook, {
    enabled: Boolean(target),
    staleTime: 0,
  });
  const { data: earlier = [] } = api.runs.list.useQuery(
    { ...ofPlaybook, limit: LOOKED_AT },
    { enabled: Boolean(target), staleTime: 0 },
  );
  const start = api.runs.start.useMutation({
    onMutate: fromHere,
    onSuccess({ runId }, { playbookId }, leadOn) {
      void runs.list.invalidate();
      setTarget(undefined);
      // Opening the run is handed to leadOn as a callback, so this code does not navigate by
      // itself. The toast appears only if leadOn returns true.
      const open = () => void navigate(runNotificationUrl({ id: runId, playbookId }));
      if (leadOn('App run started', open)) toast.success('App run started');
    },
    onError: ({ message }) => void toast.error(`Failed to start run: ${message}`),
  });
  return {
    launch: (playbook: LaunchedPlaybook, { warnings = [] }: { warnings?: string[] } = {}) =>
      setTarget({ ...playbook, warnings }),
    modal: target && (
      <RunFormModal
        playbookName={target.name}
        inputs={askedInputs(target)}
        given={lastGiven(target, earlier)}
        preflight={preflight ?? null}
        isRunning={start.isPending}
        onClose={() => setTarget(undefined)}
        onRun={(inputs) =>
          start.mutate({ ...ofPlaybook, inputs, ...(target.warnings.length > 0 && { force: true }) })
        }
      />
    ),
  };
}

interface RunFormModalProps {
  playbookName: string;
  inputs: PlaybookParam[];
  given: Record<string, unknown>;
  preflight: ValidationReport | null;
  isRunning: boolean;
  onClose: () => void;
  onRun: (values: Record<string, unknown>) => void;
}

/**
 * Zero and false are real answers and do not count as empty, so an unticked required checkbox
 * passes.
 */
const isEmpty = (value: unknown) => value === undefined || value === null || value === '';

function RunFormModal({
  playbookName,
  inputs,
  given,
  preflight,
  isRunning,
  onClose,
  onRun,
}: RunFormModalProps) {
  // Holds only the fields touched in this dialog. Earlier values that arrive late can therefore
  // still fill the others without overwriting what was typed.
  const [typed, setTyped] = useState<Record<string, unknown>>({});
  // The order is typed, earlier, default, blank. Only null and undefined fall through, so a field
  // that the owner has cleared to '' stays clear and does not jump back to an earlier value of 5.
  const values: Record<string, unknown> = Object.fromEntries(
    inputs.map(({ name, type, defaultValue }) => [
      name,
      typed[name] ?? given[name] ?? defaultValue ?? (type === 'boolean' ? false : ''),
    ]),
  );
  // Errors wait for the first submit, so a fresh form does not open full of complaints.
  const [wasTried, setWasTried] = useState(false);
  const isMissing = ({ name, required }: PlaybookParam) => required && isEmpty(values[name]);
  const issues = preflight ? [...preflight.errors, ...preflight.warnings] : [];

  function handleSubmit() {
    setWasTried(true);
    // Only missing inputs stop the submit. The preflight's findings are shown in the form but not
    // consulted here.
    if (inputs.some(isMissing)) return;
    // Empty optional inputs are left out altogether. This has to happen before the conversion
    // below, because Number('') is 0 and would pass for an answer; a typed '12.5' becomes 12.5.
    const filled = inputs.filter(({ name }) => !isEmpty(values[name]));
    onRun(
      Object.fromEntries(
        filled.map(({ name, type }) => [name, type === 'number' ? Number(values[name]) : values[name]]),
      ),
    );
  }

  return (
    <FormDialog
      title={`Run ${playbookName}`}
      submitLabel="Run"
      pending={isRunning}
      onSubmit={handleSubmit}
      onClose={onClose}
    >
      {inputs.map((input) => (
        <InputField
          key={input.name}
          input={input}
          value={values[input.name]}
          error={wasTried && isMissing(input) ? `${input.label} is required` : undefined}
          onChange={(value) => setTyped({ ...typed, [input.name]: value })}
        />
      ))}
      {issues.length > 0 && <IssueList issues={issues} onLeave={onClose} />}
    </FormDialog>
  );
}

interface InputFieldProps {
  input: PlaybookParam;
  value: unknown;
  error: string | undefined;
  onChange: (value: unknown) => void;
}

function InputField({
  input: { type, label, description, options },
  value,
  error,
  onChange,
}: InputFieldProps) {
  if (type === 'boolean')
    return <Checkbox label={label} checked={value === true} onCheckedChange={onChange} />;
  // The controls below work on text, so a list is shown joined: ['a', 'b'] reads "a, b".
  const text = Array.isArray(value) ? value.join(', ') : String(value);
  // Empty options are dropped. A select that has none left is drawn as a text input, so it can
  // still be filled in.
  const choices = options?.filter(Boolean).map((option) => ({ value: option, label: option })) ?? [];
  return (
    <Field label={label} hint={description} error={error}>
      {type === 'select' && choices.length > 0 ? (
        <Select options={choices} value={text || null} onValueChange={onChange} />
      ) : (
        <Input
          // A date may be given in words that stand for the day of the run.
          type={type === 'number' || (type === 'date' && !text.includes('{{')) ? type : 'text'}
          step="any"
          value={text}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}
