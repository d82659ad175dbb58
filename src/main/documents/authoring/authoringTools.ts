import type { ToolDefinition } from '#main/tools/index.ts';
import {
  createDocumentOutline,
  createDocumentSpec,
  draftDocumentSection,
  updateDocumentOutline,
} from './authoringSteps.ts';

const text = (description: string) => ({ type: 'string', description });
const texts = (description: string) => ({ type: 'array', items: { type: 'string' }, description });

const artifactId = text('The id that create_document_spec answered.');

const SECTION_PROPERTIES = {
  title: text("Becomes the section's heading."),
  description: text('What the section covers, in one sentence.'),
  keyPoints: texts('Two to five points that it must make.'),
  dataSources: texts('The tools, documents or connections that it draws on.'),
};

const WRITES_DOCUMENT = {
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  riskLevel: 'low',
  permissionCategory: 'write_artifacts',
} as const;

export const authoringTools: readonly ToolDefinition[] = [
  {
    ...WRITES_DOCUMENT,
    name: 'create_document_spec',
    description:
      'Begin a long document (a proposal, a plan, a handbook) that is written in stages: this creates it, empty, ' +
      'with its writing brief. Then call create_document_outline, and draft_document_section for each section. ' +
      'For a text that fits into one answer use output instead.',
    inputSchema: {
      type: 'object',
      properties: {
        name: text('The title, 3 to 8 words.'),
        audience: text('Who will read it.'),
        tone: text('Such as "executive and concise".'),
        estimatedLength: text('Such as "1 page" or "1200-1500 words".'),
        purpose: text('What it is to achieve.'),
        sources: texts('The systems or references that it draws on.'),
        tags: texts('Only when the owner asked for tags.'),
        folder: text('The path of an existing folder, joined by "/". Leave it out for the top level.'),
      },
      required: ['name'],
    },
    execute: async (input, context) => createDocumentSpec(input, context),
  },
  {
    ...WRITES_DOCUMENT,
    name: 'create_document_outline',
    description:
      'Give a document that has only its brief an outline of 3 to 10 sections, in reading order. ' +
      'The answer holds the section ids that drafting needs.',
    inputSchema: {
      type: 'object',
      properties: {
        artifactId,
        sections: {
          type: 'array',
          items: { type: 'object', properties: SECTION_PROPERTIES, required: ['title'] },
        },
      },
      required: ['artifactId', 'sections'],
    },
    execute: async (input, context) => createDocumentOutline(input, context),
  },
  {
    ...WRITES_DOCUMENT,
    name: 'update_document_outline',
    description:
      "Add, remove, reorder or edit sections of a document's outline. Possible only until the first section is " +
      'drafted. The operations apply in order; when one fails, none is stored.',
    inputSchema: {
      type: 'object',
      properties: {
        artifactId,
        operations: {
          type: 'array',
          items: {
            type: 'object',
            properties: {
              op: { type: 'string', enum: ['add', 'remove', 'reorder', 'edit'] },
              sectionId: text('For remove, reorder and edit.'),
              afterSectionId: text('For add: the section that the new one follows. Leave it out to append.'),
              toIndex: { type: 'integer', description: 'For reorder: the new place, from 0.' },
              section: {
                type: 'object',
                description: 'For add (with a title) and edit (only what changes).',
                properties: SECTION_PROPERTIES,
              },
            },
            required: ['op'],
          },
        },
      },
      required: ['artifactId', 'operations'],
    },
    execute: async (input, context) => updateDocumentOutline(input, context),
  },
  {
    ...WRITES_DOCUMENT,
    name: 'draft_document_section',
    description:
      'Write one section of an outlined document; the others stay as they are. Drafting a section again replaces ' +
      'its text. With the last section the document goes to the owner for review, and this tool can no longer ' +
      'change it.',
    inputSchema: {
      type: 'object',
      properties: {
        artifactId,
        sectionId: text('An id from the outline.'),
        content: text(
          'The finished text in markdown, without the section title. Subheadings begin with ###.',
        ),
      },
      required: ['artifactId', 'sectionId', 'content'],
    },
    execute: async (input, context) => draftDocumentSection(input, context),
  },
];
