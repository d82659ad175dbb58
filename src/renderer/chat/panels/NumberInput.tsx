import { useState, type ComponentProps } from 'react';
import { Input } from '#renderer/ui/Input.tsx';

interface NumberInputProps extends Omit<ComponentProps<typeof Input>, 'value' | 'onChange' | 'type'> {
  value: unknown;
  onChange: (value: number | '') => void;
}

const textOf = (value: unknown): string =>
  typeof value === 'number' || typeof value === 'string' ? String(value) : '';

/** Takes a number, and leaves what is typed alone while it grows into one. */
export function NumberInput({ value, onChange, ...rest }: NumberInputProps) {
  const [typed, setTyped] = useState({ text: textOf(value), value });
  // Changed from outside, not by what was typed here.
  if (typed.value !== value) setTyped({ text: textOf(value), value });
  return (
    <Input
      step="any"
      {...rest}
      type="number"
      value={typed.text}
      onChange={({ target: { value: text } }) => {
        const number = text === '' ? '' : Number(text);
        setTyped({ text, value: number });
        onChange(number);
      }}
    />
  );
}
