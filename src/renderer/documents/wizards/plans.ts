/** The owner's edits of a plan, and what an approved plan is stored as. */
import { isBlockNoteDocumentJson, plainTextOf } from '#shared/documents/index.ts';
import type { DocumentSpec, OutlineSection } from '#shared/schemas/artifact.ts';
import type {
  GeneratedDocumentSpec,
  PlannedColumn,
  PlannedSlide,
  SlideSpec,
} from '#shared/schemas/generation.ts';
import {
  BUILTIN_THEMES,
  changeTheme,
  marpToPresentation,
  type Presentation,
  THEME_MOODS,
} from '#shared/slides/index.ts';

export const PRESETS = BUILTIN_THEMES.map((theme) => ({ ...theme, mood: THEME_MOODS[theme.id] }));

export function contextPreview(content: string, maxLength = 140): string {
  const text = plainTextOf(content, isBlockNoteDocumentJson(content) ? 'blocknote' : null)
    .replace(/\s+/g, ' ')
    .trim();
  return text.length > maxLength ? `${text.slice(0, maxLength).trimEnd()}…` : text;
}

const newId = (kind: string, count: number) =>
  `${kind}-${count + 1}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

export const newSection = ({ length }: OutlineSection[]): OutlineSection => ({
  id: newId('section', length),
  title: `Section ${length + 1}`,
  description: '',
  keyPoints: [],
  dataSources: [],
  status: 'pending',
  order: length,
});

export const newSlide = ({ length }: PlannedSlide[]): PlannedSlide => ({
  id: newId('slide', length),
  title: `Slide ${length + 1}`,
  keyPoints: ['Key point here'],
  layout: 'content',
  order: length,
});

export function newColumn(columns: PlannedColumn[]): PlannedColumn {
  const taken = new Set(columns.map(({ field }) => field));
  let number = columns.length + 1;
  // After a removal the count names a column that is still there, and the two would share their cells.
  while (taken.has(`col${number}`)) number++;
  return { field: `col${number}`, headerName: 'New Column', type: 'text', description: '' };
}

/** Sections or slides as they leave the wizard: numbered by their place, without what typing left behind. */
export const normalizeOutline = <Item extends { title: string; keyPoints: string[] }>(items: Item[]) =>
  items.map((item, order) => ({
    ...item,
    title: item.title.trim(),
    keyPoints: item.keyPoints.map((point) => point.trim()).filter(Boolean),
    order,
  }));

export function toPersistedSpec(spec: GeneratedDocumentSpec): DocumentSpec {
  const { audience, tone, estimatedLength, purpose, sources } = spec;
  return { audience, tone, estimatedLength, purpose, sources };
}

/** Slide markdown can only name a built-in theme, so the approved colours and fonts are put on afterwards. */
export function deckOf(markdown: string, { visualStyle }: SlideSpec): Presentation {
  const { palette, fontHeading, fontBody, presetId } = visualStyle;
  const { id, name } = PRESETS.find((preset) => preset.id === presetId) ?? { id: 'custom', name: 'Custom' };
  return changeTheme(marpToPresentation(markdown), { id, name, palette, fontHeading, fontBody });
}
