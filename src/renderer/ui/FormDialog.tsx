import { useId, type ReactNode } from 'react';
import { Button } from './Button.tsx';
import type { ButtonVariant } from './buttonStyles.ts';
import { Dialog } from './Dialog.tsx';

interface FormDialogProps {
  title: ReactNode;
  description?: string;
  submitLabel: string;
  variant?: ButtonVariant;
  /** Something is missing yet. */
  disabled?: boolean;
  pending?: boolean;
  onSubmit: () => void;
  onClose: () => void;
  /** Further buttons, after the way out. */
  moreActions?: ReactNode;
  children: ReactNode;
}

/** Asks for something and does it, by its button or by Enter in a field. */
export function FormDialog({
  title,
  description,
  submitLabel,
  variant = 'accent',
  disabled,
  pending,
  onSubmit,
  onClose,
  moreActions,
  children,
}: FormDialogProps) {
  const formId = useId();
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={title}
      description={description}
      actions={
        <>
          <Button type="submit" form={formId} variant={variant} pending={pending} disabled={disabled}>
            {submitLabel}
          </Button>
          <Button variant="quiet" onClick={onClose}>
            Cancel
          </Button>
          {moreActions}
        </>
      }
    >
      <form
        id={formId}
        className="grid gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          if (!disabled && !pending) onSubmit();
        }}
      >
        {children}
      </form>
    </Dialog>
  );
}
