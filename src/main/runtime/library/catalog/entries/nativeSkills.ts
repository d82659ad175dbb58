/*
 * Lists four constant catalog entries that pair an instruction text with the capability it relies
 * on. For slides, documents and spreadsheets, the capability is the same word that the text gives
 * as the artifact type; for calculations it is the name of the tool, run_code. Renaming one means
 * changing the entry and its text together.
 */
import type { SkillCatalogItem } from '#shared/schemas/skillCatalog.ts';
import { businessDocuments, calculations, slideDecks, spreadsheets } from './nativeInstructions.ts';

/**
 * Shared by all four entries and spread first, so an entry could override a field. The tier is
 * what sets them apart from the guidance entries, whose other three shared fields are the same.
 */
const native = {
  source: 'tavrin',
  publisher: 'Tavrin',
  tier: 'native',
  license: 'Tavrin',
} as const;

/** Skills that steer Tavrin's own tools. */
export const TAVRIN_NATIVE_SKILLS: readonly SkillCatalogItem[] = [
  {
    ...native,
    id: 'tavrin/slides',
    name: 'Slide Decks',
    capability: 'slides',
    category: 'communication',
    tags: ['slides', 'presentation', 'powerpoint'],
    description: 'Build clear presentations that can be edited and exported to PowerPoint or PDF.',
    instructions: slideDecks,
  },
  {
    ...native,
    id: 'tavrin/documents',
    name: 'Business Documents',
    capability: 'document',
    category: 'writing',
    tags: ['documents', 'word', 'pdf'],
    description: 'Write well-structured documents that can be edited and exported to Word or PDF.',
    instructions: businessDocuments,
  },
  {
    ...native,
    id: 'tavrin/spreadsheets',
    name: 'Spreadsheets',
    capability: 'spreadsheet',
    category: 'data',
    tags: ['spreadsheet', 'excel', 'formulas'],
    description: 'Create spreadsheets with clean columns, working formulas and checked totals.',
    instructions: spreadsheets,
  },
  {
    ...native,
    id: 'tavrin/calculations',
    name: 'Exact Calculations',
    capability: 'run_code',
    category: 'analysis',
    tags: ['numbers', 'code', 'analysis'],
    description: 'Work out sums, dates and statistics with code, so that the figures are right.',
    instructions: calculations,
  },
];
