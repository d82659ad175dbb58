/*
 * Two forms for custom tools: one has a tool generated from a description, the other edits a
 * tool's name, description, schema and code. The reducer's status drives the wizard: 'start' turns
 * the subscription on, its events go straight to `dispatch`, and 'ready' brings the tool and swaps
 * the first form for the second. `ToolForm` keeps nothing of the tool but the schema's text; other
 * changes go up through `onChange` and come back as a prop, so it can edit a stored tool just as
 * well. Its buttons come from the caller, as a function of whether the input is valid.
 */
import { skipToken } from '@tanstack/react-query';
import { useReducer, useState, type ReactNode } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { isRecord } from '#shared/isRecord.ts';
import { generateSampleArgs, INITIAL_WIZARD, wizardReducer, type ProposedTool } from './wizardState.ts';

/**
 * Compared after trimming: five spaces leave the button disabled, while "price" is just long
 * enough.
 */
const MIN_INTENT_LENGTH = 5;

/** From the owner's description of a computation to a tool that he has read. */
export function ToolWizardInner({ onCreated }: { onCreated: (toolId: string) => void }) {
  const workspaceId = useActiveProjectId();
  const [{ status, tool, error }, dispatch] = useReducer(wizardReducer, INITIAL_WIZARD);
  // Kept apart from the reducer, so neither 'reset' nor a failed run touches the description, and
  // the owner can change it and try again.
  const [intent, setIntent] = useUnsentText('tool wish');
  const isGenerating = status === 'generating';
  // `skipToken` keeps the subscription idle unless the status is 'generating', so 'ready', 'error'
  // and 'reset' each end it; the Stop button needs no more than a 'reset'. `intent` is part of the
  // input, and a changed input would subscribe anew, so the field has to stay read-only during a
  // run. The events are dispatched unchanged and must therefore have the shape of a wizard action.
  api.customTools.generate.useSubscription(isGenerating ? { workspaceId, intent } : skipToken, {
    onData: dispatch,
    onError: ({ message }) => dispatch({ type: 'error', message }),
  });
  const create = api.customTools.create.useMutation({
    onSuccess({ id }) {
      // The description is cleared only once the tool is stored. After a failure it stays, as does
      // the tool under review, so the owner can press the button again.
      setIntent('');
      toast.success('Tool created');
      onCreated(id);
    },
    onError: ({ message }) => toast.error('Failed to create tool', { description: message }),
  });

  // The status does not narrow the type of `tool`, which may be null in any of them, hence the
  // second test.
  if (status === 'review' && tool) {
    // Picked by name so that `sampleArgs`, which is only for display, is not sent along.
    const { name, description, inputSchema, code } = tool;
    return (
      <ToolForm tool={tool} onChange={(edited) => dispatch({ type: 'edit-tool', tool: edited })}>
        {(isValid) => (
          <>
            <Button
              variant="accent"
              disabled={!isValid}
              pending={create.isPending}
              onClick={() => create.mutate({ workspaceId, name, description, inputSchema, code })}
            >
              Create tool
            </Button>
            <Button variant="quiet" onClick={() => dispatch({ type: 'reset' })}>
              Describe again
            </Button>
          </>
        )}
      </ToolForm>
    );
  }
  return (
    <div className="grid gap-4">
      <Field
        label="What should the tool work out?"
        hint="You read the tool before it is stored."
        error={error}
      >
        <TextArea
          rows={4}
          value={intent}
          readOnly={isGenerating}
          placeholder="e.g. The price of a sign from its width, height and material"
          onChange={(event) => setIntent(event.target.value)}
        />
      </Field>
      <div className="flex gap-2">
        <Button
          variant="accent"
          disabled={intent.trim().length < MIN_INTENT_LENGTH}
          pending={isGenerating}
          onClick={() => dispatch({ type: 'start' })}
        >
          {isGenerating ? 'Writing the tool…' : 'Write the tool'}
        </Button>
        {isGenerating && (
          <Button variant="quiet" onClick={() => dispatch({ type: 'reset' })}>
            Stop
          </Button>
        )}
      </div>
    </div>
  );
}

interface ToolFormProps {
  tool: ProposedTool;
  onChange: (tool: ProposedTool) => void;
  /** The buttons. */
  children: (isValid: boolean) => ReactNode;
}

/**
 * Gives undefined both for text that does not parse and for JSON that is not a record, such as
 * `3`. Blank text counts as `{}`, so an emptied field is a valid schema.
 */
function parseSchema(text: string): ProposedTool['inputSchema'] | undefined {
  try {
    const schema: unknown = JSON.parse(text.trim() || '{}');
    return isRecord(schema) ? schema : undefined;
  } catch {
    return undefined;
  }
}

export function ToolForm({ tool, onChange, children }: ToolFormProps) {
  // Edited as text, because half-typed JSON has no object that could be stored. The tool is read
  // only when the form mounts, so a caller that turns to another tool must mount the form anew.
  const [schemaText, setSchemaText] = useState(() => JSON.stringify(tool.inputSchema, null, 2));
  const [schemaError, setSchemaError] = useState<string>();
  // `onChange` takes the whole tool with one field replaced, not just the changed part.
  const text = (field: 'name' | 'description' | 'code') => ({
    value: tool[field],
    onChange: (event: { target: { value: string } }) => onChange({ ...tool, [field]: event.target.value }),
  });
  // Runs when the schema field loses focus, so no error appears while the owner is still typing.
  // Invalid text leaves the last good schema in the tool. A valid one also drops `sampleArgs`,
  // which belonged to the former schema, and the form then derives samples from the new one.
  const takeSchema = () => {
    const inputSchema = parseSchema(schemaText);
    setSchemaError(inputSchema ? undefined : 'Invalid JSON');
    if (inputSchema) onChange({ ...tool, inputSchema, sampleArgs: undefined });
  };
  return (
    <div className="grid gap-3">
      <Field label="Name">
        <Input {...text('name')} />
      </Field>
      <Field label="Description" hint="Agents choose the tool by this.">
        <TextArea rows={2} {...text('description')} />
      </Field>
      <Field label="Input schema" error={schemaError}>
        <TextArea
          spellCheck={false}
          className="max-h-40 font-mono text-small"
          value={schemaText}
          onChange={(event) => setSchemaText(event.target.value)}
          onBlur={takeSchema}
        />
      </Field>
      <Field label="Code" hint="The body of a function that takes args and returns the result.">
        <TextArea spellCheck={false} className="font-mono text-small" {...text('code')} />
      </Field>
      <Disclosure label="Sample arguments">
        <pre className="font-mono text-small whitespace-pre-wrap">
          {tool.sampleArgs ? JSON.stringify(tool.sampleArgs, null, 2) : generateSampleArgs(tool.inputSchema)}
        </pre>
      </Disclosure>
      <div className="flex gap-2">
        {children(tool.name.trim() !== '' && parseSchema(schemaText) !== undefined)}
      </div>
    </div>
  );
}
