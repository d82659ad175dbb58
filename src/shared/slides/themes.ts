/*
 * Holds a fixed list of slide themes and turns a theme name into one of them. A name passes
 * through the aliases, then the list, and ends at the default theme when neither knows it, so a
 * lookup yields a theme for any string. The same list, joined with the mood texts by id, becomes
 * the catalogue text for a model. The themes are shared objects, handed out without copying, so a
 * caller that changes one changes it for everybody.
 */
import type { SlideTheme } from './presentation.ts';

// Fonts that PowerPoint finds on every machine come first: an export keeps only the first of a list.
const SANS = "Arial, 'Helvetica Neue', 'Liberation Sans', sans-serif";
const HUMANIST = "'Trebuchet MS', 'Segoe UI', 'Liberation Sans', sans-serif";
const SERIF = "Georgia, 'Times New Roman', 'Liberation Serif', serif";

/**
 * This one object is both the first entry of the list and the fallback of every lookup.
 */
const DEFAULT_THEME: SlideTheme = {
  id: 'clean-professional',
  name: 'Clean Professional',
  palette: {
    primary: '#1E3A5F',
    secondary: '#5B6B7F',
    background: '#FFFFFF',
    text: '#1F2933',
    accent: '#2563EB',
  },
  fontHeading: SANS,
  fontBody: SANS,
};

/**
 * Ids must be in lower case, because a lookup lowers the given name and then compares exactly. An
 * id equal to an alias, such as 'dark', could not be reached, since aliases are replaced first.
 */
export const BUILTIN_THEMES: SlideTheme[] = [
  DEFAULT_THEME,
  {
    id: 'warm-narrative',
    name: 'Warm Narrative',
    palette: {
      primary: '#8A3B12',
      secondary: '#7A6652',
      background: '#FDF6EC',
      text: '#3B2F26',
      accent: '#B45309',
    },
    fontHeading: SERIF,
    fontBody: SERIF,
  },
  {
    id: 'dark-tech',
    name: 'Dark Tech',
    palette: {
      primary: '#7DD3FC',
      secondary: '#94A3B8',
      background: '#0F172A',
      text: '#E2E8F0',
      accent: '#34D399',
    },
    fontHeading: HUMANIST,
    fontBody: SANS,
  },
  {
    id: 'fresh-growth',
    name: 'Fresh Growth',
    palette: {
      primary: '#14532D',
      secondary: '#52705F',
      background: '#F4FAF5',
      text: '#1C2B22',
      accent: '#15803D',
    },
    fontHeading: HUMANIST,
    fontBody: HUMANIST,
  },
  {
    id: 'bold-pitch',
    name: 'Bold Pitch',
    palette: {
      primary: '#111111',
      secondary: '#5F5F66',
      background: '#FAFAFA',
      text: '#27272A',
      accent: '#DC2626',
    },
    fontHeading: "'Arial Black', Arial, 'Liberation Sans', sans-serif",
    fontBody: SANS,
  },
];

/**
 * The keys are theme ids. A theme without an entry here still appears in the catalogue, with
 * 'Custom palette' as its mood.
 */
export const THEME_MOODS: Record<string, string> = {
  'clean-professional': 'Calm and trustworthy, for reports, proposals and reviews',
  'warm-narrative': 'Personal and inviting, for stories, customers and community',
  'dark-tech': 'Modern and precise, for products, data and technical talks',
  'fresh-growth': 'Optimistic and natural, for plans, progress and training',
  'bold-pitch': 'Confident and spare, for pitches and launches',
};

/** Names that older slide markdown uses. */
const THEME_ALIASES = new Map([
  ['gaia', 'warm-narrative'],
  ['warm', 'warm-narrative'],
  ['uncover', 'dark-tech'],
  ['dark', 'dark-tech'],
]);

export const getDefaultTheme = (): SlideTheme => DEFAULT_THEME;

export function resolveTheme(name: string | undefined): SlideTheme {
  const given = name?.trim().toLowerCase() ?? '';
  // For example, ' Gaia ' is trimmed and lowered to 'gaia', which becomes 'warm-narrative';
  // 'dark-tech' is no alias and passes unchanged.
  const id = THEME_ALIASES.get(given) ?? given;
  return BUILTIN_THEMES.find((theme) => theme.id === id) ?? DEFAULT_THEME;
}

/** The catalogue from which a model chooses a deck's look. */
export function themesForPrompt(): string {
  return BUILTIN_THEMES.map(
    ({ id, name, palette, fontHeading, fontBody }) =>
      `- **${name}** (id: ${id}): ${THEME_MOODS[id] ?? 'Custom palette'}. ` +
      `Colors: bg=${palette.background}, text=${palette.text}, primary=${palette.primary}, accent=${palette.accent}. ` +
      `Heading font: ${fontHeading}. Body font: ${fontBody}.`,
  ).join('\n');
}
