import { lazy, type ComponentType } from 'react';
import { lazyPart } from '#renderer/ui/lazyPart.tsx';
import type { AiAssistAction } from '#shared/schemas/aiAssist.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';
import type { EditorKind } from './documentFacts.ts';

export interface EditorProps {
  artifact: ArtifactRow;
  /** What the editor last reported, unless somebody else has written since. */
  content: string;
  isEditable: boolean;
  /** To be called at every edit. */
  onChange: (content: string) => void;
  /** Whether the editor holds an edit that it cannot report; the page does not save then. */
  onRefusedChange: (isRefused: boolean) => void;
  onAskChat?: (message: string) => void;
  /** Before work on the stored content. False when the edits could not be stored. */
  saveIfDirty: () => Promise<boolean>;
  onAiQuickAction: (action: AiAssistAction) => void;
  /** The document's own first heading, for one that has no name yet. */
  onDerivedTitleChange: (title: string | null) => void;
}

export const TextEditor = lazyPart(async () => (await import('./TextEditor.tsx')).TextEditor);

/** Each loads when a document of its kind is first opened. A kind without one is shown as text. */
export const EDITORS: Partial<Record<EditorKind, ComponentType<EditorProps>>> = {
  spreadsheet: lazy(async () => ({
    default: (await import('../sheets/SpreadsheetEditor.tsx')).SpreadsheetEditor,
  })),
  blocks: TextEditor,
  slides: lazy(async () => ({ default: (await import('../slides/SlideEditor.tsx')).SlideEditor })),
  file: lazy(async () => ({ default: (await import('../viewers/FileViewer.tsx')).FileViewer })),
  html: lazy(async () => ({ default: (await import('../viewers/FileViewer.tsx')).WebPageViewer })),
};
