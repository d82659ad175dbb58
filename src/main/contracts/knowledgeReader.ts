import { service } from './service.ts';

export interface KnowledgeDocText {
  id: string;
  title: string;
  folder: string;
  content: string;
  contentFormat: string | null;
}

export interface KnowledgeSection {
  /** "s1", "s2" and so on. */
  id: string;
  title: string;
  start: number;
  end: number;
}

export interface KnowledgeReadingModel {
  text: string;
  sections: KnowledgeSection[];
}

/** With a section, a page in characters or a query; the whole document or its start without any of them. */
export interface KnowledgeReadRequest {
  entityType: 'guideline' | 'context_file';
  section?: string;
  offset?: number;
  limit?: number;
  query?: string;
}

/** What an agent gets to see, ready as the answer of a tool. */
export interface KnowledgeReadResult {
  matches?: { section: string; content: string }[];
  otherMatchingSections?: string[];
  /** Tells how to read on. */
  howToRead?: string;
  [field: string]: unknown;
}

/** Long knowledge documents in parts that an agent can take in. */
export interface KnowledgeReader {
  readingModelFor(doc: KnowledgeDocText): KnowledgeReadingModel;
  bestSectionFor(
    doc: KnowledgeDocText,
    query: string,
    model: KnowledgeReadingModel,
  ): KnowledgeSection | undefined;
  /** The part of a text that has most to do with the query. */
  bestWindow(text: string, query: string, length?: number): string;
  readKnowledgeDoc(doc: KnowledgeDocText, request: KnowledgeReadRequest): KnowledgeReadResult;
}

export const knowledgeReader = service<KnowledgeReader>('the reader of knowledge documents');
