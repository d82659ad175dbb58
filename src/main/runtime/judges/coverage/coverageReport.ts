/**
 * Defines the shape of a coverage report and renders it as markdown. The renderer trusts the
 * totals it is given and does not recount them, so whoever builds a report must keep them in step
 * with its sources. With tier totals the sources are split into two sections, otherwise they form
 * one list; gaps close the text in both cases.
 */
export type CurationTier = 'curated' | 'open-web' | 'unknown';

export interface CoveredSource {
  source: string;
  status: 'ok' | 'empty' | 'blocked' | 'failed';
  resultCount: number;
  note?: string;
  tier?: CurationTier;
  /**
   * Not rendered; it is there for readers of the report itself.
   */
  attempts?: number;
}

interface TierTotals {
  attempted: number;
  withResults: number;
}

/** Which sources a piece of research has tried, and what each of them gave. */
export interface CoverageReport {
  totals: { attempted: number; withResults: number; empty: number; blocked: number; failed: number };
  /** Only when it is known of some source whether it is an authoritative one. */
  tierTotals?: { curated: TierTotals; openWeb: TierTotals };
  sources: CoveredSource[];
  gaps: string[];
}

const FRIENDLY_NAMES: Readonly<Record<string, string>> = {
  fetch_web: 'Web pages',
  'public-web': 'Public web',
  search_workspace: 'Your workspace',
  web_search: 'Web search',
};

/** Names of tools become words; other names stay as their source writes them. */
export function friendlySourceName(source: string): string {
  const known = FRIENDLY_NAMES[source];
  if (known) return known;
  // Only lower-case names joined by underscores count as tool names: "search_bids" becomes "Search
  // bids", while "sam.gov" merely gets its capital and becomes "Sam.gov".
  const words = /^[a-z\d]+(?:_[a-z\d]+)+$/.test(source) ? source.replaceAll('_', ' ') : source;
  return words.charAt(0).toUpperCase() + words.slice(1);
}

const STATUS_ICONS = { ok: '✅', empty: '⚪', blocked: '🔒', failed: '⚠️' };

/** Empty when nothing was tried. */
export function renderCoverageMarkdown({ totals, tierTotals, sources, gaps }: CoverageReport): string {
  if (sources.length === 0) return '';
  // Attempted and successful sources are always stated, the other kinds only when above zero: "2
  // source(s) attempted · 1 with results · 1 blocked".
  const counts = [
    `${totals.attempted} source(s) attempted`,
    `${totals.withResults} with results`,
    ...(['empty', 'blocked', 'failed'] as const).flatMap((kind) =>
      totals[kind] > 0 ? `${totals[kind]} ${kind}` : [],
    ),
  ];
  return [
    '---',
    '### 🗺️ Coverage Report',
    `_${counts.join(' · ')}_`,
    '',
    ...(tierTotals ? linesByTier(sources, tierTotals) : sources.map(sourceLine)),
    ...(gaps.length > 0 ? ['', '**Gaps:**', ...gaps.map((gap) => `- ${gap}`)] : []),
  ].join('\n');
}

function sourceLine({ source, status, resultCount, note }: CoveredSource): string {
  // A source can be ok with a count of 0, when its record list was empty; the count is then left
  // out.
  const count =
    status === 'ok' && resultCount > 0 ? ` (${resultCount} result${resultCount === 1 ? '' : 's'})` : '';
  return `- ${STATUS_ICONS[status]} **${friendlySourceName(source)}**${count}${note ? ` — ${note}` : ''}`;
}

function linesByTier(
  sources: readonly CoveredSource[],
  { curated, openWeb }: Required<CoverageReport>['tierTotals'],
): string[] {
  const heading = (name: string, { withResults, attempted }: TierTotals) =>
    `**${name}** (${withResults}/${attempted} with results)`;
  const authoritative = sources.filter(({ tier }) => tier === 'curated').map(sourceLine);
  // Takes every source that is not curated, including those with an unknown tier or none, so that
  // no source drops out of the report.
  const others = sources.filter(({ tier }) => tier !== 'curated').map(sourceLine);
  // The authoritative section appears even when it is empty, as a hint to connect such a source;
  // an empty open web section is left out.
  return [
    ...(authoritative.length > 0
      ? [heading('Authoritative connectors', curated), ...authoritative, '']
      : [
          '**Authoritative connectors** — none used (consider connecting a curated source for this domain)',
          '',
        ]),
    ...(others.length > 0 ? [heading('Open web', openWeb), ...others] : []),
  ];
}
