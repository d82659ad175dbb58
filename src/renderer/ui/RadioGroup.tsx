import { useId, type ReactNode } from 'react';
import { cn } from './cn.ts';

interface RadioOption<Value extends string> {
  value: Value;
  label: ReactNode;
  description?: ReactNode;
  disabled?: boolean;
}

interface RadioGroupProps<Value extends string> {
  label: ReactNode;
  options: readonly RadioOption<Value>[];
  value: Value | null;
  onValueChange: (value: Value) => void;
  className?: string;
}

export function RadioGroup<Value extends string>({
  label,
  options,
  value,
  onValueChange,
  className,
}: RadioGroupProps<Value>) {
  const name = useId();
  return (
    <fieldset className={cn('grid gap-2 text-ui', className)}>
      <legend className="mb-2 font-medium">{label}</legend>
      {options.map((option) => (
        <label
          key={option.value}
          className="flex w-fit items-start gap-2 select-none has-disabled:opacity-50"
        >
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            disabled={option.disabled}
            onChange={() => onValueChange(option.value)}
            className="mt-px size-4 shrink-0 appearance-none rounded-full border border-edge bg-sheet checked:border-5 checked:border-accent checked:bg-accent-on"
          />
          <span>
            {option.label}
            {option.description && <span className="block text-small text-ink-2">{option.description}</span>}
          </span>
        </label>
      ))}
    </fieldset>
  );
}
