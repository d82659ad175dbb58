import { Check, CircleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Spinner } from './Spinner.tsx';

interface SettingFeedbackProps {
  /** The call that saves. */
  mutation: { error: { message: string } | null; isPending: boolean; isSuccess: boolean };
  /** There is an edit that is not saved yet. */
  dirty?: boolean;
  /** What its place says while there is nothing to tell. */
  children?: ReactNode;
}

/** Whether a change has been saved, and if not why. */
export function SettingFeedback({ mutation, dirty = false, children }: SettingFeedbackProps) {
  if (mutation.error) {
    return (
      <p role="alert" className="flex gap-1.5 text-small text-failed-ink">
        <CircleAlert className="mt-px size-3.5" />
        {errorText(mutation.error.message)}
      </p>
    );
  }
  return (
    <p
      role="status"
      className="settings-save-status flex min-h-4 items-center gap-1.5 text-small text-ink-2 [&_.lucide]:size-3.5"
    >
      {mutation.isPending ? (
        <>
          <Spinner /> Saving…
        </>
      ) : dirty ? (
        'Unsaved changes'
      ) : mutation.isSuccess ? (
        <>
          <Check /> Saved
        </>
      ) : (
        children
      )}
    </p>
  );
}

/** Input that was refused comes as a JSON list of everything wrong with it. */
export function errorText(message: string): string {
  let issues: unknown;
  try {
    issues = JSON.parse(message);
  } catch {
    return message;
  }
  if (!Array.isArray(issues) || issues.length === 0) return message;
  const texts = issues.map((issue: { message?: unknown } | null) => issue?.message);
  return texts.every((text) => typeof text === 'string') ? [...new Set(texts)].join(' ') : message;
}
