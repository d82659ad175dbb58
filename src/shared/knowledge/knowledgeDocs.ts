import { z } from 'zod';

/** The folders that mean something. A folder is no more than the name that its documents carry. */
export const KNOWLEDGE_FOLDERS = {
  general: 'General',
  guidelines: 'Guidelines',
  context: 'Context',
  program: 'Program Knowledge',
} as const;

export const isGuideline = ({ folder }: { folder: string }): boolean =>
  folder === KNOWLEDGE_FOLDERS.guidelines;

export const KnowledgeActivationModeSchema = z.enum(['always', 'when_relevant', 'never']);
export type KnowledgeActivationMode = z.infer<typeof KnowledgeActivationModeSchema>;

export const KnowledgeFolderNameSchema = z.string().trim().min(1).max(1000);

/** When a file was last changed: its text is as old as that, whenever it is brought in. */
export const FileTimeSchema = z.iso.datetime().optional();

/** What the owner can set. No field has a default here, so that an update changes only what it names. */
export const KnowledgeDocFieldsSchema = z
  .object({
    title: z.string().max(1000),
    /** Markdown, or the JSON of a block document. */
    content: z.string(),
    folder: KnowledgeFolderNameSchema,
    active: z.boolean(),
    activationMode: KnowledgeActivationModeSchema,
    appliesTo: z.array(z.string()),
    sortOrder: z.int(),
    sourceUrl: z
      .url({ protocol: /^https?$/, error: 'Enter an address that begins with https://.' })
      .nullable(),
    syncSchedule: z.enum(['manual', 'daily', 'weekly']),
    domain: z.string().max(100).nullable(),
    templateId: z.string().nullable(),
  })
  .partial();
export type KnowledgeDocFields = z.infer<typeof KnowledgeDocFieldsSchema>;

export const KnowledgeUploadSchema = z.object({
  workspaceId: z.string(),
  fileName: z.string(),
  fileBase64: z.string().optional(),
  /** In place of the bytes, for a large file that lies on this computer. */
  sourcePath: z.string().optional(),
  /** The file's extension. */
  format: z.string(),
  folder: KnowledgeFolderNameSchema.optional(),
  title: z.string().optional(),
  fileMtime: FileTimeSchema,
});
export type KnowledgeUpload = z.infer<typeof KnowledgeUploadSchema>;

/** The types of workspace documents that can move into the knowledge base. */
export const MOVABLE_DOCUMENT_TYPES: ReadonlySet<string> = new Set(['document', 'report', 'note', 'draft']);

/** What a model proposes for a new context file before it writes it. */
export const ContextFileProfileSchema = z.object({
  filename: z.string().trim().min(1).max(200),
  domain: z.string().max(100).nullable().default(null),
  activationMode: KnowledgeActivationModeSchema.default('when_relevant'),
});
export type ContextFileProfile = z.infer<typeof ContextFileProfileSchema>;

export const ContextFileContentSchema = z.object({ content: z.string().trim().min(1) });

export const changeKnowledgeApplicabilitySchema = z.object({
  workspaceId: z.string().min(1),
  targetType: z.enum(['knowledge_doc', 'memory_item', 'knowledge_entity', 'knowledge_claim']),
  targetId: z.string().min(1),
  /** `*` for every program, or `program:` and the id of one. */
  scopeKey: z.string().regex(/^(?:\*|program:.+)$/),
  /** An instruction may steer the programs in scope; context only informs them. */
  usage: z.enum(['instruction', 'context']),
  originProgramId: z.string().nullish(),
  sourceId: z.string().nullish(),
  sourceKey: z.string().nullish(),
  metadata: z.record(z.string(), z.unknown()).nullish(),
  /** The `updatedAt` of the record as the caller last saw it. */
  expectedUpdatedAt: z.string().nullish(),
});
export type KnowledgeApplicabilityChange = z.infer<typeof changeKnowledgeApplicabilitySchema>;

/** The endings of the files that a connected folder brings in. */
export const FOLDER_FILE_ENDINGS = ['md', 'txt', 'docx', 'pdf', 'xlsx', 'csv', 'tsv'] as const;

/** It stands in sentences: ".md, .txt and .pdf". */
export const FOLDER_FILE_KINDS = FOLDER_FILE_ENDINGS.map((ending) => `.${ending}`)
  .join(', ')
  .replace(/, (?=[^,]*$)/, ' and ');
