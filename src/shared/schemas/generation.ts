/** The plans that a model makes for a new document, deck or spreadsheet, and that the owner edits before it is stored. */
import { z } from 'zod';

/**
 * Trimming comes before the length check, so a name of spaces becomes empty and fails. Ids are
 * trimmed too, which makes `'a'` and `'a '` duplicates in the checks below.
 */
const name = z.string().trim().min(1);
/**
 * A missing list becomes `[]`, but `null` fails, because the default replaces only `undefined`.
 */
const texts = z.array(z.string()).default([]);
/**
 * A set drops repeats: `['a', 'b', 'a']` gives a size of 2 against a length of 3. Case counts,
 * unless the caller lowers it first.
 */
const allDiffer = (keys: string[]): boolean => new Set(keys).size === keys.length;

export const GenerationRequestSchema = z.object({
  intent: z.string().trim().min(1, 'Say what you want to make.'),
  workspaceId: z.string(),
});
export type GenerationRequest = z.infer<typeof GenerationRequestSchema>;

export const DocumentRequestSchema = GenerationRequestSchema.extend({
  /** The owner's answers by the text of their questions. */
  clarifications: z.record(z.string(), z.string()).optional(),
  additionalContext: z.string().optional(),
  excludedContextIds: z.array(z.string()).optional(),
});
export type DocumentRequest = z.infer<typeof DocumentRequestSchema>;

/**
 * Checking `phase` tells TypeScript whether `spec` or `outline` is present. The two type
 * parameters let different kinds of plan share the same phases.
 */
export type GenerationEvent<Spec, Outline> =
  | { phase: 'gathering-context' }
  | { phase: 'generating-spec' }
  | { phase: 'spec-ready'; spec: Spec }
  | { phase: 'generating-outline' }
  | { phase: 'outline-ready'; outline: Outline };

/**
 * No questions at all is valid, but a fourth question, or one with fewer than two options, fails
 * the whole parse.
 */
export const ClarificationSchema = z.object({
  questions: z.array(z.object({ question: name, options: z.array(name).min(2) })).max(3),
});

export const GeneratedDocumentSpecSchema = z.object({
  name,
  audience: z.string(),
  tone: z.string(),
  estimatedLength: z.string(),
  purpose: z.string().default(''),
  sources: texts,
});
export type GeneratedDocumentSpec = z.infer<typeof GeneratedDocumentSpecSchema>;

/** Status and order are not the model's to say: a section that it called drafted would never be written. */
export const GeneratedDocumentOutlineSchema = z.object({
  sections: z
    .array(
      z.object({
        id: name,
        title: name,
        description: z.string().default(''),
        keyPoints: texts,
        dataSources: texts,
      }),
    )
    .min(1)
    .refine((sections) => allDiffer(sections.map(({ id }) => id)), 'Every id must be unique')
    .transform((sections) =>
      sections.map((section, order) => ({ ...section, status: 'pending' as const, order })),
    ),
});

