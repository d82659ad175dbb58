/*
 * Describes the tools that create, edit, plan and save documents. Every entry is of class write,
 * even those that only plan or outline. The rest varies: where a tool is offered, whether it has a
 * setting, and whether its wording stands alone or needs a name after it.
 */
import type { ToolFacts } from './toolFacts.ts';

/**
 * The key alone identifies a tool: edit and patch_document share the label "Edit document".
 * Wording that breaks off comes with about and unnamed, so "Drafting" can go on with the name or
 * with "a document", while "Outlining the document" needs neither. output_artifact and
 * output_context_file list no kind of run, neither at hand nor on call, so readers of the table
 * must cope with both lists missing. Only patch_document marks its setting as contextual, as it
 * works on the document that is being edited. A new entry that doesn't fit ToolFacts fails the
 * type check here, not where it is used.
 */
export const documentTools = {
  output: {
    class: 'write',
    atHand: ['chat', 'run', 'agent_builder'],
    onCall: ['workflow'],
    words: { label: 'Create', running: 'Creating', done: 'Created', about: 'name', unnamed: 'an item' },
    setting: {
      category: 'documents',
      name: 'Create documents and items',
      does: 'Writes a new document, to-do, agent or other result.',
    },
    answersWith: 'data',
  },
  output_artifact: {
    class: 'write',
    words: {
      label: 'Save document',
      running: 'Drafting',
      done: 'Saved',
      about: 'name',
      unnamed: 'a document',
      many: 'artifacts',
    },
  },
  output_context_file: {
    class: 'write',
    words: {
      label: 'Save to knowledge',
      running: 'Saving to knowledge',
      done: 'Saved to knowledge',
      about: 'title',
    },
  },
  edit: {
    class: 'write',
    atHand: ['chat'],
    onCall: ['run'],
    words: {
      label: 'Edit document',
      running: 'Editing',
      done: 'Edited',
      about: 'name',
      unnamed: 'a document',
    },
    setting: {
      category: 'documents',
      name: 'Edit a document',
      does: 'Proposes changes to a document, a slide deck or a spreadsheet.',
    },
  },
  patch_document: {
    class: 'write',
    onCall: ['chat', 'run'],
    words: { label: 'Edit document', running: 'Editing the document', done: 'Edited the document' },
    setting: {
      category: 'documents',
      name: 'Patch a document',
      does: 'Replaces passages of the document that is being edited.',
      contextual: true,
    },
  },
  save_file: {
    class: 'write',
    onCall: ['chat', 'run'],
    words: { label: 'Save file', running: 'Saving', done: 'Saved', about: 'filename', unnamed: 'a file' },
    setting: { category: 'documents', name: 'Save a file', does: 'Keeps a file among your documents.' },
    answersWith: 'data',
  },
  create_document_spec: {
    class: 'write',
    onCall: ['chat', 'run'],
    words: {
      label: 'Plan document',
      running: 'Planning',
      done: 'Planned',
      about: 'name',
      unnamed: 'a document',
    },
  },
  create_document_outline: {
    class: 'write',
    onCall: ['chat', 'run'],
    words: { label: 'Outline document', running: 'Outlining the document', done: 'Outlined the document' },
  },
  update_document_outline: {
    class: 'write',
    onCall: ['chat', 'run'],
    words: { label: 'Change outline', running: 'Changing the outline', done: 'Changed the outline' },
  },
  draft_document_section: {
    class: 'write',
    onCall: ['chat', 'run'],
    words: { label: 'Draft section', running: 'Drafting a section', done: 'Drafted a section' },
    answersWith: 'data',
  },
  create_sourced_claim: {
    class: 'write',
    onCall: ['chat', 'run'],
    words: { label: 'Link to source', running: 'Linking to its source', done: 'Linked to its source' },
  },
} as const satisfies Record<string, ToolFacts>;
