/*
 * Draws the emoji and colour pickers for a workspace. It holds no state: the current pair comes in
 * as props, a click goes out as a partial change, and the new choice shows once the parent passes
 * it back.
 */
import { cn } from '#renderer/ui/cn.ts';
import { colorStyles, WORKSPACE_COLORS } from './WorkspaceMark.tsx';

const EMOJIS = ['🏠', '🛠️', '🎨', '🍞', '🚚', '📦', '🧾', '🌱', '✂️', '📐', '🐾'];

interface ChoiceProps {
  legend: string;
  /**
   * Values double as React keys and must not repeat within a list. Without a className a button
   * gets the plain hover background, as the emojis do; colour swatches have no text, so their
   * label supplies the accessible name.
   */
  options: readonly { value: string; label: string; className?: string; text?: string }[];
  value: string | null;
  /**
   * Receives null when the pressed option is clicked again: with "sky" chosen, "sky" yields null
   * and "teal" yields "teal".
   */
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

export interface WorkspaceLook {
  emoji: string | null;
  color: string | null;
}

/**
 * The callback takes a partial look, so the parent has to merge it into what it holds instead of
 * replacing both values.
 */
interface WorkspaceLookFieldsProps extends WorkspaceLook {
  onChange: (change: Partial<WorkspaceLook>) => void;
}

export function WorkspaceLookFields({ emoji, color, onChange }: WorkspaceLookFieldsProps) {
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
