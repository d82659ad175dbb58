import { createContext } from 'react';
import type { AiAction } from './aiRequests.ts';

export interface GhostActions {
  /** Shows a ghost for a block, and starts it unless it needs a prompt. */
  open: (blockId: string, action: AiAction) => void;
  run: (ghostId: string, action: string, prompt: string) => Promise<void>;
  accept: (ghostId: string) => Promise<void>;
  discard: (ghostId: string) => void;
}

/** What the page lends to the proposals in its editor. It stays the same while the document is open. */
export interface ProposalHost {
  artifactId: string;
  /** The document is read-only while it is locked. */
  setIsLocked: (isLocked: boolean) => void;
  saveIfDirty: () => Promise<boolean>;
}

export const ProposalHostContext = createContext<ProposalHost | null>(null);

/** The blocks are drawn by the editor, outside the component that works for them. */
export const ghostActionsOf = new WeakMap<object, GhostActions>();
