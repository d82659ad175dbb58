/*
 * Turns the trace of a turn into a coverage report and its markdown, or into null when there is
 * nothing worth showing. Search results are picked from the trace, each is split into attempts at
 * named sources, and the attempts are merged into one entry per source. Totals and gaps are then
 * counted from the merged entries, so a source tried twice counts once. What an output means is
 * decided by the classifier functions, and the wording is left to the renderer.
 */
import { mcpBridge, parseConnectionId } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { isFetchTool, isInternalSearchTool } from '#main/plans/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import type { AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { extractRecordList } from '../../trackers/staging/routeList.ts';
import type { BuildRunCoverage } from '../../turn/hooks.ts';
import {
  buildCurationClassifier,
  classifyOkOutput,
  perSourceOutcomes,
  saysBlocked,
} from './classifyOutput.ts';
import {
  friendlySourceName,
  renderCoverageMarkdown,
  type CoverageReport,
  type CoveredSource,
} from './coverageReport.ts';

type ToolResult = AgentEventOf<'tool_result'>;
type Attempt = Pick<CoveredSource, 'source' | 'status' | 'resultCount' | 'note'>;

/** Of several attempts at one source the best counts. */
const FROM_BEST = ['ok', 'empty', 'blocked', 'failed'] as const;
const MAX_NOTE_CHARS = 160;

/** The sources that a research turn has tried, for the owner to see what the answer rests on. */
export const buildRunCoverage: BuildRunCoverage = (task, trace) => {
  // Results with another outcome, such as a rejected call, say nothing about a source and are left
  // out, as are results of tools that do not search.
  const results = trace.filter(
    (event): event is ToolResult =>
      event.type === 'tool_result' &&
      (event.outcome === 'ok' || event.outcome === 'error') &&
      isSearch(event.tool),
  );
  // In a room the owner expects a report only on work that went outside.
  const isWorthShowing = task.roomScope
    ? task.roomRequestKind !== 'conversation' && results.some(({ tool }) => !isInternalSearchTool(tool))
    : results.length > 0;
  if (!isWorthShowing) return null;
  const report = reportOn(task, results);
  return { report, markdown: renderCoverageMarkdown(report) };
};

const isSearch = (name: string): boolean =>
  isInternalSearchTool(name) || isFetchTool({ name, definition: toolRegistry.get(name) });

function reportOn(task: AgentTask, results: readonly ToolResult[]): CoverageReport {
  // Built once per report, so the connection tags are not read again for each result.
  const tierOf = buildCurationClassifier();
  const sources = new Map<string, CoveredSource & { attempts: number }>();
  for (const result of results) {
    const { tier } = tierOf(result.tool);
    for (const attempt of attemptsOf(result)) {
      // An equal status does not replace the known attempt, so the first note of that rank stays.
      // Counts add up whichever attempt wins: a blocked web_search with 0 results followed by one
      // with 2 ends as ok, 2 results, 2 attempts, and the note of the refusal is gone.
      const known = sources.get(attempt.source);
      const isBetter = !known || FROM_BEST.indexOf(attempt.status) < FROM_BEST.indexOf(known.status);
      // Setting a key again keeps its place in the map, so sources are listed in the order in
      // which they were first tried. A tier once known is not lost to a later "unknown".
      sources.set(attempt.source, {
        ...(isBetter ? attempt : known),
        resultCount: (known?.resultCount ?? 0) + attempt.resultCount,
        tier: tier === 'curated' || tier === 'open-web' ? tier : (known?.tier ?? 'unknown'),
        attempts: (known?.attempts ?? 0) + 1,
      });
    }
  }
  const list = [...sources.values()];
  const count = (status: CoveredSource['status'], among = list) =>
    among.filter((source) => source.status === status).length;
  const totalsOf = (among: typeof list) => ({ attempted: among.length, withResults: count('ok', among) });
  const curated = list.filter(({ tier }) => tier === 'curated');
  // Sources of unknown tier count with the open web here, and the renderer splits its lists the
  // same way. Both must change together, or headings and lines disagree.
  const others = list.filter(({ tier }) => tier !== 'curated');
  return {
    totals: { ...totalsOf(list), empty: count('empty'), blocked: count('blocked'), failed: count('failed') },
    ...(list.some(({ tier }) => tier !== 'unknown') && {
      tierTotals: { curated: totalsOf(curated), openWeb: totalsOf(others) },
    }),
    sources: list,
    gaps: gapsOf(task, list),
  };
}

function attemptsOf({ tool, output, outcome }: ToolResult): Attempt[] {
  // A tool that searches several sources is split up only when it succeeded; an error counts
  // against the tool or connection itself.
  const several = outcome === 'ok' ? perSourceOutcomes(output) : undefined;
  if (several) {
    // Results are counted by sourceId: two entries from sam.gov give it 2, and an entry that names
    // no source counts for none.
    const results = isRecord(output) && Array.isArray(output.results) ? output.results : [];
    return several.map(({ kind, ...rest }) => ({
      ...rest,
      status: kind === 'productive' ? 'ok' : kind,
      resultCount:
        kind === 'productive'
          ? results.filter((result) => isRecord(result) && textOf(result.sourceId) === rest.source).length
          : 0,
    }));
  }
  const source = sourceOf(tool);
  if (outcome !== 'ok') {
    // An error without readable text becomes "failed" with no note, since empty text cannot say
    // that access was refused.
    const error = (isRecord(output) && textOf(output.error)) || '';
    const note = error.slice(0, MAX_NOTE_CHARS);
    return [
      { source, status: saysBlocked(error) ? 'blocked' : 'failed', resultCount: 0, ...(note && { note }) },
    ];
  }
  const found = classifyOkOutput(output);
  // Productive output without a recognisable list, such as a page of text, counts as one result.
  const records = extractRecordList(output, toolRegistry.get(tool) ?? {});
  return [
    {
      source,
      status: found === 'productive' ? 'ok' : found,
      resultCount: found === 'productive' ? (records?.length ?? 1) : 0,
    },
  ];
}

/** A connection is one source, whichever of its tools is called. */
function sourceOf(tool: string): string {
  const connectionId = parseConnectionId(tool);
  return connectionId === undefined ? tool : mcpBridge.connectionDisplayName(connectionId);
}

function gapsOf({ expectedSources = [] }: AgentTask, sources: readonly CoveredSource[]): string[] {
  // Sources that answered but had nothing are no gap: they were searched.
  const unreached = sources
    .filter(({ status }) => status === 'blocked' || status === 'failed')
    .map(({ source, status }) =>
      status === 'blocked'
        ? `${friendlySourceName(source)} gave no access.`
        : `${friendlySourceName(source)} could not be searched.`,
    );
  // Names must match exactly. A source that was tried and refused is already among the unreached,
  // so it is not listed twice.
  const untried = expectedSources
    .filter((source) => typeof source === 'string')
    .filter((expected) => !sources.some(({ source }) => source === expected))
    .map((source) => `${friendlySourceName(source)} was not searched.`);
  return [...unreached, ...untried];
}
