import { Dialog } from 'radix-ui';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { returnToPage } from '#renderer/ui/pageFocus.ts';
import { WizardErrorBoundary } from '#renderer/ui/WizardErrorBoundary.tsx';
import { DocumentWizardInner } from './DocumentWizard.tsx';
import { SlideWizardInner } from './SlideWizard.tsx';
import { SpreadsheetWizardInner } from './SpreadsheetWizard.tsx';
import { useWizardRequest } from './wizardSession.ts';

const WIZARDS = {
  document: { Wizard: DocumentWizardInner, tag: '[DocumentWizard]' },
  slides: { Wizard: SlideWizardInner, tag: '[SlideWizard]' },
  spreadsheet: { Wizard: SpreadsheetWizardInner, tag: '[SpreadsheetWizard]' },
};

/** Takes the whole window. Only its own buttons close it, since a plan that was edited would go with it. */
export function CreationWizard({ folder, onClose }: { folder: string | null; onClose: () => void }) {
  const workspaceId = useActiveProjectId();
  const { Wizard, tag } = WIZARDS[useWizardRequest(({ kind }) => kind)];
  return (
    <Dialog.Root open>
      <Dialog.Portal>
        <Dialog.Content
          aria-describedby={undefined}
          onCloseAutoFocus={returnToPage}
          className="fixed inset-0 z-50 bg-page outline-none"
        >
          <Dialog.Title className="sr-only">Draft with AI</Dialog.Title>
          <div className="mx-auto flex h-full w-168 max-w-full flex-col pt-[clamp(16px,calc(50vh-340px),96px)] pb-3">
            <WizardErrorBoundary tag={tag}>
              <Wizard key={workspaceId} workspaceId={workspaceId} folder={folder} onCancel={onClose} />
            </WizardErrorBoundary>
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
