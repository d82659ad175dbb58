/** What a document of type "slides" stores: the format "json-v1". Lengths are points. */
import { z } from 'zod';

declare const crypto: { getRandomValues(bytes: Uint8Array): Uint8Array };

export const SCHEMA_VERSION = 1;

const ID_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-';

/** The id of a new slide or element. */
export const generateSlideId = (): string =>
  Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => ID_ALPHABET[byte % 64]).join('');

const RectSchema = z.object({ x: z.number(), y: z.number(), w: z.number(), h: z.number() });

const ThemeSchema = z.object({
  id: z.string(),
  name: z.string(),
  palette: z.object({
    primary: z.string(),
    secondary: z.string(),
    background: z.string(),
    text: z.string(),
    accent: z.string(),
  }),
  fontHeading: z.string(),
  fontBody: z.string(),
});

const LayoutSchema = z.object({
  id: z.string(),
  name: z.string(),
  placeholders: z.array(
    z.object({ role: z.string(), rect: RectSchema, defaultFontSize: z.number().optional() }),
  ),
});

const RunSchema = z.object({
  text: z.string(),
  bold: z.boolean().optional(),
  italic: z.boolean().optional(),
  underline: z.boolean().optional(),
  fontSize: z.number().optional(),
  fontFamily: z.string().optional(),
  color: z.string().optional(),
  link: z.string().optional(),
});

const ParagraphSchema = z.object({
  runs: z.array(RunSchema),
  align: z.enum(['left', 'center', 'right', 'justify']).optional(),
  level: z.number().int().min(0).max(8).optional(),
  bullet: z.enum(['disc', 'number', 'none']).optional(),
});

const ElementSchema = z.object({
  id: z.string(),
  type: z.enum(['textbox', 'shape', 'image']),
  rect: RectSchema,
  /** Degrees, clockwise. */
  rotation: z.number().optional(),
  style: z.object({
    fill: z.string().optional(),
    stroke: z.string().optional(),
    strokeWidth: z.number().optional(),
    padding: z.number().optional(),
    /** Where a text stands in its box; at the top unless it says so. */
    anchor: z.enum(['middle', 'bottom']).optional(),
  }),
  content: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('text'), paragraphs: z.array(ParagraphSchema) }),
    z.object({ kind: z.literal('image'), src: z.string(), originalName: z.string().optional() }),
    z.object({ kind: z.literal('shape'), shape: z.enum(['rect', 'ellipse', 'line', 'triangle', 'arrow']) }),
  ]),
  role: z.enum(['title', 'subtitle', 'body', 'image', 'decoration']).optional(),
});

const SlideSchema = z.object({
  id: z.string(),
  layout: z.string(),
  /** Later ones are drawn over earlier ones. */
  elements: z.array(ElementSchema),
  notes: z.string().optional(),
  background: z.object({ color: z.string() }).optional(),
});

export const PresentationSchema = z.object({
  // Stays the first key: stored decks are recognised by how their text begins.
  schemaVersion: z.literal(SCHEMA_VERSION),
  width: z.number().positive(),
  height: z.number().positive(),
  theme: ThemeSchema,
  layouts: z.array(LayoutSchema),
  slides: z.array(SlideSchema),
  /** What an import skipped or changed. */
  warnings: z.array(z.string()).optional(),
});

export type Presentation = z.infer<typeof PresentationSchema>;
export type Slide = z.infer<typeof SlideSchema>;
export type SlideElement = z.infer<typeof ElementSchema>;
export type SlideLayout = z.infer<typeof LayoutSchema>;
export type SlideParagraph = z.infer<typeof ParagraphSchema>;
export type SlideRect = z.infer<typeof RectSchema>;
export type SlideRun = z.infer<typeof RunSchema>;
export type SlideTheme = z.infer<typeof ThemeSchema>;
