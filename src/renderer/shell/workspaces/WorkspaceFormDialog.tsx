/*
 * Provides the form that both creating and editing a workspace use. It keeps a draft of name,
 * emoji and colour in local state; typing and picking merge partial changes into that draft, and
 * submitting passes the whole draft to the caller. Saving, error text and closing belong to the
 * caller, so the draft survives a failed attempt as long as the dialog stays mounted.
 */
import { useState, type ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { colorStyles, WORKSPACE_COLORS } from './WorkspaceMark.tsx';

export interface WorkspaceFields extends WorkspaceLook {
  name: string;
}

interface WorkspaceFormDialogProps {
  title: string;
  description?: string;
  initial: WorkspaceFields;
  saveLabel: string;
  pending: boolean;
  /** Why the last attempt to save failed. */
  error: string | undefined;
  onSave: (fields: WorkspaceFields) => void;
  onClose: () => void;
  /** Further buttons, after the way out. */
  moreActions?: ReactNode;
}

/** What the owner calls a workspace, and how they tell it from the others. */
export function WorkspaceFormDialog({
  title,
  description,
  initial,
  saveLabel,
  pending,
  error,
  onSave,
  onClose,
  moreActions,
}: WorkspaceFormDialogProps) {
  // The initial values are read at mount. A later change of that prop, such as a refetched
  // workspace, does not overwrite what the owner has typed.
  const [fields, setFields] = useState(initial);
  // Keys that are absent keep their value, while an explicit null replaces it: { emoji: null }
  // clears the emoji and leaves name and colour alone.
  const change = (changed: Partial<WorkspaceFields>) => setFields({ ...fields, ...changed });
  // Trimmed for the check and for saving, while the input keeps the raw text so that a space can
  // be typed between words. " Fair " is saved as "Fair"; three spaces become an empty name, which
  // disables the submit button.
  const name = fields.name.trim();
  return (
    <FormDialog
      title={title}
      description={description}
      submitLabel={saveLabel}
      disabled={!name}
      pending={pending}
      onSubmit={() => onSave({ ...fields, name })}
      onClose={onClose}
      moreActions={moreActions}
    >
      <Field label="Name" error={error}>
        <Input
          autoFocus
          maxLength={80}
          value={fields.name}
          onChange={(event) => change({ name: event.target.value })}
        />
      </Field>
      <WorkspaceLookFields {...fields} onChange={change} />
    </FormDialog>
  );
}

const EMOJIS = ['🏠', '🛠️', '🎨', '🍞', '🚚', '📦', '🧾', '🌱', '✂️', '📐', '🐾'];

interface ChoiceProps {
  legend: string;
  /**
   * The value also serves as the React key, so it must be unique within one list. Emoji options
   * carry text and take the default hover style; colour options carry a class instead, and their
   * label is what assistive technology reads.
   */
  options: readonly { value: string; label: string; className?: string; text?: string }[];
  value: string | null;
  onValueChange: (value: string | null) => void;
}

/** Small pictures of which one can be chosen, or none: a click on the chosen one takes it back. */
function Choice({ legend, options, value, onValueChange }: ChoiceProps) {
  return (
    <fieldset>
      <legend className="mb-1 text-ui font-medium">{legend}</legend>
      <div className="flex flex-wrap gap-1.5">
        {options.map((option) => (
          <button
            key={option.value}
            type="button"
            aria-label={option.label}
            aria-pressed={option.value === value}
            onClick={() => onValueChange(option.value === value ? null : option.value)}
            className={cn(
              'grid size-8 place-items-center rounded-2 text-head leading-none',
              option.className ?? 'hover:bg-hover',
              option.value === value && 'ring-2 ring-accent-ink ring-offset-2 ring-offset-raised',
            )}
          >
            {option.text}
          </button>
        ))}
      </div>
    </fieldset>
  );
}

/**
 * Null means that none is chosen. Both are plain strings, so a stored value outside the offered
 * lists is possible: no button is then marked as pressed, and saving keeps the value until another
 * is picked.
 */
interface WorkspaceLook {
  emoji: string | null;
  color: string | null;
}

interface WorkspaceLookFieldsProps extends WorkspaceLook {
  onChange: (change: Partial<WorkspaceLook>) => void;
}

/**
 * Each picker reports just its own key, so choosing a colour cannot overwrite the emoji in the
 * parent's draft.
 */
function WorkspaceLookFields({ emoji, color, onChange }: WorkspaceLookFieldsProps) {
  return (
    <>
      <Choice
        legend="Emoji"
        value={emoji}
        onValueChange={(value) => onChange({ emoji: value })}
        options={EMOJIS.map((value) => ({ value, label: value, text: value }))}
      />
      <Choice
        legend="Color"
        value={color}
        onValueChange={(value) => onChange({ color: value })}
        options={WORKSPACE_COLORS.map((value) => ({
          value,
          label: value,
          className: colorStyles[value],
        }))}
      />
    </>
  );
}
