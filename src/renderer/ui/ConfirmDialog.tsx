import { AlertDialog as Primitive } from 'radix-ui';
import type { ReactNode } from 'react';
import { Button } from './Button.tsx';
import type { ButtonVariant } from './buttonStyles.ts';
import { cn } from './cn.ts';
import { raisedStyles, scrimStyles } from './layers.ts';
import { returnToPage } from './pageFocus.ts';

interface ConfirmDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The question. */
  title: ReactNode;
  /** What will happen, and what will not. */
  description: ReactNode;
  /** Names the act: "Remove room", not "OK". */
  confirmLabel: string;
  cancelLabel?: string;
  variant?: Extract<ButtonVariant, 'go' | 'accent' | 'danger'>;
  pending?: boolean;
  /** The act is not possible, or not yet. */
  disabled?: boolean;
  className?: string;
  /** The dialog stays open until the caller closes it, so that a failure can be shown in place. */
  onConfirm: () => void;
  children?: ReactNode;
}

/** Where something has to be typed first, it can be typed at once. Otherwise the way out has the focus. */
function focusField(event: Event) {
  const field = (event.currentTarget as Element).querySelector<HTMLElement>(
    'textarea, input:not([type=checkbox], [type=radio])',
  );
  if (!field) return;
  event.preventDefault();
  field.focus();
}

export function ConfirmDialog({
  open,
  onOpenChange,
  title,
  description,
  confirmLabel,
  cancelLabel = 'Cancel',
  variant = 'accent',
  pending = false,
  disabled = false,
  className,
  onConfirm,
  children,
}: ConfirmDialogProps) {
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Portal>
        <Primitive.Overlay data-scrim className={scrimStyles} />
        <Primitive.Content
          onOpenAutoFocus={focusField}
          onCloseAutoFocus={returnToPage}
          className={cn(
            raisedStyles,
            'rise fixed inset-0 m-auto h-fit max-h-[calc(100vh-4rem)] w-[calc(100vw-4rem)] max-w-104 overflow-auto p-4.5 shadow-3',
            className,
          )}
        >
          <Primitive.Title className="text-head">{title}</Primitive.Title>
          <Primitive.Description className="mt-1.5 text-ui text-ink-2">{description}</Primitive.Description>
          {children}
          <div className="mt-4 flex flex-wrap gap-2">
            <Button variant={variant} pending={pending} disabled={disabled} onClick={onConfirm}>
              {confirmLabel}
            </Button>
            <Primitive.Cancel asChild>
              <Button variant="quiet">{cancelLabel}</Button>
            </Primitive.Cancel>
          </div>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
