import { createElement, lazy, type ComponentType } from 'react';
import { OrgSharedItemsDialog } from '#renderer/sharing/OrgSharedItems.tsx';

export type StartKind = 'ai' | 'tailor' | 'template' | 'organization';

export interface StartProps {
  /** Where the new document belongs; null at the top level. */
  folder: string | null;
  onClose: () => void;
}

/** The guided ways to a new document. The "New" menu offers those that are named here. */
export const DOCUMENT_STARTS: Partial<Record<StartKind, ComponentType<StartProps>>> = {
  ai: lazy(async () => ({ default: (await import('../wizards/CreationWizard.tsx')).CreationWizard })),
  tailor: lazy(async () => ({ default: (await import('../tailor/TailorWizard.tsx')).TailorWizard })),
  template: lazy(async () => ({ default: (await import('./TemplateDialog.tsx')).TemplateDialog })),
  organization: ({ onClose }) => createElement(OrgSharedItemsDialog, { kind: 'document', onClose }),
};
