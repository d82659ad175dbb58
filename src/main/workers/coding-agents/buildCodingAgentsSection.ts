/*
 * Turns a scan of coding agents' logs into the size-limited section of the report. The assembling
 * step keeps the work of allowed owners, prices it per session and cuts it to a window of days;
 * rows per day, per model and per agent are then built from those same cells and runs. If the
 * result is too large, everything is assembled again from a later start, because days in the model
 * and agent rows are stored as offsets from that start.
 */
import {
  addDays,
  CLAUDE_CODE_BUILTIN_AGENTS,
  CODING_AGENTS_LIMITS,
  CODING_AGENTS_VERSION,
  CODING_ID,
  CODING_TOOLS,
  codingAgentsSectionBytes,
  codingAgentsSectionSchema,
  daysBetween,
  OTHER_AGENT,
  type CodingAgentsSection,
  type CodingTool,
} from '#shared/schemas/codingAgentsSection.ts';
import { countWork, type WorkCell } from './countWork.ts';
import type { FileSummary } from './fileSummary.ts';
import { ownerOfWork } from './gitLocation.ts';
import type { RepositoryAgent } from './repositoryAgents.ts';
import type { CodingScan } from './scanCodingLogs.ts';

export interface SectionInput {
  scan: CodingScan;
  /** Whose repositories count as work for the company. */
  allowedOwners: readonly string[];
  /**
   * Keyed by agent name. A name missing here that is not built in is counted under OTHER_AGENT.
   */
  agents: ReadonlyMap<string, RepositoryAgent>;
  /** Later than the scan's to report less. */
  windowStart?: string;
}

const WEEK = 7;
const UNKNOWN_MODEL = 'unknown-model';
const OTHER_MODELS = 'other-models';
/** Each tool may need one place for other priced models and one for other unpriced ones. */
const NAMED_MODELS = CODING_AGENTS_LIMITS.models - 2 * CODING_TOOLS.length;

/** The section of the report, over as many days as fit into it. */
export function buildCodingAgentsSection(input: SectionInput): CodingAgentsSection {
  const { windowEnd } = input.scan;
  // Drops the oldest week on each pass. A window of days 1 to 31 tries the starts 1, 8, 15, 22, 29
  // and then 31, since the clamp to the last day is what guarantees an end.
  for (let start = input.windowStart ?? input.scan.windowStart; ; start = addDays(start, WEEK)) {
    const windowStart = start < windowEnd ? start : windowEnd;
    const section = assemble(input, windowStart);
    // A window of one day is accepted whatever its size. Parsing throws if the section breaks the
    // schema, which answerCodingRequest turns into a failed answer.
    if (codingAgentsSectionBytes(section) <= CODING_AGENTS_LIMITS.bytes || windowStart === windowEnd) {
      return codingAgentsSectionSchema.parse(section);
    }
  }
}

function assemble({ scan, allowedOwners, agents }: SectionInput, windowStart: string): CodingAgentsSection {
  const { windowEnd, files, locations } = scan;
  // ownerOfWork gives host/owner in lower case, so the allowed names must be lowered to match.
  const allowed = new Set(allowedOwners.map((owner) => owner.toLowerCase()));
  const isInWindow = (day: string | null): day is string =>
    day !== null && windowStart <= day && day <= windowEnd;
  const isCompanys = (summary: FileSummary) => allowed.has(ownerOfWork(summary, locations) ?? '');
  const work = scan.summaries.filter(isCompanys);
  const excluded = scan.summaries.filter(
    (summary) => summary.kind === 'session' && isInWindow(summary.startDay) && !isCompanys(summary),
  );

  const days = new DayRows();
  // A session counts on its first day only. One that began before the window adds cost and tokens
  // to later days but no session.
  for (const { kind, tool, startDay } of work) {
    if (kind === 'session' && isInWindow(startDay)) days.row(startDay, tool).sessions++;
  }
  // Filter after countWork, not before: a cost recorded for a session is shared out over all its
  // days. With $3 recorded and 100 and 200 unpriced tokens on two days, the second gets 2,000,000
  // micros; without the first day it would wrongly get all 3,000,000.
  const cells = countWork(work).filter(
    ({ day, micros, tokens }) => isInWindow(day) && (micros > 0 || tokens > 0),
  );
  for (const { day, tool, priced, micros, tokens } of cells) {
    if (priced) days.row(day, tool).costUsdMicros += micros;
    else days.row(day, tool).unpricedTokens += tokens;
  }
  const runs = work.flatMap((summary) =>
    Object.entries(summary.agents).flatMap(([name, byDay]) =>
      Object.entries(byDay).flatMap(([day, count]) => (isInWindow(day) ? [{ name, day, count }] : [])),
    ),
  );
  for (const { day, count } of runs) days.row(day, 'claude_code').agentRuns += count;

  return {
    version: CODING_AGENTS_VERSION,
    windowStart,
    windowEnd,
    excludedSessions: excluded.length,
    tools: CODING_TOOLS.filter((tool) => files[tool].read > 0).map((tool) => ({
      tool,
      versions: latestVersions(work.filter((summary) => summary.tool === tool)),
      filesRead: files[tool].read,
      filesUnrecognized: files[tool].unrecognized,
    })),
    days: days.list(),
    models: listModels(cells, windowStart),
    agents: listAgents(runs, agents, windowStart),
  };
}

type DayRow = CodingAgentsSection['days'][number];

/**
 * Rows are created on first use and handed out live, so callers add to them in place.
 */
class DayRows {
  private readonly rows = new Map<string, DayRow>();

