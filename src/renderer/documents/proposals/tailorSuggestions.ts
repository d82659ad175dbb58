import { create } from 'zustand';

export interface TailorSuggestion {
  anchorId: string | null;
  placement: 'before' | 'after';
  props: { sig: string; labels: string; verification: string; preview: string };
}

export const NO_TAILORING = { suggestions: [] as TailorSuggestion[], focusBlockIds: [] as string[] };

/** What the open review panel wants the editor beside it to show. */
export const useTailorSuggestions = create(() => NO_TAILORING);

export const suggestionBlockId = (sig: string): string => `tailor:${sig}`;
