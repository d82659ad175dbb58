/*
 * Condenses the log of one Claude Code or Codex session, line by line, into a FileSummary. Both
 * readers feed a SummaryBuilder with days, versions, tokens by model and day, and the working
 * folder, and finish it after the last line. Lines that do not parse, or lack what is needed, are
 * passed over, so a damaged line costs only itself. The two formats differ in how they repeat
 * usage, and most of the care here goes into counting each token once.
 */
import type { TokenUsage } from './codingAgentPrices.ts';
import {
  countOf,
  dayOf,
  nameOf,
  parseRecord,
  recordOf,
  SummaryBuilder,
  type FileSummary,
  type LogFile,
} from './fileSummary.ts';
import { withoutSignIn } from './gitLocation.ts';

type Lines = Iterable<string>;

/** The model under which Claude Code files answers that no model gave. */
const SYNTHETIC = '<synthetic>';
const UNNAMED_AGENT = 'general-purpose';

export function summarizeClaudeCodeLog(lines: Lines, file: LogFile): FileSummary {
  const summary = new SummaryBuilder('claude_code', file.sessionId);
  if (file.subagent) summary.kind = 'subagent';
  /** A reply may span several records, each with its whole usage. */
  const counted = new Set<string>();

  for (const line of lines) {
    const record = parseRecord(line);
    if (!record) continue;
    // Handled before the check for a day, so a cost record counts without a timestamp. A later one
    // replaces the one before it; they are not added up.
    const recordedUsage = record.type === 'cost-state' && recordOf(record.modelUsage);
    if (recordedUsage) {
      summary.costRecord = readCosts(recordedUsage);
      summary.recognized = true;
      continue;
    }
    const day = dayOf(record.timestamp);
    if (typeof record.type !== 'string' || !day) continue;
    summary.recognized = true;
    summary.days.add(day);
    // The first folder named stays, even if the session moves to another.
    summary.cwd ??= nameOf(record.cwd);
    const version = nameOf(record.version);
    if (version) summary.versions.add(version);
    const message = record.type === 'assistant' ? recordOf(record.message) : null;
    if (!message) continue;

    const replyId = nameOf(message.id) ?? nameOf(record.requestId);
    const usage = recordOf(message.usage);
    const { model } = message;
    // Three records of one reply that each state 500 output tokens count as 500, not 1,500. The
    // tool calls below lie outside this check, so those in a later record of the same reply still
    // count.
    if (usage && typeof model === 'string' && model !== SYNTHETIC && replyId && !counted.has(replyId)) {
      counted.add(replyId);
      summary.addModelDay(model, day, {
        input: countOf(usage.input_tokens),
        output: countOf(usage.output_tokens),
        cacheRead: countOf(usage.cache_read_input_tokens),
        cacheWrite: countOf(usage.cache_creation_input_tokens),
      });
    }
    for (const block of Array.isArray(message.content) ? message.content : []) {
      const call = recordOf(block);
      if (call?.type !== 'tool_use' || (call.name !== 'Agent' && call.name !== 'Task')) continue;
      summary.addAgentStart(nameOf(recordOf(call.input)?.subagent_type) ?? UNNAMED_AGENT, day);
    }
  }
  return summary.finish();
}

function readCosts(modelUsage: Record<string, unknown>): Record<string, number> {
  const costs = Object.entries(modelUsage).flatMap(([model, usage]): [string, number][] => {
    const cost = recordOf(usage)?.costUSD;
    // A cost that is negative, not finite or not a number leaves its model out; a cost of zero is
    // kept.
    return typeof cost === 'number' && Number.isFinite(cost) && cost >= 0 ? [[model, cost]] : [];
  });
  return Object.fromEntries(costs);
}

const CODEX_HELPERS: ReadonlySet<unknown> = new Set(['guardian_review', 'subagent']);

export function summarizeCodexLog(lines: Lines, file: LogFile): FileSummary {
  const summary = new SummaryBuilder('codex', file.sessionId);
  // Holds until a session_meta record says otherwise, so a log without one does not pass for a
  // person's session.
  summary.kind = 'helper';
  let model = '';
  // Usage is charged to the model of its own turn, even when another turn has begun since. A turn
  // that was not announced gets the model named last.
  const modelOfTurn = new Map<unknown, string>();
  let hasUsageRecords = false;
  /** For logs from before there were usage records. */
  const tokenCounts: { model: string; day: string; usage: TokenUsage }[] = [];

  for (const line of lines) {
    const record = parseRecord(line);
    const payload = record && recordOf(record.payload);
    if (!payload) continue;
    if (record.type === 'session_meta') {
      readSessionMeta(summary, record, payload);
      continue;
    }
    if (record.type === 'turn_context') {
      if (typeof payload.model === 'string') modelOfTurn.set(payload.turn_id, (model = payload.model));
      continue;
    }
    const day = dayOf(record.timestamp);
    if (!day) continue;
    const usage = recordOf(payload.usage);
    if (record.type === 'token_usage_record' && usage) {
      hasUsageRecords = true;
      summary.days.add(day);
      summary.addModelDay(modelOfTurn.get(payload.turn_id) ?? model, day, codexUsage(usage));
    } else if (record.type === 'event_msg' && payload.type === 'token_count') {
      const last = recordOf(recordOf(payload.info)?.last_token_usage);
      // Takes the usage of the last step, not a running total, so the entries can be added up. The
      // model is noted now because it may change further on.
      if (last) tokenCounts.push({ model, day, usage: codexUsage(last) });
    }
  }
  // Decided only after the whole log is read: a log with both kinds of record would otherwise
  // count its tokens twice.
  for (const count of hasUsageRecords ? [] : tokenCounts) {
    summary.days.add(count.day);
    summary.addModelDay(count.model, count.day, count.usage);
  }
  return summary.finish();
}

/**
 * May run more than once for a log. A later record replaces the kind, but where it lacks an id,
 * folder or address the earlier value stays.
 */
function readSessionMeta(
  summary: SummaryBuilder,
  record: Record<string, unknown>,
  payload: Record<string, unknown>,
): void {
  summary.recognized = true;
  const isPersons = typeof payload.source === 'string' && !CODEX_HELPERS.has(payload.thread_source);
  summary.kind = isPersons ? 'session' : 'helper';
  summary.sessionId = nameOf(payload.id) ?? summary.sessionId;
  summary.cwd = nameOf(payload.cwd) ?? summary.cwd;
  summary.remoteUrl = withoutSignIn(nameOf(recordOf(payload.git)?.repository_url)) ?? summary.remoteUrl;
  const version = nameOf(payload.cli_version);
  if (version) summary.versions.add(version);
  const day = dayOf(payload.timestamp) ?? dayOf(record.timestamp);
  if (day) summary.days.add(day);
}

/** Codex counts what came from the cache as input, too. */
function codexUsage(usage: Record<string, unknown>): TokenUsage {
  // With 1,000 input tokens of which 800 were cached, input becomes 200 and cacheRead 800, so the
  // two can be priced apart. Should the cached count be the larger, input stops at 0.
  const cacheRead = countOf(usage.cached_input_tokens);
  return {
    input: Math.max(0, countOf(usage.input_tokens) - cacheRead),
    output: countOf(usage.output_tokens),
    cacheRead,
    cacheWrite: 0,
  };
}
