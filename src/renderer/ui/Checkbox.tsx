/*
 * Draws a native checkbox without its browser look and lays an icon over it, which CSS shows or
 * hides by the state of the input. The caller holds that state: a change is only reported, and the
 * box follows once `checked` comes back changed.
 */
import { Check, Minus } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from './cn.ts';

interface CheckboxProps {
  label: ReactNode;
  /** `mixed` when only some of what it stands for is on. */
  checked: boolean | 'mixed';
  /**
   * Receives a plain boolean, never `mixed`: a click on a mixed box reports true, because its
   * `checked` was false until then.
   */
  onCheckedChange: (checked: boolean) => void;
  /** Keeps the label for screen readers only, in tables for example. */
  labelHidden?: boolean;
  disabled?: boolean;
  className?: string;
}

export function Checkbox({
  label,
  checked,
  onCheckedChange,
  labelHidden = false,
  disabled = false,
  className,
}: CheckboxProps) {
  const Mark = checked === 'mixed' ? Minus : Check;
  return (
    <label
      className={cn('flex w-fit items-start gap-2 text-ui select-none has-disabled:opacity-50', className)}
    >
      <span className="relative mt-px grid size-4 shrink-0 place-items-center">
        <input
          type="checkbox"
          checked={checked === true}
          ref={(box) => {
            // HTML has no attribute for the mixed state, so it is set on the element itself, again
            // whenever `checked` changes.
            if (box) box.indeterminate = checked === 'mixed';
          }}
          disabled={disabled}
          onChange={(event) => onCheckedChange(event.target.checked)}
          className="peer absolute inset-0 appearance-none rounded-1 border border-edge bg-sheet checked:border-accent checked:bg-accent indeterminate:border-accent indeterminate:bg-accent"
        />
        <Mark className="pointer-events-none relative hidden size-3 stroke-3 text-accent-on peer-checked:block peer-indeterminate:block" />
      </span>
      <span className={cn(labelHidden && 'sr-only')}>{label}</span>
    </label>
  );
}
