import { createContext, useContext, type ComponentType, type ReactNode } from 'react';
import type { LibraryItem } from './model.ts';

export interface DocEditorProps {
  item: LibraryItem;
  /** Its host shows them in a panel of its own. */
  hideMetadata?: boolean;
  /** Stand beside the title. */
  actions?: ReactNode;
}

/** The editor belongs to the document screens, which stand above these and hand it in. */
export const DocEditorContext = createContext<ComponentType<DocEditorProps> | null>(null);

export function useDocEditor(): ComponentType<DocEditorProps> {
  const editor = useContext(DocEditorContext);
  if (!editor) throw new Error('The knowledge screens were drawn without an editor.');
  return editor;
}
