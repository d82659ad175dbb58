/*
 * Makes a list of citations available to the texts inside and decides what happens when one is
 * opened. With `onCitationClick` the citation goes to the caller; without it the provider
 * remembers the index and shows the dialog itself.
 */
import {
  createContext,
  lazy,
  Suspense,
  useCallback,
  useContext,
  useMemo,
  useState,
  type ReactNode,
} from 'react';
import type { Citation } from '../model/output/citations.ts';

interface Citations {
  citations: Citation[];
  openCitation: (index: number, scopeId?: string) => void;
}

const CitationContext = createContext<Citations | undefined>(undefined);

/** The sources of the text around; undefined where none were given. */
export const useCitationContext = (): Citations | undefined => useContext(CitationContext);

/**
 * Loaded when a source is first opened. `lazy` expects a default export, hence the wrapping.
 */
const CitationPopup = lazy(async () => ({ default: (await import('./CitationPopup.tsx')).CitationPopup }));

interface CitationProviderProps {
  citations: Citation[];
  /** Shows a source elsewhere, in place of the dialog. */
  onCitationClick?: (citation: Citation, scopeId?: string) => void;
  children: ReactNode;
}

/** Gives the texts inside their sources. */
export function CitationProvider({ citations, onCitationClick, children }: CitationProviderProps) {
  const [openIndex, setOpenIndex] = useState<number>();
  const find = useCallback(
    (index?: number) => citations.find((citation) => citation.index === index),
    [citations],
  );
  // Memoised so that opening or closing the dialog, which changes only `openIndex`, does not
  // redraw each badge that reads the context.
  const context = useMemo(
    () => ({
      citations,
      openCitation: (index: number, scopeId?: string) => {
        if (!onCitationClick) return setOpenIndex(index);
        const citation = find(index);
        if (citation) onCitationClick(citation, scopeId);
      },
    }),
    [citations, find, onCitationClick],
  );
  // Looked up on each render, so the dialog disappears if its citation leaves the list.
  const open = onCitationClick ? undefined : find(openIndex);
  return (
    <CitationContext value={context}>
      {children}
      {open && (
        <Suspense>
          <CitationPopup citation={open} onClose={() => setOpenIndex(undefined)} />
        </Suspense>
      )}
    </CitationContext>
  );
}
