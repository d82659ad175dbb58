import { createContext, useContext } from 'react';
import type { Citation } from '../model/output/citations.ts';

export interface Citations {
  citations: Citation[];
  openCitation: (index: number, scopeId?: string) => void;
}

export const CitationContext = createContext<Citations | undefined>(undefined);

/** The sources of the text around; undefined where none were given. */
export const useCitationContext = (): Citations | undefined => useContext(CitationContext);
