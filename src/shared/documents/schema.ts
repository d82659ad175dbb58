import { z } from 'zod';

/** How a stored text is written; kept beside the text in a format column. */
export const ContentFormatSchema = z.enum(['markdown', 'blocknote', 'markdown_legacy', 'machine']);
export type ContentFormat = z.infer<typeof ContentFormatSchema>;

/** A payload written by the program for itself: never converted, never shown as prose. */
export const MEMORY_FORMAT_MACHINE = 'machine' satisfies ContentFormat;
export const MEMORY_FORMAT_BLOCKNOTE = 'blocknote' satisfies ContentFormat;

// Objects are loose: what the editor adds for itself (column widths, cell colours) must survive a
// round trip through the main process.

export const TextItemSchema = z.looseObject({
  type: z.literal('text'),
  text: z.string(),
  styles: z.record(z.string(), z.unknown()).default(() => ({})),
});
export type TextItem = z.infer<typeof TextItemSchema>;

const LinkItemSchema = z.looseObject({
  type: z.literal('link'),
  href: z.string(),
  content: z.array(TextItemSchema),
});

const SourcedClaimItemSchema = z.looseObject({
  type: z.literal('sourcedClaimInline'),
  props: z.looseObject({ id: z.string(), render: z.string().optional() }),
});

/** Running text whose origin can be inspected. */
const SourcedClaimNarrativeSchema = z.looseObject({
  type: z.literal('sourcedClaimNarrative'),
  props: z.record(z.string(), z.unknown()).default(() => ({})),
  content: z.array(TextItemSchema).optional(),
});

export const InlineItemSchema = z.discriminatedUnion('type', [
  TextItemSchema,
  LinkItemSchema,
  SourcedClaimItemSchema,
  SourcedClaimNarrativeSchema,
]);
export type InlineItem = z.infer<typeof InlineItemSchema>;

const InlineContentSchema = z.array(InlineItemSchema);

export const TableContentSchema = z.looseObject({
  rows: z.array(
    z.looseObject({
      cells: z.array(z.union([InlineContentSchema, z.looseObject({ content: InlineContentSchema })])),
    }),
  ),
});
export type TableContent = z.infer<typeof TableContentSchema>;

export const BlockSchema = z.looseObject({
  id: z.string(),
  /** Left open: a kind that this version does not know is kept as it is. */
  type: z.string(),
  props: z.record(z.string(), z.unknown()).default(() => ({})),
  content: z.union([InlineContentSchema, TableContentSchema]).optional(),
  get children() {
    return z.array(BlockSchema).default(() => []);
  },
});
export type Block = z.infer<typeof BlockSchema>;

/** The envelope in which every rich text is stored, as JSON text. */
export const DocumentSchema = z.looseObject({
  schemaVersion: z.literal(1),
  /** Notes of the conversion that produced the document. */
  warnings: z.array(z.string()).default(() => []),
  blocks: z.array(BlockSchema),
});
/** Named so because the page has a global `Document` of its own. */
export type BlockDocument = z.infer<typeof DocumentSchema>;