// Both end up in style sheets.
const color = z.string().regex(/^#[\da-f]{6}$/i, 'Must be a colour of six hex digits, such as #1E3A5F');
/**
 * Semicolons, braces and parentheses are refused, so a value can't close its declaration or call
 * `url(...)`. `Georgia, serif` passes; `\w` covers only ASCII letters, so an accented font name
 * fails.
 */
const fonts = z.string().regex(/^[\w ,'"-]+$/, 'Must be a list of font names');

export const SlideSpecSchema = z.object({
  name,
  audience: z.string(),
  tone: z.string(),
  slideCount: z.number().int().positive(),
  visualStyle: z.object({
    palette: z.object({ primary: color, secondary: color, background: color, text: color, accent: color }),
    fontHeading: fonts,
    fontBody: fonts,
    mood: z.string().default(''),
    presetId: z.string().nullish(),
  }),
});
export type SlideSpec = z.infer<typeof SlideSpecSchema>;

/**
 * `order` is taken as given here, not set from the place in the array as it is for a document's
 * sections.
 */
const PlannedSlideSchema = z.object({
  id: name,
  title: name,
  keyPoints: texts,
  layout: z.enum(['title-slide', 'content', 'two-column', 'quote', 'comparison', 'closing']),
  speakerNotes: z.string().nullish(),
  order: z.number().int(),
});
export type PlannedSlide = z.infer<typeof PlannedSlideSchema>;

export const SlideOutlineSchema = z.object({
  slides: z
    .array(PlannedSlideSchema)
    .min(1)
    .refine((slides) => allDiffer(slides.map(({ id }) => id)), 'Every id must be unique'),
});
export type SlideOutline = z.infer<typeof SlideOutlineSchema>;

/**
 * Both plans are checked in full again, so an edit that repeats a slide id or breaks a colour
 * fails here.
 */
export const SlideContentRequestSchema = z.object({
  spec: SlideSpecSchema,
  outline: SlideOutlineSchema,
  workspaceId: z.string(),
});
export type SlideContentRequest = z.infer<typeof SlideContentRequestSchema>;

/**
 * `field` becomes a key in the rows, so it has to start with a letter and hold no spaces:
 * `unitPrice2` passes, `2nd` and `unit price` fail.
 */
const PlannedColumnSchema = z.object({
  field: z.string().regex(/^[a-z]\w*$/i, 'Must be a camelCase identifier'),
  headerName: name,
  type: z.enum(['text', 'number', 'date', 'currency', 'percent', 'boolean']),
  description: z.string().default(''),
});
export type PlannedColumn = z.infer<typeof PlannedColumnSchema>;

/**
 * Sheet names are compared without regard to case, so `Sales` and `sales` clash, while the fields
 * `total` and `Total` are two different columns.
 */
export const SpreadsheetSpecSchema = z.object({
  name,
  description: z.string().default(''),
  sheets: z
    .array(
      z.object({
        name,
        purpose: z.string().default(''),
        columns: z
          .array(PlannedColumnSchema)
          .min(1)
          .refine((columns) => allDiffer(columns.map(({ field }) => field)), 'Every field must be unique'),
      }),
    )
    .min(1)
    .refine((sheets) => allDiffer(sheets.map((sheet) => sheet.name.toLowerCase())), 'Names must be unique'),
  rowEstimate: z.number().int().min(1).max(50),
});
export type SpreadsheetSpec = z.infer<typeof SpreadsheetSpecSchema>;

/**
 * Only the shape is checked here; `spreadsheetOutlineSchemaFor` adds the comparison with the spec.
 * A cell may be null, but not a list or an object.
 */
const SpreadsheetOutlineSchema = z.object({
  sheets: z.array(
    z.object({
      name,
      columns: z.array(z.object({ field: name, headerName: z.string(), width: z.number().optional() })),
      rows: z.array(z.record(z.string(), z.union([z.string(), z.number(), z.boolean(), z.null()]))),
    }),
  ),
});
export type SpreadsheetOutline = z.infer<typeof SpreadsheetOutlineSchema>;

/** Rows find their sheet by its name and their columns by `field`: what the spec lacks would silently go. */
export const spreadsheetOutlineSchemaFor = (spec: SpreadsheetSpec) =>
  SpreadsheetOutlineSchema.superRefine(({ sheets }, issues) => {
    // The loop goes on after an issue, so one parse reports every planned sheet that fails.
    for (const planned of spec.sheets) {
      const fields = planned.columns.map(({ field }) => field);
      // The match is exact: `sales` does not stand for a planned `Sales`, which then counts as
      // missing.
      const rows = sheets.find((sheet) => sheet.name === planned.name)?.rows;
      // An empty `rows` array is truthy, so a sheet without rows passes. A row may also leave
      // fields out: with `item` and `price` planned, `{ item: 'Tea' }` passes and `{ item: 'Tea',
      // cost: 3 }` fails.
      if (!rows) issues.addIssue(`The sheet "${planned.name}" is missing`);
      else if (rows.some((row) => Object.keys(row).some((key) => !fields.includes(key)))) {
        issues.addIssue(`The rows of "${planned.name}" may only have the keys ${fields.join(', ')}`);
      }
    }
  });
