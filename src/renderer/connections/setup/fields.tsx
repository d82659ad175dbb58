/*
 * Draws the inputs of the setup form: single fields of an entry, and the set that describes a
 * custom server. They keep no state; each change is handed up as a whole new value, and the form
 * passes it back down. The reason for a refused submit reaches the fields through context, where
 * each compares the problem's key with its own.
 */
import { Plus, X } from 'lucide-react';
import { createContext, useContext } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { RadioGroup } from '#renderer/ui/RadioGroup.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import type { SetupField } from '#shared/integrationTemplate.ts';
import type { CustomServer, FormProblem, NamedValue } from './customServer.ts';
import { isToggleField, toggleIsOn } from './fieldValues.ts';

/**
 * Shown as a placeholder only, so it can't be sent as a value. An input left empty beneath it
 * means that the stored value stays.
 */
export const KEPT = 'Stored. Type to replace it.';

/** What the form around a field was last refused for. */
export const FormProblemContext = createContext<FormProblem | undefined>(undefined);

interface ConfigFieldInputProps {
  field: SetupField;
  /**
   * Undefined when nothing was typed and there is no default; a toggle then falls back to its
   * default, a text input to empty.
   */
  value: string | undefined;
  /**
   * Toggles report through it too, as the strings `true` and `false`, so that all field values
   * share one type.
   */
  onChange: (text: string) => void;
  secret?: boolean;
}

export function ConfigFieldInput({ field, value, onChange, secret = false }: ConfigFieldInputProps) {
  const problem = useContext(FormProblemContext);
  // A toggle has a value either way, so it shows no error.
  if (isToggleField(field)) {
    return (
      <Switch
        label={
          <>
            {field.label}
            {field.description && <span className="block text-small text-ink-3">{field.description}</span>}
          </>
        }
        checked={toggleIsOn(value, field.defaultValue)}
        onCheckedChange={(on) => onChange(String(on))}
      />
    );
  }
  // The empty string keeps the input controlled by React while there is no value yet.
  return (
    <Field label={field.label} hint={field.description} error={problem?.key === field.key && problem.text}>
      <Input
        type={secret ? 'password' : 'text'}
        autoComplete="off"
        spellCheck={false}
        placeholder={field.placeholder}
        value={value ?? ''}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  );
}

const TRANSPORTS = [
  { value: 'stdio', label: 'As a program on this computer' },
  { value: 'http', label: 'At a web address' },
] as const;

interface CustomServerFieldsProps {
  server: CustomServer;
  /**
   * Takes the complete server, not just the part that changed.
   */
  onChange: (server: CustomServer) => void;
  /** A server that signs the owner in takes no headers. */
  hasHeaders: boolean;
}

/**
 * Switching the transport hides the other side's inputs but leaves their values in `server`, so
 * switching back brings them up again. Only the chosen side is checked and saved.
 */
export function CustomServerFields({ server, onChange, hasHeaders }: CustomServerFieldsProps) {
  // `key` has to match the keys that `customServerProblem` reports, or the error would find no
  // field. While the text refers to a stored key, the note about it takes the place of the usual
  // hint.
  const text = (key: 'command' | 'args' | 'url', label: string, placeholder: string, hint?: string) => (
    <ConfigFieldInput
      field={{
        key,
        label,
        placeholder,
        description: server[key].includes('{{stored')
          ? 'What stands in double braces is a stored key. Leave it there to keep it.'
          : hint,
      }}
      value={server[key]}
      onChange={(value) => onChange({ ...server, [key]: value })}
    />
  );
  return (
    <>
      <RadioGroup
        label="Where the server runs"
        options={TRANSPORTS}
        value={server.transport}
        onValueChange={(transport) => onChange({ ...server, transport })}
      />
      {server.transport === 'stdio' ? (
        <>
          {text('command', 'Command', 'npx')}
          {text('args', 'Arguments', '-y package-name', 'Separated by spaces.')}
          <NamedValues noun="Variable" rows={server.env} onChange={(env) => onChange({ ...server, env })} />
        </>
      ) : (
        <>
          {text('url', 'URL', 'https://example.com/mcp')}
          {hasHeaders && (
            <NamedValues
              noun="Header"
              rows={server.headers}
              onChange={(headers) => onChange({ ...server, headers })}
            />
          )}
        </>
      )}
    </>
  );
}

interface NamedValuesProps {
  /**
   * In the singular and capitalised: `Header` gives the legend `Headers` and the button `Add
   * header`.
   */
  noun: string;
  rows: NamedValue[];
  onChange: (rows: NamedValue[]) => void;
}

/**
 * A row with a stored value has a fixed name, and its value changes only if something is typed; to
 * rename it, the owner removes it and adds another. A new row may stay without a name, as
 * `fromRows` drops such rows on saving. Of two rows with the same name the later one wins.
 */
function NamedValues({ noun, rows, onChange }: NamedValuesProps) {
  // `with` and `toSpliced` return copies, so the rows held in the form's edits are not altered in
  // place.
  return (
    <fieldset className="grid gap-2 text-ui">
      <legend className="mb-1 font-medium">
        {noun}s <span className="text-small font-normal text-ink-3">for a token or key, kept encrypted</span>
      </legend>
      {rows.map((row, index) => (
        // eslint-disable-next-line react/no-array-index-key -- a row has nothing but its place: its name is being typed
        <div key={index} className="flex items-center gap-2">
          <Input
            aria-label={`${noun} name`}
            placeholder="Name"
            spellCheck={false}
            // A stored value is found by its name.
            readOnly={Boolean(row.stored)}
            value={row.name}
            onChange={(event) => onChange(rows.with(index, { ...row, name: event.target.value }))}
          />
          <Input
            aria-label={`${noun} value`}
            type="password"
            autoComplete="off"
            placeholder={row.stored ? KEPT : 'Value'}
            value={row.value}
            onChange={(event) => onChange(rows.with(index, { ...row, value: event.target.value }))}
          />
          <IconButton
            icon={X}
            label={`Remove ${row.name || noun.toLowerCase()}`}
            onClick={() => onChange(rows.toSpliced(index, 1))}
          />
        </div>
      ))}
      <Button size="sm" className="w-fit" onClick={() => onChange([...rows, { name: '', value: '' }])}>
        <Plus /> Add {noun.toLowerCase()}
      </Button>
    </fieldset>
  );
}
