import { Check, ChevronDown } from 'lucide-react';
import { Select as Primitive } from 'radix-ui';
import { cn } from './cn.ts';
import { useFieldIds } from './Field.tsx';
import { fieldStyles } from './Input.tsx';

export interface SelectOption<Value extends string> {
  value: Value;
  label: string;
  disabled?: boolean;
}

interface SelectProps<Value extends string> {
  options: readonly SelectOption<Value>[];
  /** Nothing is chosen while it is null. */
  value: Value | null;
  onValueChange: (value: Value) => void;
  placeholder?: string;
  size?: 'md' | 'sm';
  disabled?: boolean;
  className?: string;
  /** Of its own where a Field holds two controls. */
  id?: string;
  /** Its name where it stands outside a Field. */
  'aria-label'?: string;
  'aria-required'?: boolean;
}

export function Select<Value extends string>({
  options,
  value,
  onValueChange,
  placeholder = 'Choose…',
  size = 'md',
  disabled,
  className,
  ...rest
}: SelectProps<Value>) {
  return (
    <Primitive.Root
      value={value ?? ''}
      disabled={disabled}
      onValueChange={(chosen) => {
        const option = options.find((one) => one.value === chosen);
        if (option) onValueChange(option.value);
      }}
    >
      <Primitive.Trigger
        {...useFieldIds()}
        {...rest}
        className={cn(
          fieldStyles,
          'flex items-center gap-2 text-left data-placeholder:text-ink-3',
          size === 'sm' ? 'h-7' : 'h-8',
          className,
        )}
      >
        <span className="min-w-0 flex-1 truncate">
          <Primitive.Value placeholder={placeholder} />
        </span>
        <ChevronDown className="size-3.5" />
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          position="popper"
          sideOffset={4}
          className="rise z-50 max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) overflow-hidden rounded-3 bg-raised shadow-2"
        >
          <Primitive.Viewport className="p-1.5">
            {options.map((option) => (
              <Primitive.Item
                key={option.value}
                value={option.value}
                disabled={option.disabled}
                className="flex min-h-7.5 items-center gap-2 rounded-2 px-2.5 text-ui outline-none select-none data-disabled:opacity-50 data-highlighted:bg-hover"
              >
                <span className="flex-1">
                  <Primitive.ItemText>{option.label}</Primitive.ItemText>
                </span>
                <Primitive.ItemIndicator>
                  <Check className="size-3.5" />
                </Primitive.ItemIndicator>
              </Primitive.Item>
            ))}
          </Primitive.Viewport>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/** The options of a record from values to their labels, in its order. */
export const optionsOf = <Value extends string>(labels: Record<Value, string>): SelectOption<Value>[] =>
  (Object.keys(labels) as Value[]).map((value) => ({ value, label: labels[value] }));
