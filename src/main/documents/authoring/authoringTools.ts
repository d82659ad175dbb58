import { z } from 'zod';
import {
  defineTool,
  optionalText,
  orNull,
  requiredText,
  textOrEmpty,
  textsOrOne,
  type ToolDefinition,
} from '#main/tools/index.ts';
import {
  createDocumentOutline,
  createDocumentSpec,
  draftDocumentSection,
  updateDocumentOutline,
} from './authoringSteps.ts';
import { OutlineOperationSchema, SectionSchema } from './outlineOperations.ts';

const artifactId = requiredText;
const texts = orNull(textsOrOne).transform((list) => list ?? []);

const WRITES_DOCUMENT = {
  sideEffects: 'internal_write',
  riskLevel: 'low',
  permissionCategory: 'write_artifacts',
} as const;

export const authoringTools: readonly ToolDefinition[] = [
  defineTool({
    ...WRITES_DOCUMENT,
    name: 'create_document_spec',
    description:
      'Begin a long document that is written in stages, such as a proposal or a handbook: this creates it, empty, with its brief. Then call create_document_outline, and draft_document_section for each section. For a text that fits into one answer use output.',
    input: z.object({
      name: requiredText,
      audience: textOrEmpty,
      tone: textOrEmpty,
      estimatedLength: textOrEmpty.describe('Such as "1200-1500 words"'),
      purpose: textOrEmpty,
      sources: texts,
      tags: texts.describe('Only when the owner asked for them'),
      folder: optionalText.describe('The path of an existing one'),
    }),
    run: createDocumentSpec,
  }),
  defineTool({
    ...WRITES_DOCUMENT,
    name: 'create_document_outline',
    description:
      'Give a document that has only its brief an outline of 3 to 10 sections. The answer holds their ids.',
    input: z.object({ artifactId, sections: z.array(SectionSchema) }),
    run: (input, context) => createDocumentOutline(input.artifactId, input.sections, context),
  }),
  defineTool({
    ...WRITES_DOCUMENT,
    name: 'update_document_outline',
    description:
      "Change a document's outline, until its first section is drafted. When one operation fails, none is stored.",
    input: z.object({ artifactId, operations: z.array(OutlineOperationSchema) }),
    run: (input, context) => updateDocumentOutline(input.artifactId, input.operations, context),
  }),
  defineTool({
    ...WRITES_DOCUMENT,
    name: 'draft_document_section',
    description:
      'Write one section of an outlined document, or write it again. With the last one the document goes to the owner for review, and this tool can no longer change it.',
    input: z.object({
      artifactId,
      sectionId: requiredText,
      content: requiredText.describe('Markdown without the title of the section; subheadings begin with ###'),
    }),
    run: draftDocumentSection,
  }),
];
