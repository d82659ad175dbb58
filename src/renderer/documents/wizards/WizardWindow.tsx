import { Dialog } from 'radix-ui';
import type { ReactNode } from 'react';
import { returnToPage } from '#renderer/ui/pageFocus.ts';
import { WizardErrorBoundary } from '#renderer/ui/WizardErrorBoundary.tsx';

interface WizardWindowProps {
  title: string;
  /** Names the wizard in the console when it could not be drawn. */
  tag: string;
  onClose: () => void;
  children: ReactNode;
}

/** Takes the whole window. Only the wizard's own buttons close it, since what was done so far would go with it. */
export const WizardWindow = ({ title, tag, onClose, children }: WizardWindowProps) => (
  <Dialog.Root open>
    <Dialog.Portal>
      <Dialog.Content
        aria-describedby={undefined}
        onCloseAutoFocus={returnToPage}
        className="fixed inset-0 z-50 bg-page outline-none"
      >
        <Dialog.Title className="sr-only">{title}</Dialog.Title>
        <div className="mx-auto flex h-full w-168 max-w-full flex-col pt-[clamp(16px,calc(50vh-340px),96px)] pb-3">
          <WizardErrorBoundary tag={tag} onLeave={onClose}>
            {children}
          </WizardErrorBoundary>
        </div>
      </Dialog.Content>
    </Dialog.Portal>
  </Dialog.Root>
);
