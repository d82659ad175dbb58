import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { useRef, type ReactNode } from 'react';
import { Button } from './Button.tsx';
import { cn } from './cn.ts';
import { raisedStyles, scrimStyles } from './layers.ts';
import { returnToPage } from './pageFocus.ts';

interface DialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: ReactNode;
  description?: ReactNode;
  /** A sheet along the window's right edge, which leaves the list beside it in view. */
  side?: boolean;
  className?: string;
  children?: ReactNode;
  /** The buttons, the one that goes on first. They stay in view while the content scrolls. */
  actions?: ReactNode;
}

/** What is looked for or ticked is soon there again. */
const TEXT_FIELDS = 'textarea, input:not([type=search], [type=checkbox], [type=radio])';

export function Dialog({
  open,
  onOpenChange,
  title,
  description,
  side = false,
  className,
  children,
  actions,
}: DialogProps) {
  const typedIn = useRef(new Set<HTMLInputElement>());
  const holdsTypedText = () =>
    [...typedIn.current].some(
      (field) => field.isConnected && field.matches(TEXT_FIELDS) && field.value.trim() !== '',
    );
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Portal>
        <Primitive.Overlay data-scrim className={scrimStyles} />
        <Primitive.Content
          {...(description ? {} : { 'aria-describedby': undefined })}
          onCloseAutoFocus={returnToPage}
          onInput={({ target }) => typedIn.current.add(target as HTMLInputElement)}
          // A toast above the dialog is answered without leaving it, and a stray click must not cost a text.
          onInteractOutside={(event) => {
            const isToast = event.target instanceof Element && event.target.closest('[data-sonner-toaster]');
            if (isToast || holdsTypedText()) event.preventDefault();
          }}
          className={cn(
            raisedStyles,
            'rise fixed inset-0 m-auto flex h-fit max-h-[calc(100vh-4rem)] w-[calc(100vw-4rem)] max-w-120 flex-col shadow-3',
            side && 'my-2 mr-2 h-auto max-h-none max-w-104',
            className,
          )}
        >
          <Primitive.Title className="p-4.5 pr-12 pb-0 text-head">{title}</Primitive.Title>
          <div className="min-h-0 overflow-auto p-4.5 pt-1.5">
            {description && (
              <Primitive.Description className="text-ui text-ink-2">{description}</Primitive.Description>
            )}
            {children && <div className={cn(description ? 'mt-4' : 'mt-2')}>{children}</div>}
          </div>
          {actions && <footer className="flex flex-wrap gap-2 px-4.5 pb-4.5">{actions}</footer>}
          {/* Last, so that what the dialog is for gets the focus. A tooltip here would take the first Escape. */}
          <Primitive.Close asChild>
            <Button variant="quiet" size="sm" aria-label="Close" className="absolute top-4 right-3 w-7 px-0">
              <X className="size-4!" />
            </Button>
          </Primitive.Close>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
