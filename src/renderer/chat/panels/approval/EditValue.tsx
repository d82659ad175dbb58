/*
 * Turns one argument of a request into form controls, recursing through objects, arrays and
 * strings that hold JSON until it reaches a scalar. The path grows by one step per level, and a
 * leaf reports its new value with that full path through onChange. The caller owns the data and
 * must feed the changed value back. Number fields also report validity, since half-typed text may
 * have no number to send.
 */
import { useState } from 'react';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { parseApprovalJsonText, type ArgPath } from '#shared/approval/index.ts';
import { Members } from './Fact.tsx';
import { isLongText } from './listsOfCall.ts';
import { NumberMeaning } from './NumberValue.tsx';

export interface FieldEvents {
  onChange: (path: ArgPath, value: unknown) => void;
  /** What is typed into a number field does not always read as a number. */
  onValidityChange: (path: ArgPath, valid: boolean) => void;
}

interface EditValueProps extends FieldEvents {
  value: unknown;
  path: ArgPath;
  label: string;
  depth?: number;
  /** A text that may need several lines, though it has only a word as yet. */
  isWords?: boolean;
}

type Kind = 'structure' | 'text' | 'line';

/**
 * JSON text is tested before length, so a long string that parses is opened as separate fields
 * instead of one text area.
 */
function kindOf(value: unknown, isWords: boolean): Kind {
  if (typeof value === 'object' && value !== null) return 'structure';
  if (typeof value !== 'string') return 'line';
  if (parseApprovalJsonText(value)) return 'structure';
  return isWords || isLongText(value) ? 'text' : 'line';
}

/** One value of a request, to be changed. */
export function EditValue({ value, path, label, depth = 0, isWords = false, ...events }: EditValueProps) {
  // A field that became another kind of field while it is typed into would lose the keys that follow.
  const [kind] = useState(() => kindOf(value, isWords));
  const { onChange } = events;
  // Stands below useState so that the hook runs on every render, whatever the value. No control is
  // offered, as a missing value has no type to choose one by.
  if (value === null || value === undefined) return <span className="text-ink-3">Not set</span>;
  // Members of JSON text get paths that lead on through the string, so whoever receives onChange
  // has to resolve steps that lie inside a text.
  const structure = typeof value === 'string' && kind === 'structure' ? parseApprovalJsonText(value) : value;
  if (typeof structure === 'object') {
    return (
      <Members value={structure} depth={depth}>
        {(member, step, name) => (
          <EditValue
            value={member}
            path={[...path, step]}
            label={`${label} / ${name}`}
            depth={depth + 1}
            {...events}
          />
        )}
      </Members>
    );
  }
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
  if (typeof value === 'number') return <NumberField {...{ value, path, label }} {...events} />;
  const text = String(value as string);
  return kind === 'text' ? (
    <TextArea
      aria-label={label}
      rows={6}
      value={text}
      onChange={(event) => onChange(path, event.target.value)}
      className="resize-y bg-raised px-5 py-3.5 font-serif text-letter"
    />
  ) : (
    <Input
      size="sm"
      aria-label={label}
      value={text}
      onChange={(event) => onChange(path, event.target.value)}
    />
  );
}

/** A longer number would be another one once it is read. */
function readNumber(text: string): number {
  // Number('') is 0, so without this check clearing a field would send a zero.
  const number = text.trim() === '' ? Number.NaN : Number(text);
  // The limit is 9007199254740991 on either side of zero: 9007199254740993 would be read as
  // 9007199254740992 and is refused. NaN fails the comparison too and stays NaN.
  return Math.abs(number) <= Number.MAX_SAFE_INTEGER ? number : Number.NaN;
}

interface NumberFieldProps extends FieldEvents {
  value: number;
  path: ArgPath;
  label: string;
}

function NumberField({ value, path, label, onChange, onValidityChange }: NumberFieldProps) {
  const [typed, setTyped] = useState({ text: String(value), value });
  // Changed from outside, not by what was typed here.
  if (typed.value !== value) setTyped({ text: String(value), value });
  const isValid = Number.isFinite(readNumber(typed.text));
  return (
    <>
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
          // Holds the number about to be sent, so that its return as value isn't taken for an
          // outside change. Invalid text keeps the old value for the same reason and stays in the
          // field.
          setTyped({ text, value: valid ? number : value });
          onValidityChange(path, valid);
          if (valid) onChange(path, number);
        }}
        className="w-40"
      />{' '}
      <NumberMeaning value={value} path={path} />
    </>
  );
}
