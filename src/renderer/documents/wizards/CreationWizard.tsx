/*
 * Chooses the wizard that fits the kind of the current request and draws it inside one shared
 * window. Closing the window and cancelling the wizard both end in the same `onClose`.
 */
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { DocumentWizardInner } from './DocumentWizard.tsx';
import { SlideWizardInner } from './SlideWizard.tsx';
import { SpreadsheetWizardInner } from './SpreadsheetWizard.tsx';
import { useWizardRequest } from './wizardSession.ts';
import { WizardWindow } from './WizardWindow.tsx';

const WIZARDS = {
  document: { Wizard: DocumentWizardInner, tag: '[DocumentWizard]' },
  slides: { Wizard: SlideWizardInner, tag: '[SlideWizard]' },
  spreadsheet: { Wizard: SpreadsheetWizardInner, tag: '[SpreadsheetWizard]' },
};

export function CreationWizard({ folder, onClose }: { folder: string | null; onClose: () => void }) {
  const workspaceId = useActiveProjectId();
  const { Wizard, tag } = WIZARDS[useWizardRequest().kind];
  // The workspace is the wizard's key, so a switch mounts a new wizard: the plan and the running
  // stream of one workspace do not carry over to another.
  return (
    <WizardWindow title="Draft with AI" tag={tag} onClose={onClose}>
      <Wizard key={workspaceId} workspaceId={workspaceId} folder={folder} onCancel={onClose} />
    </WizardWindow>
  );
}
