import { CircleAlert } from 'lucide-react';
import { createContext, useContext, useId, useMemo, type ComponentProps, type ReactNode } from 'react';
import { cn } from './cn.ts';

interface FieldIds {
  id?: string;
  'aria-describedby'?: string;
  'aria-invalid'?: boolean;
}

const FieldContext = createContext<FieldIds>({});

/** What ties a control to the label, hint and error of the field around it. */
export const useFieldIds = () => useContext(FieldContext);

interface FieldProps {
  label: ReactNode;
  hint?: ReactNode;
  /** What is wrong and what would be right; the control is marked with it. */
  error?: ReactNode;
  className?: string;
  /** One Input, TextArea or Select. */
  children: ReactNode;
}

export function Field({ label, hint, error, className, children }: FieldProps) {
  const id = useId();
  const noteId = `${id}-note`;
  const hasNote = Boolean(error || hint);
  const isInvalid = Boolean(error);
  const ids = useMemo<FieldIds>(
    () => ({
      id,
      ...(hasNote ? { 'aria-describedby': noteId } : {}),
      ...(isInvalid ? { 'aria-invalid': true } : {}),
    }),
    [id, noteId, hasNote, isInvalid],
  );
  return (
    <div className={cn('grid gap-1', className)}>
      <Label htmlFor={id}>{label}</Label>
      <FieldContext value={ids}>{children}</FieldContext>
      {error ? (
        <p id={noteId} role="alert" className="flex gap-1.5 text-small text-failed-ink">
          <CircleAlert className="mt-px size-3.5" />
          {error}
        </p>
      ) : (
        hint && (
          <p id={noteId} className="text-small text-ink-3">
            {hint}
          </p>
        )
      )}
    </div>
  );
}

export function Label({ className, ...rest }: ComponentProps<'label'>) {
  return <label {...rest} className={cn('w-fit text-ui font-medium', className)} />;
}