  row(day: string, tool: CodingTool): DayRow {
    const key = `${day} ${tool}`;
    const row = this.rows.get(key) ?? {
      day,
      tool,
      sessions: 0,
      costUsdMicros: 0,
      unpricedTokens: 0,
      agentRuns: 0,
    };
    this.rows.set(key, row);
    return row;
  }

  list(): DayRow[] {
    return [...this.rows].toSorted(([one], [other]) => (one < other ? -1 : 1)).map(([, row]) => row);
  }
}

function latestVersions(summaries: readonly FileSummary[]): string[] {
  // Numeric comparison puts 1.0.10 ahead of 1.0.9, so the cut drops the oldest.
  return [...new Set(summaries.flatMap(({ versions }) => versions))]
    .filter((version) => /^[A-Za-z0-9.+-]{1,40}$/.test(version))
    .toSorted((one, other) => other.localeCompare(one, 'en', { numeric: true }))
    .slice(0, CODING_AGENTS_LIMITS.versions);
}

type ModelRow = CodingAgentsSection['models'][number];

/** Those that cost or used most under their names, the others together. */
function listModels(cells: readonly WorkCell[], windowStart: string): ModelRow[] {
  const named = cells.map((cell) => ({
    ...cell,
    model: CODING_ID.test(cell.model) ? cell.model : UNKNOWN_MODEL,
  }));
  // Price status is part of the key: one model can have both a priced and an unpriced row.
  const keyOf = ({ tool, model, priced }: WorkCell) => JSON.stringify([tool, model, priced]);
  const totals = new Map<string, { micros: number; tokens: number }>();
  for (const cell of named) {
    const total = totals.get(keyOf(cell)) ?? { micros: 0, tokens: 0 };
    totals.set(keyOf(cell), { micros: total.micros + cell.micros, tokens: total.tokens + cell.tokens });
  }
  // Places are reserved for the collective rows only when there are too many models. Unpriced
  // models have zero micros, so they rank behind those with a cost, by tokens among themselves.
  const first = [...totals]
    .toSorted(([, one], [, other]) => other.micros - one.micros || other.tokens - one.tokens)
    .slice(0, totals.size > CODING_AGENTS_LIMITS.models ? NAMED_MODELS : totals.size);
  const listed = new Set(first.map(([key]) => key));

  const rows = new Map<string, { row: ModelRow; days: Map<number, [number, number]> }>();
  for (const cell of named) {
    // Tool and price status survive the renaming, hence up to two collective rows per tool.
    const shown = listed.has(keyOf(cell)) ? cell : { ...cell, model: OTHER_MODELS };
    const { tool, model, priced, day, micros, tokens } = shown;
    const entry = rows.get(keyOf(shown)) ?? { row: { tool, model, priced, days: [] }, days: new Map() };
    rows.set(keyOf(shown), entry);
    const offset = daysBetween(windowStart, day);
    const [earlierMicros, earlierTokens] = entry.days.get(offset) ?? [0, 0];
    entry.days.set(offset, [earlierMicros + micros, earlierTokens + tokens]);
  }
  return [...rows.values()].map(({ row, days }) => ({
    ...row,
    days: inOrder(days).map(([offset, [micros, tokens]]) => [offset, micros, tokens]),
  }));
}

interface AgentRun {
  name: string;
  day: string;
  count: number;
}

/** Names that neither come with the tool nor with a repository of the company stay on this computer. */
function listAgents(
  runs: readonly AgentRun[],
  repositoryAgents: ReadonlyMap<string, RepositoryAgent>,
  windowStart: string,
): CodingAgentsSection['agents'] {
  const isBuiltin = (name: string) => (CLAUDE_CODE_BUILTIN_AGENTS as readonly string[]).includes(name);
  const totals = new Map<string, number>();
  for (const { name, count } of runs) {
    // Built-in names skip the ranking because their places are already set aside. OTHER_AGENT is
    // kept out so that a repository's agent of that name cannot claim the collective row.
    if (!isBuiltin(name) && name !== OTHER_AGENT && repositoryAgents.has(name)) {
      totals.set(name, (totals.get(name) ?? 0) + count);
    }
  }
  // The one further place is for OTHER_AGENT.
  const room = CODING_AGENTS_LIMITS.agents - CLAUDE_CODE_BUILTIN_AGENTS.length - 1;
  const listed = new Set(
    [...totals]
      .toSorted(([, one], [, other]) => other - one)
      .slice(0, room)
      .map(([name]) => name),
  );

  const days = new Map<string, Map<number, number>>();
  for (const { name, day, count } of runs) {
    const shown = isBuiltin(name) || listed.has(name) ? name : OTHER_AGENT;
    const byDay = days.get(shown) ?? new Map<number, number>();
    const offset = daysBetween(windowStart, day);
    days.set(shown, byDay.set(offset, (byDay.get(offset) ?? 0) + count));
  }
  return [...days].map(([name, byDay]) => {
    // Built-in wins: a repository agent with the same name is reported as built in, without its
    // description.
    const source = isBuiltin(name) ? 'builtin' : listed.has(name) ? 'repository' : 'other';
    const description = source === 'repository' ? (repositoryAgents.get(name)?.description ?? null) : null;
    return { name, source, description, days: inOrder(byDay) };
  });
}

/**
 * Maps keep the order of insertion, which follows the logs rather than the days.
 */
const inOrder = <Value>(byDay: ReadonlyMap<number, Value>): [number, Value][] =>
  [...byDay].toSorted(([one], [other]) => one - other);
