import { utcDay, type CodingTool } from '#shared/schemas/codingAgentsSection.ts';
import { catalogMicros, type TokenUsage } from './codingAgentPrices.ts';

export interface LogFile {
  path: string;
  sessionId: string;
  /** The log of a sub-agent of that session. */
  subagent?: boolean;
}

/** What one model used on one day. */
export interface ModelCell {
  replies: number;
  tokens: number;
  /** At catalog prices; null once a reply had none. */
  catalogMicros: number | null;
}

/** What counts of one log. No text of a conversation is part of it. */
export interface FileSummary {
  tool: CodingTool;
  /** "helper": a thread that the tool started by itself. */
  kind: 'session' | 'subagent' | 'helper';
  sessionId: string;
  /** The file held a record of the tool's format. */
  recognized: boolean;
  cwd: string | null;
  remoteUrl: string | null;
  versions: string[];
  /** Those with activity, in order. */
  days: string[];
  startDay: string | null;
  /** By model and day. */
  models: Record<string, Record<string, ModelCell>>;
  /** How often sub-agents of a type were started, by type and day. */
  agents: Record<string, Record<string, number>>;
  /** What the tool itself recorded as cost, in dollars by model. */
  costRecord: Record<string, number> | null;
}

/** Gathers a summary while a log is read. */
export class SummaryBuilder {
  kind: FileSummary['kind'] = 'session';
  sessionId: string;
  recognized = false;
  cwd: string | null = null;
  remoteUrl: string | null = null;
  costRecord: Record<string, number> | null = null;
  readonly versions = new Set<string>();
  readonly days = new Set<string>();
  // Names come from outside: without a prototype none of them means anything else.
  readonly models = Object.create(null) as FileSummary['models'];
  readonly agents = Object.create(null) as FileSummary['agents'];
  private readonly tool: CodingTool;

  constructor(tool: CodingTool, sessionId: string) {
    this.tool = tool;
    this.sessionId = sessionId;
  }

  addModelDay(model: string, day: string, usage: TokenUsage): void {
    const days = (this.models[model] ??= Object.create(null) as Record<string, ModelCell>);
    const cell = (days[day] ??= { replies: 0, tokens: 0, catalogMicros: 0 });
    const micros = catalogMicros(model, usage);
    cell.replies++;
    cell.tokens += usage.input + usage.output + usage.cacheRead + usage.cacheWrite;
    cell.catalogMicros = cell.catalogMicros === null || micros === null ? null : cell.catalogMicros + micros;
  }

  addAgentStart(type: string, day: string): void {
    const days = (this.agents[type] ??= Object.create(null) as Record<string, number>);
    days[day] = (days[day] ?? 0) + 1;
  }

  finish(): FileSummary {
    const days = [...this.days].toSorted();
    const { tool, kind, sessionId, recognized, cwd, remoteUrl, models, agents, costRecord } = this;
    return {
      tool,
      kind,
      sessionId,
      recognized,
      cwd,
      remoteUrl,
      models,
      agents,
      costRecord,
      versions: [...this.versions],
      days,
      startDay: days[0] ?? null,
    };
  }
}

/** The UTC day of a record; null when it names no time. */
export function dayOf(time: unknown): string | null {
  const parsed = typeof time === 'string' || typeof time === 'number' ? new Date(time) : null;
  return parsed && !Number.isNaN(parsed.getTime()) ? utcDay(parsed) : null;
}

export const nameOf = (value: unknown): string | null =>
  typeof value === 'string' && value.trim() !== '' ? value : null;

export const countOf = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.trunc(value) : 0;

/** One record of a log; null for a line that holds none. */
export function parseRecord(line: string): Record<string, unknown> | null {
  if (line === '') return null;
  try {
    return recordOf(JSON.parse(line));
  } catch {
    return null;
  }
}

export const recordOf = (value: unknown): Record<string, unknown> | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : null;
