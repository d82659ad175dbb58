import type { ReactNode } from 'react';
import { cn } from './cn.ts';

interface SwitchProps {
  /** For the label of a SettingRow. */
  id?: string;
  label: ReactNode;
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  labelHidden?: boolean;
  disabled?: boolean;
  className?: string;
}

/** A setting that takes effect at once. */
export function Switch({
  id,
  label,
  checked,
  onCheckedChange,
  labelHidden = false,
  disabled = false,
  className,
}: SwitchProps) {
  return (
    <label
      className={cn('flex w-fit items-center gap-2 text-ui select-none has-disabled:opacity-50', className)}
    >
      <input
        id={id}
        type="checkbox"
        role="switch"
        checked={checked}
        disabled={disabled}
        onChange={(event) => onCheckedChange(event.target.checked)}
        className="h-4.5 w-8 shrink-0 appearance-none rounded-full border border-edge bg-sheet transition-colors duration-(--quick) before:block before:size-3 before:translate-x-0.5 before:translate-y-0.5 before:rounded-full before:bg-edge before:transition-transform before:duration-(--quick) checked:border-accent checked:bg-accent checked:before:translate-x-4 checked:before:bg-accent-on"
      />
      <span className={cn(labelHidden && 'sr-only')}>{label}</span>
    </label>
  );
}
