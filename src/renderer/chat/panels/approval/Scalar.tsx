/*
 * Shows one scalar of a request as text or as the control that fits its type, depending on the
 * editing flag. Reading goes through Shown; writing goes to a checkbox, a number field or a text
 * input, and edits leave through onChange with the value's path. The value itself stays with the
 * caller: only a number field keeps state, for the text being typed.
 */
import { useState } from 'react';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Letter } from '#renderer/ui/Letter.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { labelFor, type ArgPath } from '../../model/changes/approvalArgs.ts';

export interface FieldEvents {
  onChange: (path: ArgPath, value: unknown) => void;
  /** What is typed into a number field does not always read as a number. */
  onValidityChange: (path: ArgPath, valid: boolean) => void;
}

interface ScalarProps extends FieldEvents {
  value: string | number | boolean | null;
  path: ArgPath;
  editing: boolean;
}

/**
 * Either condition is enough: 120 characters on one line are short, 121 are long, and so is a tiny
 * text with a line break. Reading and editing share this test, so a text gets similar room in
 * both.
 */
export const isLongText = (text: string): boolean => text.length > 120 || text.includes('\n');

/** One value of a request. */
export function Scalar({ value, path, editing, onChange, onValidityChange }: ScalarProps) {
  // Doubles as the accessible name of the control. An empty path joins to an empty string and
  // falls back to “Value”.
  const label = path.map(labelFor).join(' / ') || 'Value';
  // Checked before the mode, because null gives no type to pick a control by, so it can't be
  // edited either.
  if (value === null) return <span className="text-ink-3">Not set</span>;
  if (!editing) return <Shown value={value} label={label} />;
  if (typeof value === 'boolean') {
    return (
      <Checkbox
        label={
          <>
            <span className="sr-only">{label}</span>
            <span aria-hidden>{value ? 'Yes' : 'No'}</span>
          </>
        }
        checked={value}
        onCheckedChange={(checked) => onChange(path, checked)}
      />
    );
  }
  if (typeof value === 'number') {
    return <NumberField {...{ value, path, label, onChange, onValidityChange }} />;
  }
  return isLongText(value) ? (
    <TextArea
      aria-label={label}
      rows={6}
      value={value}
      onChange={(event) => onChange(path, event.target.value)}
      className="resize-y bg-raised px-5 py-3.5 font-serif text-letter"
    />
  ) : (
    <Input
      size="sm"
      aria-label={label}
      value={value}
      onChange={(event) => onChange(path, event.target.value)}
    />
  );
}

function Shown({ value, label }: { value: string | number | boolean; label: string }) {
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  // Must come before the general case, where an empty string would leave nothing visible.
  if (value === '') return <span className="text-ink-3">Empty text</span>;
  if (typeof value === 'string' && isLongText(value)) {
    return (
      <Letter label={label} className="max-h-none">
        {value}
      </Letter>
    );
  }
  // Numbers share this route with short strings: their text holds no @, so it comes back as it is.
  return <Addresses text={String(value)} />;
}

interface NumberFieldProps extends FieldEvents {
  value: number;
  path: ArgPath;
  label: string;
}

/**
 * Number makes 0 of blank text, so NaN is returned to mark it invalid.
 */
const readNumber = (text: string): number => (text.trim() === '' ? Number.NaN : Number(text));

function NumberField({ value, path, label, onChange, onValidityChange }: NumberFieldProps) {
  const [typed, setTyped] = useState({ text: String(value), value });
  // Changed from outside, not by what was typed here.
  if (typed.value !== value) setTyped({ text: String(value), value });
  const isValid = Number.isFinite(readNumber(typed.text));
  return (
    <Input
      size="sm"
      inputMode="decimal"
      aria-label={label}
      aria-invalid={!isValid}
      value={typed.text}
      onChange={(event) => {
        const text = event.target.value;
        const number = readNumber(text);
        const valid = Number.isFinite(number);
        // Typing “2.50” stores 2.5 beside the text; when 2.5 comes back as value the two match,
        // and the text isn't rewritten to “2.5”.
        setTyped({ text, value: valid ? number : value });
        onValidityChange(path, valid);
        if (valid) onChange(path, number);
      }}
      className="w-40"
    />
  );
}

/**
 * The name must end in a character other than whitespace, so the gap before the bracket isn't
 * captured. A bare address doesn't match and is then used whole.
 */
const NAMED = /^(?<name>[^<>]*[^<>\s])\s*<(?<address>[^<>\s]+@[^<>\s]+)>$/;

/** Every recipient in full and on a line of its own. A text that is no list of addresses stays as it is. */
export function Addresses({ text }: { text: string }) {
  const parts = text.split(/,\s+/);
  // A single part without an @ is enough to treat the whole text as prose, which keeps a sentence
  // with commas in one piece.
  if (!parts.every((part) => part.includes('@'))) {
    return <span className="wrap-anywhere whitespace-pre-wrap">{text}</span>;
  }
  return parts.map((part, index) => {
    const { name, address = part } = NAMED.exec(part)?.groups ?? {};
    return (
      // The recipients of one message keep their places.
      // eslint-disable-next-line react/no-array-index-key
      <span key={index} className="block wrap-anywhere">
        {name && <b>{name}</b>} {address}
      </span>
    );
  });
}
