import { createContext, useContext } from 'react';
import type { StartKind } from './documentStarts.ts';

/** What can be done to documents and folders, wherever they are listed. The workbench does it. */
export interface DocumentActions {
  /** The folders that a document can be moved to. */
  folderPaths: readonly string[];
  onOpen: (id: string) => void;
  onOpenPinned: (id: string) => void;
  onRename: (id: string, name: string) => void;
  /** The empty path is the top level. */
  onMoveFile: (id: string, folderPath: string) => void;
  onDeleteFile: (id: string, name: string) => void;
  onStart: (kind: StartKind, folder: string | null) => void;
  onCreateArtifact: (type: 'document' | 'spreadsheet' | 'slides', folder: string | null) => void;
  onImport: () => void;
  onCreateFolder: (parentPath: string) => void;
  onRenameFolder: (path: string) => void;
  onDeleteFolder: (path: string) => void;
}

export const DocumentActionsContext = createContext<DocumentActions | undefined>(undefined);

export function useDocumentActions(): DocumentActions {
  const actions = useContext(DocumentActionsContext);
  if (!actions) throw new Error('Documents are only listed inside the workbench');
  return actions;
}

export const documentPath = (id: string | null): string =>
  id === null ? '/artifacts' : `/artifacts/${encodeURIComponent(id)}`;
