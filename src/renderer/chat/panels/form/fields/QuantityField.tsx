/*
 * Pairs a number input with either a unit picker or a plain unit. With several units the value is
 * a record such as { value: 5, unit: 'kg' }; otherwise it is the bare amount, and the unit is only
 * shown.
 */
import { useId } from 'react';
import { isRecord } from '#shared/isRecord.ts';
import { Select } from '#renderer/ui/Select.tsx';
import { NumberInput } from '../../NumberInput.tsx';
import { amountOf } from '../formValues.ts';
import { asText, controlProps, type FieldControlProps } from './fieldControl.ts';

/** An amount with its unit. Where there is a choice of units, the unit is part of the value. */
export function QuantityField({ field, value, onChange, ...rest }: FieldControlProps<'quantity'>) {
  const unitId = useId();
  const single = field.unit === undefined ? [] : [field.unit];
  const units = field.units?.length ? field.units : single;
  const amount = amountOf(value);
  // The unit in the value wins, then the field's own, then the first on offer. A bare 5 from a
  // prefill thus still gets a unit, which is stored with the next change of the amount.
  const unit = (isRecord(value) ? asText(value.unit) : '') || field.unit || units[0] || '';
  const hasChoice = units.length > 1;
  return (
    <div className="flex items-center gap-2">
      <NumberInput
        {...controlProps(rest)}
        value={amount}
        min={field.min}
        max={field.max}
        step={field.step ?? 'any'}
        onChange={(number) => onChange(hasChoice ? { value: number, unit } : number)}
        className="min-w-16 flex-1"
      />
      {hasChoice ? (
        <Select
          id={unitId}
          aria-label={`Unit of ${rest['aria-label'] ?? field.label}`}
          options={[...new Set(units)].filter(Boolean).map((one) => ({ value: one, label: one }))}
          value={unit}
          onValueChange={(chosen) => onChange({ value: amount, unit: chosen })}
          disabled={rest.disabled}
          className="w-auto"
        />
      ) : (
        unit && <span className="shrink-0 text-ink-2">{unit}</span>
      )}
    </div>
  );
}
